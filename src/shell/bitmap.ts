/** Reads the PNG pictures that the browser's captures come as. */
import { inflateSync } from 'node:zlib'

/** Four bytes a pixel, row by row; the first three are its colours. */
type Bitmap = { readonly width: number; readonly height: number; readonly data: Uint8Array }

const COLOR = 2
const COLOR_AND_ALPHA = 6

/** Understands what the browser writes: 8 bits a colour, not interlaced. */
export const readPng = (png: Buffer): Bitmap => {
  const width = png.readUInt32BE(16)
  const height = png.readUInt32BE(20)
  const [depth, kind, , , interlaced] = png.subarray(24, 29)
  if (depth !== 8 || (kind !== COLOR && kind !== COLOR_AND_ALPHA) || interlaced)
    throw new Error('Not such a PNG.')
  const size = kind === COLOR ? 3 : 4
  const rows = inflateSync(Buffer.concat(imageChunks(png)))
  const data = new Uint8Array(width * height * 4)
  const stride = width * size
  let above = new Uint8Array(stride)
  for (let y = 0; y < height; y++) {
    const start = y * (stride + 1)
    const row = unfilter(rows[start] ?? 0, rows.subarray(start + 1, start + 1 + stride), above, size)
    for (let x = 0; x < width; x++) data.set(row.subarray(x * size, x * size + size), (y * width + x) * 4)
    above = row
  }
  return { width, height, data }
}

const imageChunks = (png: Buffer): Buffer[] => {
  const chunks: Buffer[] = []
  for (let at = 8; at < png.length;) {
    const length = png.readUInt32BE(at)
    if (png.toString('latin1', at + 4, at + 8) === 'IDAT') chunks.push(png.subarray(at + 8, at + 8 + length))
    at += length + 12
  }
  return chunks
}

/** Each row is stored as the difference to what its filter guesses from the pixels before and above. */
const unfilter = (
  filter: number,
  stored: Uint8Array,
  above: Uint8Array,
  size: number,
): Uint8Array<ArrayBuffer> => {
  const row = new Uint8Array(stored.length)
  for (let at = 0; at < row.length; at++) {
    const left = row[at - size] ?? 0
    const up = above[at] ?? 0
    const corner = at < size ? 0 : (above[at - size] ?? 0)
    const guess = [0, left, up, (left + up) >> 1, nearest(left, up, corner)][filter] ?? 0
    row[at] = (stored[at] ?? 0) + guess
  }
  return row
}

const nearest = (left: number, up: number, corner: number): number => {
  const sum = left + up - corner
  const [toLeft, toUp, toCorner] = [Math.abs(sum - left), Math.abs(sum - up), Math.abs(sum - corner)]
  if (toLeft <= toUp && toLeft <= toCorner) return left
  return toUp <= toCorner ? up : corner
}
