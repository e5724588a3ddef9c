import { readFileSync, statSync } from 'node:fs'
import { staysInside } from '../places/places'
import { isToolPlace } from '../places/readPlaces'
import type { Ground } from '../scene'

/** A program's text, or why it can't be checked: a sentence about the program. */
export type ProgramText = { readonly text: string } | { readonly why: string }

const BIGGEST = 200_000
const CALLS_TO_READ = 5

/** Reads a program before it runs. Nothing comes of one that is missing or belongs to what is installed. */
export const readProgram = (path: string, ground: Ground): ProgramText | undefined => {
  if (isToolPlace(path, ground)) return undefined
  if (!staysInside(path, ground)) return { why: "it's outside the business's folder" }
  if (!ground.disk.exists(path)) return undefined
  ground.allowance.spend('question', CALLS_TO_READ)
  const found = statOf(path)
  if (!found || found.isDirectory()) return undefined
  // Reading from a pipe or a device may never end.
  if (!found.isFile()) return { why: UNOPENED }
  if (found.size > BIGGEST) return { why: "it's too big to read through" }
  ground.allowance.spend('fileCharacter', found.size)
  try {
    const content = readFileSync(path)
    return isCompiled(content)
      ? { why: "it's a compiled program, which can't be read" }
      : { text: content.toString('utf8') }
  } catch {
    return { why: UNOPENED }
  }
}

const statOf = (path: string) => {
  try {
    return statSync(path)
  } catch {
    return undefined // What can't be looked at counts as missing.
  }
}

const UNOPENED = "it couldn't be opened"

const isCompiled = (content: Buffer) =>
  content.subarray(0, 8000).includes(0) || (content.length >= 4 && COMPILED.has(content.readUInt32BE()))

/** How compiled programs begin on the systems that have them. */
const COMPILED = new Set([0xfeedface, 0xfeedfacf, 0xcefaedfe, 0xcffaedfe, 0xcafebabe, 0x7f454c46])
