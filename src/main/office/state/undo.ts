/** Undoing turns: their own changes are taken out of the files again, and what others wrote in them stays. */
import { relative } from 'node:path'
import type { TurnChanges } from '../../../shared/chat/work'
import { andList } from '../../../shared/basics/words'
import { leftWords, type UndoLoss, type UndoOutlook } from '../../../shared/chat/undo'
import { isKept, leftText, originalText, restore } from '../../files/project/checkpoints'
import { onDisk, undoneOnDisk } from '../../git/undoneStaging'
import type { TurnRecord } from '../agents/liveAgent'
import type { Office } from '../office'
import { followInGit } from './followInGit'
import type { UndoStep } from './undoPlan'

type Undone = {
  /** Why nothing was touched. */
  readonly refusal?: string
  /** The files of which each turn was taken out, */
  readonly restored: ReadonlyMap<TurnChanges, readonly string[]>
  /** and those where that failed: on a full disk, or while another program holds them. */
  readonly stuck: ReadonlySet<string>
  /** What isn't as it was before them all the same, in sentences. */
  readonly left?: string
}

export const undoMethods = {
  /**
   * Takes a turn's own change out of its files, and tells its agent. Gives the paths of those it could. What was edited by
   * hand since and can't be told apart from the turn's change is lost only as far as `giveUp` says.
   */
  undoTurn(this: Office, turnId: string, giveUp: readonly UndoLoss[] = []): readonly string[] {
    const turn = this.state.turns.find(({ id }) => id === turnId)
    // Of what commands have made there are no copies.
    if (!turn?.files.length || turn.undone) return []
    const undone = this.undoTurns([turn], giveUp)
    const restored = undone.restored.get(turn) ?? []
    const refusal = undone.refusal ?? (restored.length || undone.stuck.size ? undefined : NO_COPIES)
    if (refusal !== undefined) this.refuseTurn(turn, refusal)
    else if (undone.stuck.size) this.tellOfTurn(turn, this.notPutBack(undone.stuck))
    return restored
  },

  /** What undoing a turn would do, for the question. Where it can't be undone in any case, the person hears that instead. */
  turnOutlook(this: Office, turnId: string): UndoOutlook | undefined {
    const turn = this.state.turns.find(({ id, undone }) => id === turnId && !undone)
    if (!turn?.files.length) return undefined
    const { refusal, ...outlook } = this.lookAtUndo([turn])
    const hasCopies = turn.files.some(file => isKept(this.checkpointDir, turnId, file))
    const why = refusal ?? (hasCopies ? undefined : NO_COPIES)
    if (why === undefined) return outlook
    this.refuseTurn(turn, why)
    return undefined
  },

  refuseTurn(this: Office, turn: TurnChanges, reason: string): void {
    this.tellOfTurn(turn, `Nothing was undone: ${reason}`)
  },

  /** Says what went wrong in the chat where the turn is, and its Undo. */
  tellOfTurn(this: Office, { agentId }: TurnChanges, text: string): void {
    this.addMessage(this.agents.has(agentId) ? agentId : this.leadId, { kind: 'note', tone: 'error', text })
  },

  /** Undoes some turns, the newest first: all of them, or none where that loses what the person doesn't give up. */
  undoTurns(this: Office, turns: readonly TurnChanges[], giveUp: readonly UndoLoss[] = []): Undone {
    const restored = new Map<TurnChanges, readonly string[]>()
    const stuck = new Set<string>()
    const steps = this.planUndo(turns)
    const refusal = this.whyNotUndo(steps, giveUp)
    if (refusal) return { refusal, restored, stuck }
    for (const step of steps) restored.set(step.turn, this.undoStep(step, stuck))
    return { restored, stuck, left: leftWords(steps.flatMap(({ losses }) => losses)) }
  },

  /** Adds the files that can't be put back to those that are stuck: there an older turn's change can't go either. */
  undoStep(this: Office, { turn, files, losses }: UndoStep, stuck: Set<string>): readonly string[] {
    const { id, agentId } = turn
    const places = new Map(files.map(({ path, place = path }) => [path, place]))
    const placeOf = (path: string): string => places.get(path) ?? path
    const before = onDisk(turn.files, {
      foundOf: file => originalText(this.checkpointDir, id, file),
      leftOf: file => leftText(this.checkpointDir, id, file),
      placeOf,
    })
    const found = files.filter(({ existed }) => existed)
    const free = files.filter(({ path }) => !stuck.has(path))
    const back = new Set<string>()
    const putBack = (some: UndoStep['files']): void =>
      this.writeAmidTurns(
        some.map(({ path }) => placeOf(path)),
        () => {
          for (const path of restore(this.checkpointDir, id, some)) back.add(path)
        },
      )
    putBack(free.filter(({ existed }) => existed))
    // A file that was moved is only in its new place until it is back in the old one.
    if (back.size === found.length) putBack(free.filter(({ existed }) => !existed))
    const left = turn.files.filter(file => !back.has(file.path) && isKept(this.checkpointDir, id, file))
    for (const { path } of left) stuck.add(path)
    const restored = files.flatMap(({ path }) => (back.has(path) ? path : []))
    if (!restored.length) return []
    const placesBack = new Set(restored.map(placeOf))
    const onDiskNow = undoneOnDisk(before.filter(({ path }) => placesBack.has(path)))
    this.soon(() => followInGit(this, agentId, onDiskNow))
    const undone = left.length ? { ...turn, files: left } : ({ ...turn, undone: true } as const)
    const at = this.state.turns.indexOf(turn)
    // A later turn's undo isn't to stage again what this one had staged.
    const staged = new Map(
      turn.files.flatMap(file => (restored.includes(file.path) ? [[file.path, file.staged] as const] : [])),
    )
    this.state.turns = this.state.turns.map((other, index) =>
      index < at ? other : other === turn ? undone : foundWith(staged, other),
    )
    for (const { turn: running } of this.agents.values())
      for (const [path, found] of staged) if (running?.staged?.has(path)) running.staged.set(path, found)
    this.emit({ type: 'work', turns: this.state.turns })
    if (this.agents.has(agentId)) {
      const names = restored.map(path => relative(this.folder, path)).join(', ')
      const state = leftWords(losses) || 'Those files are back to how they were before that turn.'
      this.note(agentId, `The user undid your edits to: ${names}. ${state}`)
    }
    this.persist()
    return restored
  },

  notPutBack(this: Office, paths: Iterable<string>): string {
    const names = andList(Array.from(paths, path => relative(this.folder, path)))
    return `${names} couldn't be put back. The disk may be full, or another program may be using it. Press Undo again to try once more.`
  },
}

const NO_COPIES = "there are no copies of that turn's files to put back."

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
