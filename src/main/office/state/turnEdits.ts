/** What turns edit, as it happens: files are kept as they were before, so that a turn can be looked at and undone. */
import type { TurnChanges } from '../../../shared/chat/work'
import { unique } from '../../../shared/basics/lists'
import { dropIfUnchanged, prune, saveModified, saveOriginal } from '../../files/project/checkpoints'
import type { LiveAgent, TurnRecord } from '../agents/liveAgent'
import type { Office } from '../office'

type EditingTurn = Pick<
  TurnRecord,
  | 'id'
  | 'taskId'
  | 'startedAt'
  | 'head'
  | 'files'
  | 'ranCommands'
  | 'byCommands'
  | 'moreByCommands'
  | 'runner'
  | 'progressed'
>

/** How many turns can be undone. */
const TURNS_KEPT = 100

export const turnEditsMethods = {
  /** Keeps a file before a turn first edits it. */
  rememberOriginal(this: Office, turn: EditingTurn, path: string): void {
    // A file of the same name on this computer is another one. The edit counts as work all the same.
    if (turn.runner) turn.progressed = true
    if (turn.runner || turn.files.has(path)) return
    turn.files.set(path, saveOriginal(this.checkpointDir, turn.id, path))
    // A copy that nothing on disk names is of no use after a crash.
    this.saveLive()
  },

  /** A file that was kept for an edit that hasn't happened isn't one of the turn's. */
  forgetUnchanged(this: Office, turn: EditingTurn, path: string): void {
    if (!dropIfUnchanged(this.checkpointDir, turn.id, path)) return
    turn.files.delete(path)
    this.persist()
  },

  /** Records a turn that ended with what it has changed, to look at and to undo. */
  recordTurn(this: Office, agent: LiveAgent, turn: EditingTurn): void {
    if (!(turn.files.size || turn.byCommands) || this.disposed) return
    this.recordChanges([changesOf(agent, turn)])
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
    if (cutOff.length) this.recordChanges(cutOff)
  },

  recordChanges(this: Office, changes: readonly TurnChanges[]): void {
    for (const { id, files } of changes) for (const file of files) saveModified(this.checkpointDir, id, file)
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

const changesOf = (
  { info }: LiveAgent,
  { id, taskId, startedAt, head, files, ranCommands, byCommands, moreByCommands }: EditingTurn,
): TurnChanges => ({
  id,
  agentId: info.id,
  taskId,
  startedAt,
  head,
  at: Date.now(),
  files: [...files].flatMap(([path, existed]) => (existed === undefined ? [] : { path, existed })),
  ranCommands,
  byCommands,
  moreByCommands,
})
