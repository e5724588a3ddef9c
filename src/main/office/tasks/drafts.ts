/** Drafts: work that was proposed, and what the person makes of it. None is on the board before they chose. */
import { type BoardCard, type BoardColumn, isFinishedColumn } from '../../../shared/board/board'
import { hasOwnSections, revisedBrief, sectionsFollowDescription } from '../../../shared/board/briefs'
import { isThin } from '../../../shared/board/fleshOut'
import type { BriefSections } from '../../../shared/board/jobs'
import type { FieldsOf } from '../../../shared/channels/actions'
import type { Task } from '../../../shared/tasks/tasks'
import { appView } from '../../basics/appView'
import type { Office } from '../office'
import { cardText } from './cardBriefs'

type Decision = FieldsOf<'task_decision'> & {
  /** Starts it even if it was to come after others. */
  readonly now?: boolean
  /** Only so does finished work run again. */
  readonly reason?: 'send-back' | undefined
}

export const draftsMethods = {
  /** The person runs a draft or dismisses it. */
  decideTask(this: Office, { taskId, approve, brief, now, joinSprint, reason }: Decision): void {
    const draft = this.draftById(taskId)
    if (!draft) return
    const from = draft.fromId ?? this.leadId
    const card = this.adoptedCard(draft) ?? this.cardForTask(taskId)
    const isOver = card !== undefined && isFinishedColumn(card.column)
    const refuse = (text: string): void => void this.addMessage(from, { kind: 'note', tone: 'info', text })
    if (approve && isOver && reason !== 'send-back') return refuse(finishedNote(card.title))
    if (approve && card && reason !== 'send-back' && this.isWorkElsewhere(card))
      return void this.startFound(card.id)
    if (approve && !this.agents.has(draft.agentId)) {
      // The Focused view has no way to pick somebody else.
      const other = this.drives() ? this.doerOf(draft.agentId, undefined)?.info.id : undefined
      if (other === undefined) return refuse(AGENT_GONE)
      this.updateTask(draft, { agentId: other })
      if (card) this.saveCard({ id: card.id, assignee: other })
    }

    this.settleDraft(draft, brief)
    if (approve) return this.runDraft(taskId, { now, joinSprint })
    const adopted = this.adoptedCard(draft)
    if (adopted) this.linkDraft(adopted, undefined)
    this.updateTask(draft, { status: 'declined' })
    this.note(from, `The user declined the task "${draft.title}".`)
  },

  /** Starts an approved draft, or has its card wait for those that it comes after. */
  runDraft(
    this: Office,
    taskId: string,
    { now = false, joinSprint = false }: Pick<Decision, 'now' | 'joinSprint'> = {},
  ): void {
    const draft = this.draftById(taskId)
    if (!draft) return
    const blockers = now ? [] : this.unfinished(draft.after)
    const card = this.cardForDraft(draft, blockers.length ? 'todo' : 'doing')
    if (joinSprint) this.joinSprint(card)
    // The task may be saved at any moment from here. After a kill, a card that doesn't know of it would get another.
    this.flushBoard()
    if (!blockers.length) return this.startTask(draft)
    this.park(card, draft, blockers, { reason: `Starts after ${this.titles(blockers)}`, kind: 'after' })
  },

  /** Puts a draft on the board without running it, for the person or for the agent that does it for them. */
  cardTask(
    this: Office,
    taskId: string,
    column: Extract<BoardColumn, 'todo' | 'backlog'>,
    { brief, joinSprint = false, by }: Pick<Decision, 'brief' | 'joinSprint'> & { readonly by?: string } = {},
  ): void {
    const found = this.draftById(taskId)
    if (!found) return
    const draft = this.settleDraft(found, brief)
    const before = this.adoptedCard(draft) ? undefined : this.cardForTask(taskId)
    const card = this.cardForDraft(draft, column)
    if (before && brief?.trim() && !card.problem) this.saveCard({ id: card.id, description: brief.trim() })
    if (card.column !== column) this.moveCard(card.id, column)
    if (joinSprint) this.joinSprint({ ...card, column })
    const place = column === 'todo' ? 'To do' : 'Backlog'
    this.updateTask(draft, { status: 'carded', result: `Added to ${place}.` })
    const who = this.agents.get(by ?? '')?.info.name ?? 'The user'
    this.note(
      draft.fromId ?? this.leadId,
      `${who} added "${draft.title}" to ${place} (card ${card.id}) instead of running it now. It hasn't started; don't start it unless they ask.`,
    )
    if (joinSprint) this.pumpSprints()
  },

  /**
   * Puts a card in the sprint that runs, unless it has one or is put off. An owner knows it as a goal: its budget is for the
   * jobs that were planned for it, and it stays open when they are done.
   */
  joinSprint(this: Office, { id, sprintId, column }: BoardCard): void {
    if (appView() === 'simple') return
    const sprint = this.sprints.find(({ status }) => status === 'active')
    if (sprint && !sprintId && column !== 'backlog') this.saveCard({ id, sprintId: sprint.id })
  },

  /** Gives a draft a new brief. Its sections follow, or its card would be written from the old ones. */
  rebriefDraft(this: Office, taskId: string, text: string): void {
    const draft = this.draftById(taskId)
    const brief = text.trim()
    if (!draft || !brief) return
    const { problem, solution, doneWhen, files, scope } = sectionsFollowDescription({
      ...draft,
      description: brief,
    })
    this.changeDraft(draft, { problem, solution, doneWhen, files, scope }, brief)
  },

  /** Changes the sections of a draft, on its card if it has one of its own. */
  reviseDraft(this: Office, taskId: string, sections: BriefSections): void {
    const draft = this.draftById(taskId)
    if (!draft) return
    const card = this.adoptedCard(draft) ? undefined : this.cardForTask(taskId)
    if (card) return void this.saveCard({ id: card.id, ...sections })
    const { problem, solution, doneWhen, files, scope } = { ...draft, ...sections }
    const changed = { problem, solution, doneWhen, files, scope }
    const isWritten = (problem?.trim() && solution?.trim()) || hasOwnSections(draft.brief)
    const brief = isWritten ? revisedBrief(draft.brief, changed) : draft.brief
    this.changeDraft(draft, changed, brief)
  },

  /** An Autopilot plan may have noted the draft's brief on the card that it is for, and would start that. */
  changeDraft(this: Office, draft: Task, sections: BriefSections, brief: string): void {
    this.updateTask(draft, { ...sections, brief })
    const adopted = this.adoptedCard(draft)
    if (!adopted?.draftBrief) return
    this.saveCard({ id: adopted.id, draftBrief: isThin(sections) ? undefined : sections })
  },

  /** Adds work to an open card, in the place of the draft that it comes from. */
  mergeIntoCard(this: Office, { targetId, title, description, taskId }: FieldsOf<'card_merge'>): void {
    const target = this.board.get(targetId)
    if (!target) return
    this.addToCard(target, `Added from “${title.trim()}”`, description)
    const draft = this.draftById(taskId)
    if (!draft) return
    this.settleDraft(draft)
    const own = this.cardForTask(draft.id)
    if (own?.id === targetId) this.linkDraft(own, undefined)
    else if (own) this.deleteCard(own.id)
    this.updateTask(draft, { status: 'declined', result: `Added to card “${target.title}” instead.` })
    this.note(
      draft.fromId ?? this.leadId,
      `The user added draft "${draft.title}" to the open card "${target.title}" (card ${targetId}) instead of making a second card. Don't propose it again.`,
    )
  },

  /** The task that an agent means which puts a draft on the board: by its id or its card's, or by its title. */
  draftFor(
    this: Office,
    { fromTaskId, agentId, title }: Partial<Record<'fromTaskId' | 'agentId', string>> & { title: string },
  ): Task | undefined {
    if (fromTaskId) return this.taskById(fromTaskId) ?? this.taskById(this.board.get(fromTaskId)?.taskId)
    const name = title.trim().toLowerCase()
    return this.state.tasks.list.find(
      task =>
        task.status === 'proposed' &&
        task.title.trim().toLowerCase() === name &&
        (!agentId || task.agentId === agentId),
    )
  },

  /** A task that still waits for the person's choice. */
  draftById(this: Office, taskId: string | undefined): Task | undefined {
    const task = this.taskById(taskId)
    return task?.status === 'proposed' ? task : undefined
  },

  /** The person chose: nothing asks them any more, and their brief counts. */
  settleDraft(this: Office, draft: Task, brief?: string): Task {
    this.emit({ type: 'attention_resolved', key: `task:${draft.id}` })
    if (brief) this.rebriefDraft(draft.id, brief)
    const { title, brief: description, doneWhen } = this.taskById(draft.id) ?? draft
    // Its agent reads only the brief, and a plain one doesn't hold a Done when that was set beside it.
    if (doneWhen && !description.includes(doneWhen.trim())) {
      this.updateTask(draft, { brief: cardText({ title, description, doneWhen }) })
    }
    return this.taskById(draft.id) ?? draft
  },

  /** The card that was there before the draft, which takes it over; nothing when another task has it by now. */
  adoptedCard(this: Office, { id, cardId }: Task): BoardCard | undefined {
    const card = this.board.get(cardId)
    return card && (card.taskId === undefined || card.taskId === id) ? card : undefined
  },

  /** The card that a draft runs on. Without one, it is made in the given column. */
  cardForDraft(this: Office, draft: Task, column: BoardColumn): BoardCard {
    const own = draft.cardId ? undefined : this.cardForTask(draft.id)
    return own ?? this.draftCard(draft, column)
  },

  /** Gives a draft's brief to the card that it takes over, or to a new one. */
  draftCard(this: Office, draft: Task, column: BoardColumn): BoardCard {
    const { id, agentId, title, after = [], fromId = this.leadId } = draft
    const { problem, solution, doneWhen, files, scope } = draft
    const { difficulty, size, kind, sensitive, stakes } = draft
    const brief = {
      description: draft.brief,
      problem,
      solution,
      doneWhen,
      files,
      scope,
      ...(difficulty && { difficulty }),
      ...(size && { size }),
      ...(kind && { kind }),
      ...(sensitive && { sensitive }),
      ...(stakes && { stakes }),
      assignee: agentId,
      taskId: id,
    }
    const adopted = this.adoptedCard(draft)
    const blockedBy = [...new Set([...(adopted?.blockedBy ?? []), ...after])]
    const where = adopted ? { id: adopted.id } : { title, column }
    const card = this.saveCard({ ...brief, ...where, ...(after.length && { blockedBy }) }, fromId)
    if (!adopted) this.relinkDep(id, card.id)
    return card
  },
}

/** What the person reads who starts finished work. */
export const finishedNote = (title: string): string =>
  `“${title}” is finished. To run it again, send it back with a note.`

export const AGENT_GONE = "The agent this draft was for isn't on the team any more. Pick one on the card."
