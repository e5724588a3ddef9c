/** How a card on the board becomes an agent's work: it is dropped into Doing, started, or handed to someone. */
import { newId } from '../../../shared/basics/newId'
import { paragraphs } from '../../../shared/basics/words'
import {
  type BoardCard,
  type BoardColumn,
  BOARD_COLUMNS,
  isFinishedColumn,
  isUnstartedColumn,
} from '../../../shared/board/board'
import { isThin } from '../../../shared/board/fleshOut'
import { awaitingPerson } from '../../../shared/board/people'
import type { Note } from '../../../shared/documents/notes'
import { bundleBrief, bundleRules } from '../../../shared/planning/bundles'
import { isActiveTask, isDraft, type Task } from '../../../shared/tasks/tasks'
import { isFinished, STALE } from '../../../shared/tasks/taskStates'
import type { Office } from '../office'
import { cardText } from './cardBriefs'
import { MAX_BAD_RUNS, shortError, STARTED_AGAIN } from './cardRuns'
import { AGENT_GONE, finishedNote } from './drafts'

type Start = {
  /** The person started it: it waits for no other card. */
  readonly now?: boolean
  readonly force?: boolean
  /** Only so does finished work run again. */
  readonly reason?: 'send-back' | undefined
}

export const startingMethods = {
  /** The person moves a card, which may start, stop or land its work. */
  userMoveCard(this: Office, cardId: string, column: BoardColumn, beforeId?: string): void {
    const card = this.board.get(cardId)
    if (!card) return
    const task = this.taskById(card.taskId)
    if (column === 'done') {
      this.closeForDone(card)
      if (this.doneLands(card)) return
    }
    const starts = column === 'doing' && card.column !== column && this.isAgentCard(card)
    if (starts && this.isWorkElsewhere(card)) return void this.startFound(cardId)
    if (card.column !== column) this.endAskOfWork(cardId)
    // Its computer hears by that to stop.
    if (isUnstartedColumn(column) && this.isElsewhere(card))
      this.board.put({ ...card, stoppedRun: card.taskId })
    this.moveCard(cardId, column, beforeId)
    if (card.column !== column) this.followMove(card, column, task)
    this.pumpSprints()
  },

  /** What it means for a card's work that the person has put it in another column. */
  followMove(this: Office, before: BoardCard, column: BoardColumn, task: Task | undefined): void {
    const { id } = before
    const card = this.board.get(id) ?? before
    if (column !== 'doing') this.endAssigning(card)
    if (column === 'doing') this.startMoved(before, task)
    else if (column === 'review' && awaitingPerson(card, this.settings)) this.messageReviewer(id)
    else if (task && isUnstartedColumn(column)) this.putOff(before, card, task)
  },

  /** A card was moved to Doing: an agent's begins, unless it is at work or was finished. */
  startMoved(this: Office, before: BoardCard, task: Task | undefined): void {
    const { id, blocked, column } = before
    if (!this.isAgentCard(before) || isActiveTask(task?.status) || isFinished(before, this.state.tasks))
      return
    if (blocked) this.saveCard({ id, blocked: undefined, reviewCycles: 0 })
    if (!this.startCard(this.board.get(id) ?? before, { now: true })) this.moveCard(id, column)
  },

  /** A card was moved to To do or Backlog: the work on it ends. */
  putOff(this: Office, before: BoardCard, card: BoardCard, task: Task, isTeammates = false): void {
    const isYetToStart = before.column === 'todo' && before.waiting?.kind === 'after'
    const title = BOARD_COLUMNS.find(({ id }) => id === card.column)?.title ?? card.column
    // With its run only closed, a sprint would start it again from To do at once, to decide what it had asked.
    const isOver = isActiveTask(task.status) || (card.column === 'todo' && task.status === 'input')
    if (before.column === 'doing' && isOver && this.agents.has(task.agentId))
      this.stopCard(card, task, isTeammates)
    else if (STALE.has(task.status) && !isYetToStart) this.supersede(card, task, `moved to ${title}`)
  },

  /** Starts a card, or has it go on. Gives whether it is on its way. */
  startCard(this: Office, card: BoardCard, { now = false, force = false, reason }: Start = {}): boolean {
    const { id, assignee } = card
    const task = this.taskById(card.taskId)
    if (reason !== 'send-back' && isFinished(card, this.state.tasks)) return false
    if (isActiveTask(task?.status)) return true
    if (this.lacksBranch(card)) {
      void this.startFound(id)
      return false
    }
    const failures = this.recentBadRuns(id)
    if (failures > MAX_BAD_RUNS) {
      const last = task?.result ? ` Last error: ${shortError(task.result)}` : ''
      this.blockCard(
        card,
        `Its run failed ${failures} times in a row, so it stopped starting again.${last} Fix the cause, then clear Blocked (or move it to Doing) to run it again.`,
      )
      return false
    }
    if (card.overlapWait) this.saveCard({ id, overlapWait: undefined })
    const start = { force: force || now, reason }

    if (task && isDraft(task.status)) return this.startDraft(card, task, start)
    if (task?.status === 'input' || task?.status === 'failed') {
      this.supersede(card, task, STARTED_AGAIN)
      if (assignee) this.delegateCard(id, assignee, start)
    } else if (reason === 'send-back') {
      const agentId = this.isAgentCard(card) ? assignee : task?.agentId
      if (!agentId || !this.agents.has(agentId)) return false
      this.delegateCard(id, agentId, start)
    } else if (task?.status === 'waiting') {
      if (now || !this.unfinished(card.waiting?.on).length) this.resumeCard(card, task)
    } else if (assignee) this.delegateCard(id, assignee, start)
    return true
  },

  /** Starts a card's draft with what the card says by now: it may have been edited, assigned or made to wait since. */
  startDraft(this: Office, card: BoardCard, task: Task, { force, reason }: Omit<Start, 'now'>): boolean {
    const { column, title } = card
    const agentId = (this.isAgentCard(card) && card.assignee) || task.agentId
    const isOver = isFinishedColumn(column) && reason !== 'send-back'
    if (isOver || !this.agents.has(agentId)) {
      const text = isOver ? finishedNote(title) : AGENT_GONE
      this.addMessage(this.leadId, { kind: 'note', tone: 'info', text })
      return false
    }
    const own: Partial<Task> = task.status === 'proposed' ? task : {}
    const text = own.problem && isThin(card) ? '' : card.description.trim()
    const after = [...new Set([...(task.after ?? []), ...(card.blockedBy ?? [])])]
    this.updateTask(task, {
      status: 'proposed',
      agentId,
      brief: text || task.brief,
      problem: card.problem ?? own.problem,
      solution: card.solution ?? own.solution,
      doneWhen: card.doneWhen ?? own.doneWhen,
      files: card.files ?? own.files,
      scope: card.scope ?? own.scope,
      after: after.length ? after : undefined,
    })
    this.settleDraft(task)
    this.runDraft(task.id, { now: force })
    return true
  },

  /** The person picks an agent to start a card with. */
  startWith(this: Office, cardId: string, agentId: string): void {
    const card = this.board.get(cardId)
    if (!card || !this.isWorkElsewhere(card)) return this.delegateCard(cardId, agentId)
    this.saveCard({ id: cardId, assignee: agentId })
    void this.startFound(cardId)
  },

  /** Hands a card to an agent, who starts at once or when the cards are done that it comes after. */
  delegateCard(
    this: Office,
    cardId: string,
    agentId: string,
    { force = false, reason }: Omit<Start, 'now'> = {},
  ): void {
    const found = this.board.get(cardId)
    const earlier = this.taskById(found?.taskId)
    if (!found || !this.agents.has(agentId) || (earlier && isActiveTask(earlier.status))) return
    if (reason !== 'send-back' && isFinished(found, this.state.tasks)) {
      const text = finishedNote(found.title)
      return void this.addMessage(this.leadId, { kind: 'note', tone: 'info', text })
    }
    if (earlier && STALE.has(earlier.status)) this.supersede(found, earlier, STARTED_AGAIN)
    const card = this.widenTouches(this.board.get(cardId) ?? found)
    const riders = this.ridersOf(card)
    const after = force ? [] : this.unfinished(card.blockedBy)
    // What the person said while the card ran before still holds, whoever does it now.
    const before = earlier ?? this.state.tasks.list.findLast(({ runOf }) => runOf === cardId)
    const isAgain = earlier ? earlier.status === 'done' : Boolean(found.taskId ?? found.stoppedRun)
    const now = Date.now()
    const task: Task = {
      id: newId(),
      agentId,
      fromId: this.leadId,
      title: card.title,
      ...this.briefFor(card, riders, before?.turnsUsed !== undefined),
      status: 'proposed',
      createdAt: now,
      updatedAt: now,
      ...(isAgain && { isAgain }),
      ...(after.length && { after }),
      ...(before?.added && { added: before.added }),
      ...(before?.managerTried && { managerTried: before.managerTried }),
      // While it runs, the standing job's next date starts no second one.
      ...(before?.routineId && { startedBy: before.startedBy, routineId: before.routineId }),
    }
    // The window hears of it once it runs or waits: a draft would ask the person for their Go meanwhile.
    this.state.tasks.put(task)
    this.saveCard({
      id: cardId,
      assignee: agentId,
      taskId: task.id,
      earlierRun: undefined,
      runsWith: undefined,
      claimWait: undefined,
    })
    // A draft that the card had can't run beside this.
    if (earlier && isDraft(earlier.status)) {
      this.settleDraft(earlier)
      this.updateTask(earlier, { status: 'superseded', result: 'Its card was started.', runOf: cardId })
    }
    for (const { id } of riders) {
      this.moveCard(id, 'doing')
      this.saveCard({ id, bundledWith: cardId, assignee: agentId })
    }
    this.runDraft(task.id)
  },

  /** Has a card name the files, too, that its last run changed beyond those it named. */
  widenTouches(this: Office, card: BoardCard): BoardCard {
    const { id, files = [], touchMisses } = card
    if (!touchMisses) return card
    return this.saveCard({ id, files: [...new Set([...files, ...touchMisses])], touchMisses: undefined })
  },

  /** The cards that run in a card's task: those bundled with it that nobody has started, and nothing holds back. */
  ridersOf(this: Office, { id }: BoardCard): readonly BoardCard[] {
    const [head, ...others] = this.bundleOf(id)?.cardIds ?? []
    if (head !== id) return []
    return this.board.withIds(others).filter(card => {
      const { excluded, skipped, heldBy } = this.autopilotEntry(card.id) ?? {}
      return card.column === 'todo' && !card.taskId && !(card.blocked || excluded || skipped || heldBy)
    })
  },

  /**
   * All that an agent has to know of a card, apart from what the person has answered on it. After its first run the notes
   * are only named: most are the work itself by then, which grows with each round, and would be paid for each time.
   */
  briefFor(
    this: Office,
    card: BoardCard,
    riders: readonly BoardCard[],
    hasRun = false,
  ): Pick<Task, 'brief' | 'forAgent'> {
    const { noteIds, earlierRun, files = [] } = card
    const bundle = [card, ...riders].map(each => ({ id: each.id, title: each.title, brief: cardText(each) }))
    const notes = this.teamNotes.filter(({ id }) => noteIds.includes(id))
    const whole = hasRun ? [] : notes.map(({ title, body }) => `## Note: ${title}\n\n${body}`)
    const forAgent = paragraphs(
      hasRun && notes.length > 0 && namedNotes(notes),
      riders.length > 0 && bundleRules(bundle),
      earlierRun,
      files.length > 0 &&
        `Other cards may run beside this one. What each is editing is in ${this.claimsFileFor(card)}. Stay within this card's Touches where you can.`,
      this.stashAdvice(card),
      this.isInRun(card.id) &&
        'This card runs on Autopilot, so nobody approves each step. If you take a different approach than the brief, start a line of your report with "Approach changed:" and say how.',
    )
    return {
      brief: paragraphs(riders.length ? bundleBrief(bundle) : cardText(card), ...whole),
      ...(forAgent && { forAgent }),
    }
  },

  /** Whether an agent of the team works on a card, and not a person or nobody. */
  isAgentCard(this: Office, { assignee }: BoardCard): boolean {
    return assignee !== undefined && this.agents.has(assignee)
  },
}

const namedNotes = (notes: readonly Note[]): string =>
  [
    'The documents of this card, as earlier runs left them. Read those that you need with `doc_read`, and go on in them:',
    ...notes.map(({ id, title }) => `- “${title}” (id ${id})`),
  ].join('\n')
