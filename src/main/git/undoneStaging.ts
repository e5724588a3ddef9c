/**
 * Taking out of git's index what an undo has taken back on disk: somebody may have staged it, and the next commit would
 * bring it after all. What is staged gets the same change as the file.
 */
import { existsSync, readFileSync } from 'node:fs'
import { setTimeout as wait } from 'node:timers/promises'
import { grouped, unique } from '../../shared/basics/lists'
import type { StagedFile, TurnChanges } from '../../shared/chat/work'
import { inBatches } from '../basics/inBatches'
import { worktreesFolder } from '../files/dataDir'
import { NOTHING_STAGED, placeInGit } from '../files/gitIndex'
import { isWithin } from '../files/isWithin'
import { sha1 } from '../files/project/checkpoints'
import { lockIndex, lockWorktree } from './checkouts/lock'
import { contentIds } from './contentIds'
import { git, gitEntries, lockInTheWay } from './git'
import { idsIn, idsOnDisk, storeTexts, textsOf } from './manyContents'
import { literal } from './names'
import { stagedWithoutUndone, type Texts } from './undoneLines'
import { underWayIn } from './underWay'

type FileBefore = {
  readonly path: string
  /** The top of its checkout, and its path from there. */
  readonly top: string
  readonly name: string
  /** What was on disk, if it was there. */
  readonly before: Buffer | undefined
  /** The texts that the turn found and left, where they are known. */
  readonly found: string | undefined
  readonly left: string | undefined
  /** What stands for all that the turn left, which may be a photo. */
  readonly mark: string | undefined
  /** What was staged of it before the turn and at its end, where that is known. */
  readonly staged?: StagedFile | undefined
  readonly stagedLeft?: StagedFile | undefined
}

export type UndoneFile = FileBefore & { readonly after: Buffer | undefined }

/** A file of which the next commit would change something, with what git has of it in the last one and staged. */
type Change = UndoneFile & { readonly committed: string; readonly now: string }

/** What there is before an undo. It starts no git, so that nothing comes between this and the undo. */
export const onDisk = (
  files: TurnChanges['files'],
  known: {
    readonly foundOf: (file: TurnChanges['files'][number]) => string | undefined
    readonly leftOf: (file: TurnChanges['files'][number]) => string | undefined
    /** Where a file is by now. */
    readonly placeOf: (path: string) => string
  },
): readonly FileBefore[] =>
  files.flatMap(file => {
    const path = known.placeOf(file.path)
    const place = placeInGit(path)
    if (!place) return []
    const { top, name } = place
    const { staged, stagedLeft } = file
    const texts = { found: known.foundOf(file), left: known.leftOf(file), mark: file.left }
    return { path, top, name, before: contentOf(path), ...texts, staged, stagedLeft }
  })

/** The same once the undo is done, before anything else changes them. */
export const undoneOnDisk = (before: readonly FileBefore[]): readonly UndoneFile[] =>
  before.map(file => ({ ...file, after: contentOf(file.path) }))

const contentOf = (path: string): Buffer | undefined => {
  try {
    return readFileSync(path)
  } catch {
    return undefined
  }
}

/**
 * Has the next commit bring nothing that an undo has taken back, and nothing either that is neither on disk nor staged. All
 * else stays staged. A conflict that is back on disk is one for git as well.
 */
export const unstageUndone = async (
  all: readonly UndoneFile[],
  /** Hears of files that have to wait: somebody else has git's list locked, maybe with a commit open in an editor. */
  onWait: (files: readonly UndoneFile[]) => void,
): Promise<void> => {
  const tops = unique(all.map(file => file.top))
  await Promise.all(
    tops.map(top => {
      const files = all.filter(file => file.top === top)
      if (waiting.has(top)) onWait(files)
      // One undo after the other, also where they wait.
      return lockWorktree(`${top}#undone`, () => unstageOnceFree(top, files, onWait))
    }),
  )
}

const unstageOnceFree = async (
  top: string,
  files: readonly UndoneFile[],
  onWait: (files: readonly UndoneFile[]) => void,
): Promise<void> => {
  const unstage = (): Promise<void> => lockIndex(top, () => unstageIn(top, files))
  try {
    // The landing of a card commits in its checkout under that one's own lock.
    await (isWithin(worktreesFolder(), top) ? lockWorktree(top, unstage) : unstage())
  } catch (error) {
    const lock = lockInTheWay(error)
    if (lock === undefined) throw error
    onWait(files)
    waiting.add(top)
    while (existsSync(lock)) await wait(LOOK_AGAIN_MS, undefined, { ref: false })
    waiting.delete(top)
    // By then something else may be staged, or committed.
    await unstageOnceFree(top, files, () => undefined)
  }
}

/** The checkouts where an undo waits for somebody else's lock. */
const waiting = new Set<string>()

const LOOK_AGAIN_MS = 200

const unstageIn = async (top: string, files: readonly UndoneFile[]): Promise<void> => {
  const found = await stagedChanges(top, files)
  const changes = found.filter(({ now, staged }) => now !== staged?.entry)
  const conflicts = await conflictsAgain(top, files, changes)
  const others = changes.filter(({ name }) => !conflicts.has(name))
  const without = await entriesWithoutUndone(top, others)
  const entries = others.map(({ name, committed, now }) => {
    // What can't be compared may hold what was undone.
    const entry = without.get(name) ?? committed
    return { name, lines: entry === now ? [] : [`${entry}\t${name}`] }
  })
  const all = [...Array.from(conflicts, ([name, lines]) => ({ name, lines })), ...entries]
  const due = all.filter(({ lines }) => lines.length)
  if (!due.length) return
  // Somebody may have staged or committed more meanwhile. That is compared anew.
  const [before, now] = [found, await stagedChanges(top, files)].map(
    list => new Map(list.map(change => [change.name, `${change.committed} ${change.now}`])),
  )
  const isStill = (name: string): boolean => before?.get(name) === now?.get(name)
  const input = due.flatMap(({ name, lines }) => (isStill(name) ? lines : [])).map(line => `${line}\0`)
  if (input.length) await git(top, ['update-index', '-z', '--index-info'], { input: input.join('') })
  const changed = new Set(due.flatMap(({ name }) => (isStill(name) ? [] : name)))
  if (changed.size)
    await unstageIn(
      top,
      files.filter(({ name }) => changed.has(name)),
    )
}

/** Those files that are staged otherwise than in the last commit, but for conflicts. */
const stagedChanges = async (top: string, files: readonly UndoneFile[]): Promise<readonly Change[]> => {
  const listed = await gitEntries(top, ['diff', '--cached', '--raw', '--no-abbrev', '--no-renames', '-z'])
  const byName = new Map(files.map(file => [file.name, file]))
  // Each is two entries: ":100644 100644 <id in the commit> <id staged> M", and then the path.
  return listed.flatMap((entry, at) => {
    const [, from, to, fromId, toId] = /^:(\d+) (\d+) (\w+) (\w+) [ADMT]$/.exec(entry) ?? []
    const file = from && byName.get(listed[at + 1] ?? '')
    return file ? [{ ...file, committed: `${from} ${fromId}`, now: `${to} ${toId}` }] : []
  })
}

/**
 * What makes conflicts again of files whose solution was undone, by their names. Git remembers the sides of one that was
 * solved, even past the commit, so they only count while the last commit still has this side.
 */
const conflictsAgain = async (
  top: string,
  files: readonly UndoneFile[],
  changes: readonly Change[],
): Promise<ReadonlyMap<string, readonly string[]>> => {
  // Of a file in conflict nothing counts as staged. A merge may also be solved by what the last commit has.
  const asked = (underWayIn(top) ? files : changes).filter(({ staged }) => !staged)
  const found = new Map<string, readonly string[]>()
  if (!asked.length) return found
  const paths = asked.map(({ name }) => literal(name))
  const sides = await gitEntries(top, ['ls-files', '--resolve-undo', '-z', '--', ...paths])
  // "100644 <id> 2", a tab, and the path.
  const sidesOf = grouped(sides, side => side.slice(side.indexOf('\t') + 1))
  const committed = await idsIn(top, 'HEAD', [...sidesOf.keys()])
  for (const { name, after } of asked) {
    const own = sidesOf.get(name) ?? []
    const idOfSide = (side: number): string | undefined =>
      own.map(entry => new RegExp(`^\\d+ (\\w+) ${side}\\t`).exec(entry)?.[1]).find(Boolean)
    if (!own.length) continue
    if (committed.get(name) !== idOfSide(2)) continue
    const hasMarks = /^<{7}/m.test(after?.toString('latin1') ?? '')
    const isText = idOfSide(2) && idOfSide(3) && !after?.includes(0)
    // The person may have solved it in other lines than those that were undone.
    if (isText && !hasMarks) continue
    // Its solution has to leave first.
    found.set(name, [`0 ${own[0]?.split(' ')[1]}\t${name}`, ...own])
  }
  return found
}

/** What is to be staged of some files after the undo, by their names. Those that can't be compared are missing. */
const entriesWithoutUndone = async (
  top: string,
  changes: readonly Change[],
): Promise<ReadonlyMap<string, string>> => {
  const takenOut = await namesTakenOut(top, changes)
  const entries = new Map<string, string>()
  const others = changes.filter(change => {
    const entry = takenOut.has(change.name) ? `0 ${idOf(change.committed)}` : entryAtHand(change)
    if (entry !== undefined) entries.set(change.name, entry)
    return entry === undefined
  })
  const had = others.flatMap(({ now, committed, staged, stagedLeft }) =>
    [now, committed, staged?.entry, stagedLeft?.entry].flatMap(entry =>
      entry === undefined || isNothing(entry) ? [] : idOf(entry),
    ),
  )
  const names = others.map(({ name }) => name)
  const [texts, onDiskNow] = await Promise.all([textsOf(top, had), idsOnDisk(top, names)])
  const next = await inBatches(others, change =>
    textWithoutUndone(top, change, { texts, idOnDisk: onDiskNow.get(change.name) }).catch(() => undefined),
  )
  const ids = new Map(Array.from(texts, ([id, text]) => [text, id]))
  const fresh = next.flatMap(text => (text === undefined || ids.has(text) ? [] : text))
  for (const [text, id] of await storeTexts(top, fresh)) ids.set(text, id)
  others.forEach(({ name, committed, now }, at) => {
    const text = next[at]
    const id = text === undefined ? undefined : ids.get(text)
    if (id !== undefined) entries.set(name, `${(isNothing(now) ? committed : now).split(' ')[0]} ${id}`)
  })
  return entries
}

/** The same for one file, where that takes no look into its texts. */
const entryAtHand = ({ before, after, staged, committed, now }: Change): string | undefined => {
  // Whoever takes a file out of git alone means to keep it on disk.
  if (isNothing(now) && before) return now
  const isOdd = [committed, now].some(entry => !/^(?:0+|100\d+) /.test(entry))
  if (!after || isOdd) return committed
  const ids = contentIds(after)
  const known = [staged?.entry ?? committed, committed].filter(entry => !isNothing(entry))
  if (isNothing(now)) {
    // The person's own edits weren't staged, and needn't be.
    if (!staged || staged.entry === committed) return committed
    return known.find(entry => ids.includes(idOf(entry)))
  }
  if (ids.includes(idOf(now))) return now
  // Mostly all was staged, and the undo has brought back what git had before.
  const [found = ''] = known
  return before && contentIds(before).includes(idOf(now)) && ids.includes(idOf(found)) ? found : undefined
}

/** What git has of the files, and the name that it would give to this one as it is on disk. */
type InGit = { readonly texts: ReadonlyMap<string, string>; readonly idOnDisk: string | undefined }

const textWithoutUndone = async (top: string, change: Change, inGit: InGit): Promise<string | undefined> => {
  const { before, after, staged, committed, now } = change
  const textIn = (entry = NOTHING_STAGED): string | undefined => inGit.texts.get(idOf(entry))
  const text = textIn(now)
  const asStored = storedTexts(top, change, { staged: text, idOnDisk: inGit.idOnDisk })
  const fresh = await asStored(after)
  if (isNothing(now)) return fresh
  if (text === undefined) return undefined
  const [old, turn] = await Promise.all([
    asStored(before),
    turnTexts(change, { text, fresh, asStored, stagedLeft: textIn(change.stagedLeft?.entry) }),
  ])
  return stagedWithoutUndone({
    staged: text,
    before: old,
    after: fresh,
    turn,
    committed: textIn(committed),
    earlier: staged?.entry === committed ? undefined : textIn(staged?.entry),
  })
}

/** What the turn found and left, as git would store it, and what it left staged. */
const turnTexts = async (
  { found, left, mark }: Change,
  {
    text,
    fresh,
    asStored,
    stagedLeft,
  }: {
    readonly text: string
    readonly fresh: string
    readonly asStored: AsStored
    /** Git throws away what hasn't been staged for weeks. */
    readonly stagedLeft: string | undefined
  },
): Promise<Texts['turn']> => {
  if (found === undefined || left === undefined)
    return sha1(Buffer.from(text, 'latin1')) === mark ? { found: fresh, left: text } : undefined
  return {
    found: await asStored(Buffer.from(found)),
    left: await asStored(Buffer.from(left)),
    staged: stagedLeft,
  }
}

/** Those that the person had taken out of git before the turn, and of which they haven't committed anything else since. */
const namesTakenOut = async (top: string, changes: readonly Change[]): Promise<ReadonlySet<string>> => {
  const asked = changes.filter(
    ({ staged, committed }) => staged?.entry === NOTHING_STAGED && staged.head && !isNothing(committed),
  )
  const byHead = grouped(asked, ({ staged }) => staged?.head ?? '')
  const names = await inBatches([...byHead], async ([head, files]) => {
    const then = await idsIn(
      top,
      head,
      files.map(({ name }) => name),
    )
    return files.flatMap(({ name, committed }) => (then.get(name) === idOf(committed) ? name : []))
  })
  return new Set(names.flat())
}

type AsStored = (content: Buffer | undefined) => Promise<string>

/** What is on disk of a file as git would have it. It changes no line ends where the file has them there already. */
const storedTexts = (
  top: string,
  { name, after }: Change,
  { staged, idOnDisk }: { readonly staged: string | undefined; readonly idOnDisk: string | undefined },
): AsStored => {
  const keepsLineEnds = staged?.includes('\r\n')
  // What git makes of the file shows what it makes of its other texts.
  const ids = after?.length ? contentIds(after) : []
  const isPlain = idOnDisk !== undefined && ids.includes(idOnDisk)
  const showsLineEnds = isPlain && ids[0] !== ids[1]
  return async content => {
    const text = content?.toString('latin1') ?? ''
    if (!content?.length || keepsLineEnds || (isPlain && !text.includes('\r\n'))) return text
    if (showsLineEnds) return idOnDisk === ids[0] ? text : text.replaceAll('\r\n', '\n')
    const id = (await git(top, ['hash-object', '-w', '--stdin', `--path=${name}`], { input: content })).trim()
    return id === contentIds(content)[0] ? text : git(top, ['cat-file', 'blob', id], { encoding: 'latin1' })
  }
}

/** Whether git has nothing of a file there. */
const isNothing = (entry: string): boolean => entry.startsWith('0')

/** The name of the content in what git has of a file. */
const idOf = (entry: string): string => entry.slice(entry.indexOf(' ') + 1)
