/** Programs as they will be when a command runs: earlier commands of its line may write them first. */
import { basename, dirname } from 'node:path'
import { type ChangedPath, changedPaths } from './places/changedPaths'
import type { Allowance } from './commandLine/allowance'
import { commandWords, programName } from './commandLine/commandWords'
import { gitSubcommand } from './commandLine/gitSubcommand'
import type { SimpleCommand } from './commandLine/shellCommands'
import { whereItRuns } from './commandsOf'
import type { Disk } from './places/disk'
import { wholePath } from './places/places'
import { WEB_CLIENTS } from './programs/knownPrograms'
import { filesNamedBy, patternFor } from './programs/filePatterns'
import { type ProgramText, readProgram } from './programs/readProgram'
import type { Ground, StepScene } from './scene'

export const MADE_IN_STEP = "it's made in the same step, so it can't be read first"

/** Why nobody can tell what a build or an install runs, where the agent can help that: it may run it in a step of its own. */
export const RUNS_NEW = "it's in a folder that the same step changes, so it can't be read first"

/** The files that a command finds. All paths are absolute. */
export type StepFiles = {
  /** The command's folder. */
  readonly folder: string
  /** The working folders. */
  readonly roots: readonly string[]
  readonly allowance: Allowance
  /** What earlier commands of the step put into a file. */
  readonly writesTo: (path: string) => readonly Written[]
  /** Whether an earlier command brought in files whose names the step doesn't tell. */
  readonly hasFetched: boolean
  readonly isFile: (path: string) => boolean
  readonly textOf: (path: string) => ProgramText | undefined
  /** The files that a pattern names; nothing when that can't be told. */
  readonly matching: (pattern: string) => readonly string[] | undefined
}

/** What one command of a line puts into a file. Nothing is known of it when there is no text. */
type Written = {
  readonly at: number
  readonly text?: string
  /** What the file held before is gone. */
  readonly overwrites?: boolean
}

/** What the commands of a line write, by where they write it. */
export type LineWrites = {
  readonly files: ReadonlyMap<string, readonly Written[]>
  /** What is put into folders, by the name that it gets there. A long list of names would be much longer as paths. */
  readonly inFolders: ReadonlyMap<string, ReadonlyMap<string, readonly Written[]>>
  /** The first command that brings in files whose names the line doesn't tell; Infinity when there is none. */
  readonly fetches: number
}

export const writesOf = (commands: readonly SimpleCommand[], scene: StepScene): LineWrites => {
  const files = new Map<string, Written[]>()
  const inFolders = new Map<string, Map<string, Written[]>>()
  commands.forEach((command, at) => {
    const ground = whereItRuns(command, scene)
    const written = { at, ...writtenText(command) }
    for (const { path, gets = [] } of makes(command, ground)) {
      const key = keyOf(path, scene.disk)
      add(files, key, written)
      if (!gets.length) continue
      const names = inFolders.get(key) ?? new Map<string, Written[]>()
      inFolders.set(key, names)
      for (const name of gets) add(names, keyOf(name, scene.disk), written)
    }
  })
  const fetches = commands.findIndex(bringsFiles)
  return { files, inFolders, fetches: fetches < 0 ? Infinity : fetches }
}

const add = (lists: Map<string, Written[]>, key: string, written: Written) => {
  const list = lists.get(key)
  if (list) list.push(written)
  else lists.set(key, [written])
}

const keyOf = (path: string, { ignoresCase }: Disk) => (ignoresCase ? path.toLowerCase() : path)

/** The files whose text a command writes, by their whole paths. */
const makes = (command: SimpleCommand, ground: Ground): readonly ChangedPath[] => {
  const words = commandWords(command.words)
  const program = programName(words[0])
  const changed = KEEP_TEXT.test(program)
    ? command.redirects.map(path => ({ path: wholePath(path, ground) }))
    : changedPaths(command)
        .filter(({ removes }) => !removes)
        .map(({ path, gets }) => ({ path: wholePath(path, ground), ...(gets && { gets }) }))
  if (!WEB_CLIENTS.test(program)) return changed
  // Downloads are often named as they are on the web.
  const names = words
    .filter(word => /^https?:/i.test(word))
    .map(address => ({ path: wholePath(basename(address.replace(/[?#].*/s, '')), ground) }))
  return [...changed, ...names]
}

/** Programs that change something about a file but not its text. */
const KEEP_TEXT = /^(?:chmod|chown|touch|mkdir|rm|rmdir|unlink|trash)$/

const writtenText = ({
  words,
  redirects,
  heredoc,
  inserted,
  overwrites,
}: SimpleCommand): Omit<Written, 'at'> => {
  const [first, ...args] = commandWords(words)
  const program = programName(first)
  // An edit in place puts in no more than stands in its own words.
  if (/^(?:sed|perl)$/.test(program) && !redirects.length) return { text: args.join('\n') }
  const passesOn = program === 'tee' || (program === 'cat' && args.every(arg => arg.startsWith('-')))
  if (!passesOn || heredoc === undefined || inserted) return {}
  return { text: heredoc, overwrites: overwrites && !args.some(arg => /^-[a-z]*a|^--append$/.test(arg)) }
}

const bringsFiles = ({ words }: SimpleCommand) => {
  const [first, ...args] = commandWords(words)
  const program = programName(first)
  if (program === 'git')
    return /^(?:clone|pull|fetch|checkout|switch|submodule)$/.test(args[gitSubcommand(args)] ?? '')
  return WEB_CLIENTS.test(program) || /^(?:(?:bsd|g)?tar|unzip|7z|gunzip|scp|rsync|gh|svn)$/.test(program)
}

/**
 * The files that the command at this place of a line finds; the scene's folder is its own. When the line is a
 * program's, `outer` are the files that the program finds.
 */
export const filesBefore = (
  { files, inFolders, fetches }: LineWrites,
  at: number,
  { scene, outer }: { readonly scene: StepScene; readonly outer: StepFiles | undefined },
): StepFiles => {
  const { folder, disk, allowance, places } = scene
  const hasFetched = fetches < at || outer?.hasFetched === true
  const writesTo = (path: string) => {
    const key = keyOf(path, disk)
    const own = [...(files.get(key) ?? []), ...(inFolders.get(dirname(key))?.get(basename(key)) ?? [])]
    allowance.spend('path')
    allowance.spend('pathCharacter', path.length)
    allowance.spend('glance', own.length)
    return [
      ...(outer?.writesTo(path) ?? []),
      ...own.filter(written => written.at < at).toSorted((one, other) => one.at - other.at),
    ]
  }
  return {
    folder,
    roots: places.own,
    allowance,
    writesTo,
    hasFetched,
    matching: pattern => {
      const found = hasFetched ? undefined : filesNamedBy(pattern, scene)
      const others = outer ? outer.matching(pattern) : []
      if (!found || !others) return undefined
      const made = [...files]
        .filter(([, writes]) => writes.some(written => written.at < at))
        .map(([path]) => path)
      for (const [into, names] of inFolders)
        for (const [name, writes] of names)
          if (writes.some(written => written.at < at)) made.push(`${into}/${name}`)
      allowance.spend('word', made.length)
      const isNamed = patternFor(keyOf(pattern, disk))
      return Array.from(new Set([...found, ...others, ...made.filter(path => isNamed.test(path))]))
    },
    isFile: path => writesTo(path).length > 0 || (disk.exists(path) && !disk.isFolder(path)),
    textOf: path => {
      const all = writesTo(path)
      const anew = all.findLastIndex(({ overwrites }) => overwrites)
      const writes = all.slice(Math.max(anew, 0))
      if (writes.some(({ text }) => text === undefined)) return { why: MADE_IN_STEP }
      const found = readProgram(path, scene)
      if (found && 'why' in found) return found
      const kept = anew < 0 ? found?.text : undefined
      if (found || writes.length)
        return { text: [kept, ...writes.map(({ text }) => text)].filter(Boolean).join('\n') }
      return hasFetched && !disk.exists(path) ? { why: MADE_IN_STEP } : undefined
    },
  }
}
