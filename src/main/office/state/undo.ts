/** Undoing a turn: its own changes are taken out of the files again, and what others wrote in them stays. */
import { existsSync, statSync } from 'node:fs'
import { relative } from 'node:path'
import type { TurnChanges } from '../../../shared/chat/work'
import { unique } from '../../../shared/basics/lists'
import { andList } from '../../../shared/basics/words'
import { takeOut } from '../../../shared/documents/withoutChange'
import {
  contentMark,
  isKept,
  leftText,
  originalMark,
  originalText,
  putBackText,
  restore,
  textIn,
} from '../../files/project/checkpoints'
import { onDisk, unstageUndone } from '../../git/undoneStaging'
import type { TurnRecord } from '../agents/liveAgent'
import type { Office } from '../office'
import { movedTo } from './movedFile'

export const undoMethods = {
  /**
   * The files of some turns that anyone but a recorded turn has changed since, where undoing them all would lose some of
   * that.
   */
  editedSince(this: Office, turns: readonly TurnChanges[]): readonly string[] {
    const recorded = this.state.turns.filter(({ undone }) => !undone)
    const paths = unique(turns.flatMap(({ files }) => files.map(({ path }) => path)))
    return paths.filter(path => {
      const edits = recorded.flatMap(turn => {
        const file = turn.files.find(each => each.path === path)
        return file ? { turn, file } : []
      })
      const first = edits.findIndex(({ turn }) => turns.includes(turn))
      const isChanged = edits.slice(Math.max(0, first)).some(({ file: { left, isMixed } }, at, own) => {
        if (isMixed) return true
        const next = own[at + 1]
        const found = next ? originalMark(this.checkpointDir, next.turn.id, next.file) : contentMark(path)
        return left !== undefined && found !== undefined && found !== left
      })
      return (
        isChanged && !this.comesApart(path, edits.filter(({ turn }) => turns.includes(turn)).toReversed())
      )
    })
  },

  /** Whether a file can lose what some turns changed in it, the newest first, and nothing else. */
  comesApart(
    this: Office,
    path: string,
    edits: readonly { readonly turn: TurnChanges; readonly file: TurnChanges['files'][number] }[],
  ): boolean {
    let now = textIn(path)
    return edits.every(({ turn, file }) => {
      const before = file.existed ? originalText(this.checkpointDir, turn.id, file) : undefined
      const after = leftText(this.checkpointDir, turn.id, file)
      if (file.isMixed || now === undefined || before === undefined || after === undefined) return false
      const taken = takeOut(before, after, now)
      now = taken?.text
      return taken?.clashes === false
    })
  },

  /**
   * Takes a turn's own change out of its files, and tells its agent. Gives the paths of those it could. What was edited by
   * hand since and can't be told apart from the turn's change is lost only in the files that `giveUp` names.
   */
  undoTurn(this: Office, turnId: string, giveUp: readonly string[] = []): readonly string[] {
    const turn = this.state.turns.find(({ id }) => id === turnId)
    // Of what commands have made there are no copies.
    if (!turn?.files.length || turn.undone) return []
    const { agentId, files } = turn
    const isOnTeam = this.agents.has(agentId)
    const apart = this.apartFromLater(turn)
    const unheard = apart.byHand.filter(path => !giveUp.includes(path))
    const refusal = this.whyNotUndo(turn) ?? this.builtOn(apart.mixed) ?? this.editedByHand(unheard)
    const placeOf = (path: string): string => apart.places.get(path) ?? path
    const leftOf = (file: TurnChanges['files'][number]): string | undefined =>
      leftText(this.checkpointDir, turnId, file)
    const before = refusal ? undefined : onDisk(files, { leftOf, placeOf })
    const restored = refusal ? [] : this.restoreTurn(turn, apart)
    if (before && restored.length) {
      const places = new Set(restored.map(placeOf))
      this.soon(() => unstageUndone(before.filter(({ path }) => places.has(path))))
    }
    const named = (paths: readonly string[]): string =>
      paths.map(path => relative(this.folder, path)).join(', ')
    // On a full disk, or while another program holds them.
    const left = files.filter(
      file => !restored.includes(file.path) && isKept(this.checkpointDir, turnId, file),
    )
    const problem =
      refusal ??
      (left.length
        ? `Couldn't put back ${named(left.map(({ path }) => path))}. The disk may be full, or another program may be using it. Press Undo again to try once more.`
        : !restored.length && "Nothing was undone: there are no copies of that turn's files to put back.")
    if (problem) {
      this.addMessage(isOnTeam ? agentId : this.leadId, { kind: 'note', tone: 'error', text: problem })
    }
    if (!restored.length) return []
    const undone = left.length ? { ...turn, files: left } : ({ ...turn, undone: true } as const)
    const at = this.state.turns.indexOf(turn)
    // A later turn's undo isn't to stage again what this one had staged.
    const staged = new Map(
      files.flatMap(file => (restored.includes(file.path) ? [[file.path, file.staged] as const] : [])),
    )
    this.state.turns = this.state.turns.map((other, index) =>
      index < at ? other : other === turn ? undone : foundWith(staged, other),
    )
    for (const { turn: running } of this.agents.values())
      for (const [path, found] of staged) if (running?.staged?.has(path)) running.staged.set(path, found)
    this.emit({ type: 'work', turns: this.state.turns })
    if (isOnTeam) {
      this.note(
        agentId,
        `The user undid your edits to: ${named(restored)}. Those files are back to how they were before that turn.`,
      )
    }
    this.persist()
    return restored
  },

  /** The files that were edited by hand since a turn's own edits, in ways that undoing it would lose. */
  lostWithUndo(this: Office, turnId: string): readonly string[] {
    const turn = this.state.turns.find(({ id, undone }) => id === turnId && !undone)
    return turn && !this.whyNotUndo(turn) ? this.apartFromLater(turn).byHand : []
  },

  /** What becomes of the files that anyone has changed after a turn. The others can go back as a whole. */
  apartFromLater(this: Office, turn: TurnChanges): Apart {
    const { turns } = this.state
    const later = [...turns.slice(turns.indexOf(turn) + 1), ...this.editsUnderWay()]
    const texts = new Map<string, string>()
    const places = new Map<string, string>()
    const mixed: TurnChanges[] = []
    const byHand: string[] = []
    for (const file of turn.files) {
      const { path, left, isMixed } = file
      if (isMixed) byHand.push(path)
      if (left !== undefined && contentMark(path) === left) continue
      const next = later.find(({ undone, files }) => !undone && files.some(other => other.path === path))
      const place = this.placeNow(file)
      const taken = this.textWithout(turn, file, { next, place })
      if (taken && place !== path) places.set(path, place)
      if (taken) texts.set(path, taken.text)
      if (taken && !taken.clashes) continue
      if (next) mixed.push(next)
      // One that was deleted since has nothing to lose.
      else if (!isMixed && left !== undefined && statSync(path, { throwIfNoEntry: false })?.isFile())
        byHand.push(path)
    }
    return { texts, places, mixed, byHand }
  },

  /** Where a file is that a turn has edited: the person may have renamed it since. */
  placeNow(this: Office, { path, existed }: TurnChanges['files'][number]): string {
    if (!existed || existsSync(path)) return path
    const last = this.state.turns.findLast(
      ({ undone, files }) => !undone && files.some(other => other.path === path),
    )
    const left = last?.files.find(other => other.path === path)?.left
    return (last && left !== undefined && movedTo(path, { left, at: last.at }, this.folder)) || path
  },

  /** A file's text without what a turn changed in it, and whether others changed the same lines after it. */
  textWithout(
    this: Office,
    turn: TurnChanges,
    file: TurnChanges['files'][number],
    { next, place }: { readonly next: TurnChanges | undefined; readonly place: string },
  ): ReturnType<typeof takeOut> {
    if (!file.existed) return undefined
    const edit = next?.files.find(({ path }) => path === file.path)
    const before = originalText(this.checkpointDir, turn.id, file)
    const after =
      leftText(this.checkpointDir, turn.id, file) ??
      // As the next turn found it.
      (next && edit && originalText(this.checkpointDir, next.id, edit))
    const now = textIn(place)
    return before === undefined || after === undefined || now === undefined
      ? undefined
      : takeOut(before, after, now)
  },

  editedByHand(this: Office, paths: readonly string[]): string | undefined {
    if (!paths.length) return undefined
    const names = andList(paths.map(path => relative(this.folder, path)))
    return `Nothing was undone: ${names} changed since in the same lines, and that would be lost.`
  },

  builtOn(this: Office, mixed: readonly TurnChanges[]): string | undefined {
    if (!mixed.length) return undefined
    const titles = unique(
      mixed.map(({ taskId, agentId }) => {
        const title = this.cardForTask(taskId)?.title ?? this.taskById(taskId)?.title
        return title === undefined ? `what ${this.nameOf(agentId)} did` : `“${title}”`
      }),
    )
    return `Nothing was undone: ${andList(titles)} changed the same files after it, and would lose that. Undo that first.`
  },

  restoreTurn(this: Office, { id, files }: TurnChanges, { texts, places }: Apart): readonly string[] {
    const changed = files.filter(({ existed }) => existed)
    const back = new Set(
      restore(
        this.checkpointDir,
        id,
        changed.filter(({ path }) => !texts.has(path)),
      ),
    )
    for (const [path, text] of texts) {
      try {
        putBackText(id, places.get(path) ?? path, text)
        back.add(path)
      } catch (error) {
        console.error(`Couldn't take a change out of ${path}`, error)
      }
    }
    // A file that was moved is only in its new place until it is back in the old one.
    const made = files.filter(({ existed }) => !existed)
    if (back.size === changed.length) for (const path of restore(this.checkpointDir, id, made)) back.add(path)
    return files.flatMap(({ path }) => (back.has(path) ? path : []))
  },

  /** Why there is no place to put a turn's files back to. */
  whyNotUndo(this: Office, turn: TurnChanges): string | undefined {
    if (!this.hasFolder()) return "Nothing was undone: the project's folder isn't there."
    return this.isInLostCheckout(turn)
      ? "Nothing was undone: that turn's work was on a branch that has merged or isn't there any more."
      : undefined
  },
}

type Apart = {
  /** By path: what is there now, without the turn's own change and what clashes with it. */
  readonly texts: ReadonlyMap<string, string>
  /** The new places of those that the person has renamed. */
  readonly places: ReadonlyMap<string, string>
  /** The turns whose work would be lost, */
  readonly mixed: readonly TurnChanges[]
  /** and the files where that is only what was edited by hand. */
  readonly byHand: readonly string[]
}

/** A turn as if something else had been staged before it. */
const foundWith = (staged: NonNullable<TurnRecord['staged']>, turn: TurnChanges): TurnChanges =>
  turn.files.some(({ path }) => staged.has(path))
    ? {
        ...turn,
        files: turn.files.map(file =>
          staged.has(file.path) ? { ...file, staged: staged.get(file.path) } : file,
        ),
      }
    : turn
