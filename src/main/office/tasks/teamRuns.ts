/**
 * Runs of cards that several computers have: a team's, or those of one person whose board travels with git. They may start
 * one card at the same moment: the first keeps it, and the others give way, however late they hear of that. Their work is
 * kept.
 */
import { setTimeout as pause } from 'node:timers/promises'
import { MINUTE } from '../../../shared/basics/durations'
import { withTimeout } from '../../../shared/basics/withTimeout'
import { type BoardCard, inColumn, isFinishedColumn, isUnstartedColumn } from '../../../shared/board/board'
import { isLanding } from '../../../shared/landing/outcome'
import { cardFromTeam, isEdited, withOwnChanges, withRunOf } from '../../../shared/server/teamCards'
import { isDraft, type Task } from '../../../shared/tasks/tasks'
import { isUnderWay } from '../../../shared/tasks/taskStates'
import type { CardRun, SyncTarget } from '../board/sharing'
import type { Office } from '../office'

/** How many times as long a start waits for the server while a teammate is at work, who may start the same card. */
const PATIENCE = 5

export const teamRunsMethods = {
  /** Gives the team server a moment to say whose computer runs the cards that were started here. */
  async settleRuns(this: Office): Promise<void> {
    // The clock may have been set back since.
    const left = Math.min(this.openedAt + this.teamAnswerMs - Date.now(), this.teamAnswerMs)
    if (!this.sync && left > 0) {
      await pause(left, undefined, { signal: this.joined.signal, ref: false }).catch(() => undefined)
    }
    const asked = this.sync?.settleRuns?.().catch((error: unknown) => {
      console.error('Nobody said whether a teammate has the card', error)
    })
    if (asked) await withTimeout(asked, this.teamAnswerMs * (this.isTeamAtWork() ? PATIENCE : 1))
  },

  /** Whether a teammate changed something lately, or their agent has a card. */
  isTeamAtWork(this: Office): boolean {
    if (Date.now() - this.heardTeamAt < 5 * MINUTE) return true
    return this.board.inColumn('doing').some(card => this.isElsewhere(card) && !this.isForsaken(card))
  },

  /** The tasks under way on cards in Doing. */
  cardRuns(this: Office): readonly CardRun[] {
    if (!this.isShared()) return []
    const doing = this.board.inColumn('doing')
    const riding = doing.filter(({ bundledWith }) => bundledWith)
    return doing.flatMap(({ id, taskId, stoppedRun }) => {
      const task = this.taskById(taskId)
      if (!task || !isUnderWay(task)) return []
      const riders = riding.filter(({ bundledWith }) => bundledWith === id)
      return { taskId: task.id, cardIds: [id, ...riders.map(rider => rider.id)], ended: stoppedRun }
    })
  },

  /** Leaves a run's cards to the computers that have them. What the person wrote on them meanwhile stays. */
  giveWay(
    this: Office,
    ...[{ taskId, cardIds }, others, cards, agreed]: Parameters<SyncTarget['giveWay']>
  ): readonly BoardCard[] {
    const task = this.taskById(taskId)
    const card = this.cardForTask(taskId)
    if (!task || !card || !isUnderWay(task)) return []
    const written: string[] = []
    const bases: BoardCard[] = []
    for (const mine of this.board.withIds(cardIds)) {
      const { id } = mine
      const other = others.find(({ cardId }) => cardId === id)
      const theirs = cards.find(card => card.id === id)
      const before = agreed.get(id)
      const words = before && withoutRun(mine, before)
      const released: BoardCard = {
        ...inColumn(mine, other ? 'doing' : 'todo'),
        taskId: other?.taskId,
        bundledWith: undefined,
        // Whatever the team has of it counts as newer.
        updatedAt: before && words ? before.updatedAt + 1 : mine.createdAt,
      }
      // Their start may be on its way still.
      const isKnown = theirs && (!other || theirs.taskId === other.taskId)
      const both = isKnown && before && words ? withOwnChanges(before, words, theirs) : theirs
      this.board.put(isKnown && both ? cardFromTeam(released, both) : released)
      if (both !== theirs) written.push(id)
      // The other computer's run is no change of this one's, whatever becomes of it there.
      if (isKnown) bases.push(theirs)
      else if (before) bases.push({ ...withRunOf(released, before), updatedAt: before.updatedAt })
    }
    this.saveBoard(new Set(cardIds))
    const [other] = others
    this.leaveRun(task, card.id, other?.userId)
    for (const id of written) this.pushCards.add(id)
    this.flushSoon()
    return bases
  },

  /** Whether a teammate changed a card before they heard what became of it here. */
  isOutdated(this: Office, before: BoardCard, { column, taskId, stoppedRun }: BoardCard): boolean {
    const task = this.taskById(before.taskId)
    const isOpen = isUnderWay(task)
    if (!task || (!isOpen && task.status !== 'done')) return false
    // They stopped it, perhaps when it was done already, and may have started another one since. What was undone here
    // is theirs to change.
    if (stoppedRun === task.id) return !isOpen && taskId === task.id && before.stoppedRun !== task.id
    const isPutOff = isUnstartedColumn(column)
    if (taskId === undefined) return true
    if (taskId === task.id) return isOpen ? isPutOff && before.column === 'doing' : column === 'doing'
    // Both did it without hearing of each other, and what was done here is on its way into its base.
    if (isLanding(before, this.state.worktrees)) return column !== 'done'
    // Both began it. The server says who was first, or can't: then the same one stays on both computers.
    const isRival = isOpen && column === 'doing' && before.column === 'doing'
    return isPutOff || (isRival && (this.gettingReady().has(task.id) || task.id < taskId))
  },

  /** Leaves the cards to other computers that ran them since, by the board that git brought. An older one says nothing. */
  followBrought(this: Office, brought: readonly BoardCard[], before: readonly BoardCard[]): void {
    const known = new Map(before.map(card => [card.id, card]))
    for (const card of brought) {
      const { taskId, updatedAt = 0 } = known.get(card.id) ?? {}
      const mine = this.taskById(taskId)
      const hasAnother = card.taskId !== undefined && card.taskId !== taskId && !this.taskById(card.taskId)
      if (mine && hasAnother && card.updatedAt > updatedAt) this.followRun(card, mine)
    }
  },

  /** A card that has a task here was started, or finished, on another computer. */
  followRun(this: Office, { id, title, column }: BoardCard, task: Task): void {
    const { agentId, status } = task
    if (isUnderWay(task)) return this.leaveRun(task, id)
    if (isDraft(status)) {
      if (column !== 'doing') return
      this.settleDraft(task)
      this.updateTask(task, { status: 'superseded', result: 'Its card was started.', runOf: id })
      return
    }
    this.updateTask(task, { runOf: id })
    const branch = this.state.worktrees.get(id)?.branch
    if (status === 'done' && branch && isFinishedColumn(column)) {
      const text = `“${title}” was done on ${this.otherComputer()} too, and that counts. What was done here is kept on the branch ${branch}.`
      this.addMessage(agentId, { kind: 'note', tone: 'info', text })
    }
    this.leaveCheckout(id)
  },

  /** Whose computer has a card, as far as is known. */
  otherComputer(this: Office, userId?: string): string {
    if (!this.isShared()) return 'another computer'
    const { name } = this.people().find(person => person.userId === userId) ?? {}
    const isMine = userId !== undefined && userId === this.sync?.userId
    return `${isMine ? 'your other' : name ? `${name}'s` : "a teammate's"} computer`
  },

  /** Ends a task whose card another computer has by now. */
  leaveRun(this: Office, task: Task, cardId: string, userId?: string): void {
    const { agentId, turnsUsed } = task
    const card = this.board.get(cardId)
    if (!card) return
    const where = this.otherComputer(userId)
    const isOver = isFinishedColumn(card.column)
    const becomes = `${isOver ? 'was done' : 'runs'} on ${where}`
    const hasBegun = turnsUsed !== undefined
    const earlierRun = hasBegun
      ? this.handoffOf(task, `started on ${where}`, undefined, undefined)
      : card.earlierRun
    this.board.put({ ...card, startedAt: undefined, earlierRun })
    this.saveBoard(new Set([cardId]))
    this.updateTask(task, { status: 'superseded', result: `It ${becomes}.`, runOf: cardId })
    this.dropTurns(task)
    this.abortTurnOf(task)
    this.emit({ type: 'attention_resolved', key: `card:${cardId}` })
    const branch = this.state.worktrees.get(cardId)?.branch
    const text = hasBegun
      ? `Stopped “${card.title}”: it ${becomes}. What was done here is kept${branch ? ` on the branch ${branch}` : ''}.`
      : `“${card.title}” ${becomes}${isOver ? '' : ', which started it first'}.`
    this.addMessage(agentId, { kind: 'note', tone: 'info', text })
    this.leaveCheckout(cardId)
    this.refreshWaiting(agentId)
  },
}

/** A card with what changed on it since `before` but for its run; nothing if that was all. */
const withoutRun = (card: BoardCard, before: BoardCard): BoardCard | undefined => {
  const words = withRunOf(before, card)
  return isEdited(words, before) ? words : undefined
}
