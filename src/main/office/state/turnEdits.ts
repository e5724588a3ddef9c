/** What turns edit, as it happens: files are kept as they were before, so that a turn can be looked at and undone. */
import { statSync } from 'node:fs'
import type { TurnChanges } from '../../../shared/chat/work'
import { unique } from '../../../shared/basics/lists'
import { takeOut } from '../../../shared/documents/withoutChange'
import { stagedOf } from '../../files/gitIndex'
import {
  changeOriginal,
  contentMark,
  dropIfUnchanged,
  leftText,
  originalText,
  prune,
  saveLeft,
  saveOriginal,
  saveOriginalContent,
  textIn,
} from '../../files/project/checkpoints'
import { fileMark } from '../../files/replaceFile'
import type { LiveAgent, TurnRecord } from '../agents/liveAgent'
import type { Office } from '../office'

type EditingTurn = Pick<
  TurnRecord,
  | 'id'
  | 'taskId'
  | 'head'
  | 'files'
  | 'left'
  | 'mixed'
  | 'staged'
  | 'ranCommands'
  | 'byCommands'
  | 'moreByCommands'
  | 'runner'
  | 'progressed'
>

/** How many turns can be undone. */
const TURNS_KEPT = 100

/** Notes of a file that a turn is the first to change whether it existed, and what git had staged of it. */
export const noteBefore = (
  turn: Pick<TurnRecord, 'files' | 'staged'>,
  path: string,
  existed: boolean | undefined,
): void => {
  turn.files.set(path, existed)
  turn.staged ??= new Map()
  turn.staged.set(path, stagedOf(path))
}

export const turnEditsMethods = {
  /** Keeps a file before a turn first edits it. Later on, what others have written in it meanwhile isn't the turn's. */
  rememberOriginal(this: Office, turn: EditingTurn, path: string): void {
    // A file of the same name on this computer is another one. The edit counts as work all the same.
    if (turn.runner) turn.progressed = true
    if (turn.runner) return
    if (turn.files.has(path)) {
      this.takeInOthers(turn, path)
      // What the edit leaves is known once it has come through.
      turn.left?.delete(path)
      return
    }
    noteBefore(turn, path, saveOriginal(this.checkpointDir, turn.id, path))
    // A copy that nothing on disk names is of no use after a crash.
    this.saveLive()
  },

  /** A turn has put a file where there was none. */
  noteMade(this: Office, turn: EditingTurn, path: string): void {
    if (turn.files.has(path)) return
    // What git has staged of it tells nothing of before: a move by git has staged it already.
    turn.files.set(path, saveOriginalContent(this.checkpointDir, turn.id, path, undefined))
    this.saveLive()
  },

  /** An edit has come through. */
  noteEdit(this: Office, turn: EditingTurn, path: string): void {
    const existed = turn.files.get(path)
    if (existed === undefined) return
    const mark = fileMark(path)
    const text = saveLeft(this.checkpointDir, turn.id, { path, existed })
    if (text) (turn.left ??= new Map()).set(path, { text, mark })
  },

  /** An edit has come to nothing: the file is as it was, and what is written in it from now on isn't the turn's. */
  noteFailedEdit(this: Office, turn: EditingTurn, path: string): void {
    this.forgetUnchanged(turn, path)
    if (!turn.left?.has(path)) this.noteEdit(turn, path)
  },

  /**
   * Has what was kept of a file from before a turn take in what others have written since the turn's last edit of it. Where
   * that is in the same lines, undoing the turn would lose it, and asks first.
   */
  takeInOthers(this: Office, turn: EditingTurn, path: string): void {
    const known = turn.left?.get(path)
    if (!known || known.mark === fileMark(path) || contentMark(path) === known.text) return
    // One that they deleted has nothing to lose.
    if (!statSync(path, { throwIfNoEntry: false })) return
    const file = { path, existed: true, left: known.text }
    const before = originalText(this.checkpointDir, turn.id, file)
    const after = leftText(this.checkpointDir, turn.id, file)
    const now = textIn(path)
    const taken =
      before === undefined || after === undefined || now === undefined
        ? undefined
        : takeOut(before, after, now)
    if (!taken || taken.clashes) (turn.mixed ??= new Set()).add(path)
    if (taken) changeOriginal(this.checkpointDir, turn.id, path, taken.text)
    this.noteEdit(turn, path)
  },

  /** A file that was kept for an edit that hasn't happened isn't one of the turn's. */
  forgetUnchanged(this: Office, turn: EditingTurn, path: string): void {
    if (!dropIfUnchanged(this.checkpointDir, turn.id, path)) return
    turn.files.delete(path)
    turn.left?.delete(path)
    turn.mixed?.delete(path)
    this.persist()
  },

  /** Records a turn that ended with what it has changed, to look at and to undo. */
  recordTurn(this: Office, agent: LiveAgent, turn: EditingTurn): void {
    if (!(turn.files.size || turn.byCommands) || this.disposed) return
    this.recordChanges([this.withLeft(changesOf(agent, turn))])
  },

  /** Keeps what a turn has left of its files, where that isn't known already. */
  withLeft(this: Office, turn: TurnChanges): TurnChanges {
    const files = turn.files.map(file => ({
      ...file,
      left: file.left ?? saveLeft(this.checkpointDir, turn.id, file),
      stagedLeft: stagedOf(file.path),
    }))
    return { ...turn, files }
  },

  /** Whether agents made this file in work that hasn't landed. */
  isAgentsOwn(this: Office, path: string): boolean {
    const made = (files: TurnChanges['files']) => files.some(file => file.path === path && !file.existed)
    return (
      [...this.agents.values()].some(({ turn }) => turn?.files.get(path) === false) ||
      this.state.turns.some(({ files, landed, undone }) => !landed && !undone && made(files))
    )
  },

  /** The files that agents have changed in work that hasn't landed. */
  agentsEdits(this: Office): readonly string[] {
    const running = [...this.agents.values()].flatMap(({ turn }) => [...(turn?.files.keys() ?? [])])
    const ended = this.state.turns.filter(({ landed, undone }) => !landed && !undone)
    return unique([...running, ...ended.flatMap(({ files }) => files.map(({ path }) => path))])
  },

  /** What the turns that run have edited so far. */
  editsUnderWay(this: Office): readonly TurnChanges[] {
    return [...this.agents.values()].flatMap(agent =>
      agent.turn?.files.size ? changesOf(agent, agent.turn) : [],
    )
  },

  /** At opening: records the turns that a quit or a crash cut off. */
  recordCutOff(this: Office, edits: readonly TurnChanges[]): void {
    const recorded = new Set(this.state.turns.map(({ id }) => id))
    const cutOff = edits.filter(({ id }) => !recorded.has(id))
    if (cutOff.length) this.recordChanges(cutOff.map(turn => this.withLeft(markChangedSince(turn))))
  },

  recordChanges(this: Office, changes: readonly TurnChanges[]): void {
    this.state.turns = [...this.state.turns, ...changes].slice(-TURNS_KEPT)
    // Other agents' turns go on, and aren't listed yet.
    const running = [...this.agents.values()].flatMap(({ turn: live }) => live?.id ?? [])
    prune(this.checkpointDir, new Set([...this.state.turns.map(recorded => recorded.id), ...running]))
    for (const { id, agentId } of changes) {
      // A chat is saved sooner than the state, so after a crash it may have the line already.
      const isShown = this.chatOf(agentId).list.some(line => line.kind === 'changes' && line.turnId === id)
      if (!isShown) this.addMessage(agentId, { kind: 'changes', turnId: id })
    }
    this.emit({ type: 'work', turns: this.state.turns })
    this.persist()
  },
}

/**
 * A turn that was cut off in the middle of an edit or a command, whose files may have been changed by the person since it
 * was saved last.
 */
const markChangedSince = (turn: TurnChanges): TurnChanges => ({
  ...turn,
  files: turn.files.map(file => {
    const changedAt = statSync(file.path, { throwIfNoEntry: false })?.mtimeMs ?? 0
    return file.left === undefined && Math.floor(changedAt) > turn.at ? { ...file, isMixed: true } : file
  }),
})

const changesOf = (
  { info }: LiveAgent,
  { id, taskId, head, files, left, mixed, staged, ranCommands, byCommands, moreByCommands }: EditingTurn,
): TurnChanges => ({
  id,
  agentId: info.id,
  taskId,
  head,
  at: Date.now(),
  files: [...files].flatMap(([path, existed]) =>
    existed === undefined
      ? []
      : {
          path,
          existed,
          left: left?.get(path)?.text,
          ...(mixed?.has(path) && { isMixed: true }),
          staged: staged?.get(path),
        },
  ),
  ranCommands,
  byCommands,
  moreByCommands,
})
