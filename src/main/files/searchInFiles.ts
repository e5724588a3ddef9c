/** Finds a text in a project's files. */
import { spawn } from 'node:child_process'
import { sep } from 'node:path'
import { DATA_FOLDER } from '../../shared/app/brand'
import { cutText } from '../../shared/basics/cutText'
import { MOST_MATCHES, type SearchMatch, type SearchOptions } from '../../shared/channels/branches'
import { grep } from '../git/grep'
import { endProcess } from '../runtimes/platform'

/** In characters. */
const LONGEST_TEXT = 300
const LIMIT_MS = 15_000

/** In the order of the files. A search that can't run to its end gives what it found. */
export const searchInFiles = async (
  folder: string,
  query: string,
  options: SearchOptions = {},
): Promise<readonly SearchMatch[]> => {
  if (!query.trim()) return []
  const program = await ripgrep()
  if (program === undefined) {
    const lines = await grep(folder, query, options)
    return lines.flatMap(line => matchIn(line) ?? []).slice(0, MOST_MATCHES)
  }
  const matches: SearchMatch[] = []
  await eachLine(program, argsFor(query, options), folder, line => {
    const match = matchIn(line)
    if (match) matches.push(match)
    return matches.length < MOST_MATCHES
  })
  return matches
}

/** The search program that comes with the app, on the systems that it is made for. */
const ripgrep = async (): Promise<string | undefined> => {
  try {
    return (await import('@vscode/ripgrep')).rgPath
  } catch {
    return undefined
  }
}

/** A zero byte ends each path, since any other sign may stand in one. */
const argsFor = (query: string, { caseSensitive, regex }: SearchOptions): readonly string[] => [
  '--no-config',
  '--hidden',
  '--line-number',
  '--no-heading',
  '--null',
  '--color=never',
  '--max-count=50',
  '--glob=!.git',
  `--glob=!${DATA_FOLDER}`,
  caseSensitive ? '--case-sensitive' : '--ignore-case',
  ...(regex ? [] : ['--fixed-strings']),
  '--',
  query,
  '.',
]

/** A line is a path, a zero byte, the line's number, a colon or another zero byte, and the text. */
const matchIn = (line: string): SearchMatch | undefined => {
  const [, path, number, text = ''] = /^(?:\.[\\/])?([^\0]+)\0(\d+)[:\0](.*)$/s.exec(line) ?? []
  if (path === undefined) return undefined
  return {
    path: path.replaceAll(sep, '/'),
    line: Number(number),
    text: cutText(text.replace(/\r$/, ''), LONGEST_TEXT),
  }
}

/** Enough for the longest path and the text that is kept of a line. */
const LONGEST_LINE = 16 * 1024

/**
 * Hands on the lines that a program prints as they come, each up to a length, until it ends, its time is up or `take`
 * has had enough.
 */
const eachLine = (
  file: string,
  args: readonly string[],
  folder: string,
  take: (line: string) => boolean,
): Promise<void> =>
  new Promise(resolve => {
    const child = spawn(file, args, {
      cwd: folder,
      stdio: ['ignore', 'pipe', 'ignore'],
      windowsHide: true,
    })
    const timer = setTimeout(() => end(), LIMIT_MS)
    const end = (): void => {
      clearTimeout(timer)
      child.stdout.removeAllListeners('data').destroy()
      endProcess(child)
      resolve()
    }
    let begun = Buffer.alloc(0)
    const add = (piece: Buffer): void => {
      const room = LONGEST_LINE - begun.length
      if (room > 0) begun = Buffer.concat([begun, piece.subarray(0, room)])
    }
    child.stdout.on('data', (chunk: Buffer) => {
      let from = 0
      for (let at = chunk.indexOf(10); at >= 0; at = chunk.indexOf(10, from)) {
        add(chunk.subarray(from, at))
        from = at + 1
        const line = begun.toString()
        begun = Buffer.alloc(0)
        if (!take(line)) return end()
      }
      add(chunk.subarray(from))
    })
    child.on('error', end)
    child.on('close', end)
  })
