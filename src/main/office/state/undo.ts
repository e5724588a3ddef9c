/** Undoing turns: every file goes back whole to how it was before them, or none does, and the person hears why. */
import { relative } from 'node:path'
import { unique } from '../../../shared/basics/lists'
import { andList, andMore, isAre, quoted } from '../../../shared/basics/words'
import { beganAt, type TurnChanges } from '../../../shared/chat/work'
import { isKept, restore } from '../../files/project/checkpoints'
import type { Office } from '../office'

type Undone = {
  readonly undone: readonly TurnChanges[]
  /** The files that couldn't be put back: on a full disk, or while another program holds them. */
  readonly stuck: readonly string[]
}

export const undoMethods = {
  /** Puts a turn's files back as they were before it. Gives their paths, or says in the chat why it couldn't. */
  undoTurn(this: Office, turnId: string): readonly string[] {
    const turn = this.state.turns.find(({ id }) => id === turnId)
    // Of what commands have made there are no copies.
    if (!turn?.files.length || turn.undone) return []
    const refusal = this.whyNotUndo([turn])
    if (refusal) {
      this.refuseTurn(turn, refusal)
      return []
    }
    const { undone, stuck } = this.undoTurns([turn])
    if (stuck.length) this.tellOfTurn(turn, this.notPutBack(stuck))
    return undone.flatMap(filesOf)
  },

  refuseTurn(this: Office, turn: TurnChanges, reason: string): void {
    this.tellOfTurn(turn, `Nothing was undone: ${reason}`)
  },

  /** Says what went wrong in the chat where the turn is, and its Undo. */
  tellOfTurn(this: Office, { agentId }: TurnChanges, text: string): void {
    this.addMessage(this.agents.has(agentId) ? agentId : this.leadId, { kind: 'note', tone: 'error', text })
  },

  /** Why some turns can't be undone. All those in `together` are to be undone with them. */
  whyNotUndo(
    this: Office,
    turns: readonly TurnChanges[],
    together: readonly TurnChanges[] = turns,
  ): string | undefined {
    if (!this.hasFolder()) return "the project's folder isn't there."
    if (turns.some(turn => this.isInLostCheckout(turn)))
      return "it was done on a branch that has merged or isn't there any more."
    const running = this.editsUnderWay().filter(other => turns.some(turn => shared(turn, other).length))
    if (running.length) {
      const who = unique(running.map(turn => this.workOf(turn)))
      return `${andList(who)} ${isAre(who)} changing the same files. Try again once that is done.`
    }
    const all = byStart(this.state.turns)
    const builtOn = turns.flatMap(turn =>
      all
        .slice(all.indexOf(turn) + 1)
        // What has landed can't be undone first, and the project's folder may not even have it.
        .filter(other => !other.undone && !other.landed && !together.includes(other))
        .flatMap(by => shared(turn, by).map(path => ({ path, by }))),
    )
    if (builtOn.length) {
      const who = unique(builtOn.map(({ by }) => this.workOf(by)))
      const files = this.namesOfFiles(builtOn.map(({ path }) => path))
      return `${andList(who)} changed ${andList(files)} after it, and would lose that. Undo that first.`
    }
    const lost = turns.flatMap(({ id, files }) =>
      files.flatMap(file => (isKept(this.checkpointDir, id, file) ? [] : file.path)),
    )
    return lost.length ? `there are no copies to put back of ${andMore(this.namesOfFiles(lost))}.` : undefined
  },

  /**
   * Undoes some turns, the newest first. It stops at a file that can't be put back: with an older copy in its place, the next
   * try would put the newer one over that.
   */
  undoTurns(this: Office, turns: readonly TurnChanges[]): Undone {
    const undone: TurnChanges[] = []
    for (const turn of byStart(turns).toReversed()) {
      const stuck = this.putFilesBack(turn)
      if (stuck.length) return { undone, stuck }
      undone.push(turn)
    }
    return { undone, stuck: [] }
  },

  /** Puts back what a turn has changed, and tells its agent. Gives the files that it can't put back now. */
  putFilesBack(this: Office, turn: TurnChanges): readonly string[] {
    const { id, agentId, files } = turn
    for (const { path } of files) this.renewNoteHead(id, path)
    const restored = restore(this.checkpointDir, id, files)
    const left = files.filter(({ path }) => !restored.includes(path))
    if (restored.length) {
      const undone = left.length ? { ...turn, files: left } : ({ ...turn, undone: true } as const)
      this.state.turns = this.state.turns.map(other => (other === turn ? undone : other))
      this.emit({ type: 'work', turns: this.state.turns })
      if (this.agents.has(agentId)) {
        const names = restored.map(path => relative(this.folder, path)).join(', ')
        this.note(
          agentId,
          `The user undid your edits to: ${names}. Those files are back to how they were before that turn.`,
        )
      }
      this.persist()
    }
    return left.map(({ path }) => path)
  },

  notPutBack(this: Office, paths: readonly string[]): string {
    return `${andList(this.namesOfFiles(paths))} couldn't be put back. The disk may be full, or another program may be using it. Press Undo again to try once more.`
  },

  /** Files as people are told of them: a document by its title, any other by its path. */
  namesOfFiles(this: Office, paths: readonly string[]): readonly string[] {
    return unique(paths.map(path => quoted(this.noteIn(path)?.title ?? relative(this.folder, path))))
  },

  /** A turn's work, as others know it. */
  workOf(this: Office, { taskId, agentId }: TurnChanges): string {
    const title = this.cardForTask(taskId)?.title ?? this.taskById(taskId)?.title
    return title === undefined ? this.nameOf(agentId) : `“${title}”`
  },
}

/** They are listed in the order in which they ended. */
const byStart = (turns: readonly TurnChanges[]): readonly TurnChanges[] =>
  turns.toSorted((a, b) => beganAt(a) - beganAt(b))

const filesOf = ({ files }: TurnChanges): readonly string[] => files.map(({ path }) => path)

/** The files that both have edited. */
const shared = (turn: TurnChanges, other: TurnChanges): readonly string[] =>
  filesOf(turn).filter(path => filesOf(other).includes(path))
