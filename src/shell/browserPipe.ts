/** The two pipes between the app and a browser that it started: messages of JSON, each ended by a zero byte. */
import type { Readable, Writable } from 'node:stream'
import type { ConnectionTransport } from 'puppeteer-core'

export const browserPipe = (toBrowser: Writable, fromBrowser: Readable): ConnectionTransport => {
  let begun: Buffer[] = []
  const pipe: ConnectionTransport = {
    send: message => void toBrowser.write(`${message}\0`),
    close: () => void toBrowser.end(),
  }
  fromBrowser.on('data', (piece: Buffer) => {
    let from = 0
    for (let end = piece.indexOf(0); end >= 0; end = piece.indexOf(0, from)) {
      const message = Buffer.concat([...begun, piece.subarray(from, end)]).toString()
      // Whoever waits for one message goes on before the next arrives.
      setImmediate(() => pipe.onmessage?.(message))
      begun = []
      from = end + 1
    }
    if (from < piece.length) begun.push(piece.subarray(from))
  })
  fromBrowser.on('close', () => setImmediate(() => pipe.onclose?.()))
  // The browser ended: "close" tells.
  for (const stream of [toBrowser, fromBrowser]) stream.on('error', () => undefined)
  return pipe
}
