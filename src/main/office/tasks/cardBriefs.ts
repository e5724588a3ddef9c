/** A card's text in the brief of its task, which follows it until the work is done. */
import { isDeepStrictEqual } from 'node:util'
import type { BoardCard } from '../../../shared/board/board'
import { appendSection, briefFrom, contextOf, quotedCard } from '../../../shared/board/briefs'
import { draftAfter, isThin } from '../../../shared/board/fleshOut'
import { BRIEF_SECTIONS, BRIEF_TEXTS, type BriefSections } from '../../../shared/board/jobs'
import type { Task } from '../../../shared/tasks/tasks'
import { isUnderWay } from '../../../shared/tasks/taskStates'
import type { Office } from '../office'

export const cardBriefsMethods = {
  /** Has a task that hasn't ended follow its card. What else stands in its brief stays. */
  reviseBrief(this: Office, before: BoardCard, card: BoardCard): void {
    const task = this.taskById(card.taskId)
    if (!task || (task.status !== 'proposed' && !isUnderWay(task))) return
    const [was, text] = [cardText(before), cardText(card)]
    if (was === text && BRIEF_SECTIONS.every(field => isDeepStrictEqual(before[field], card[field]))) return
    if (task.status === 'proposed' && isAheadOf(task, before)) {
      return this.updateTask(task, revisedDraft(task, before, card))
    }
    const { problem, solution, doneWhen, files, scope } = card
    const brief = withPart(task.brief, was, text) ?? (hasPart(task.brief, text) ? task.brief : text)
    this.updateTask(task, { brief, problem, solution, doneWhen, files, scope })
    const agent = this.agents.get(task.agentId)
    if (!agent || !task.brief || brief === task.brief) return
    for (const item of agent.queue) {
      if (item.taskId !== task.id || !item.prompt.includes(task.brief)) continue
      this.changeItem(agent, item, { prompt: item.prompt.replace(task.brief, () => brief) })
    }
    this.tellLater(task.id, text, BRIEF_CHANGED)
  },

  /** Adds a section to a card's brief, and to that of its task. With `heard`, its agent knows of it already. */
  addToCard(
    this: Office,
    { id, taskId, description }: BoardCard,
    heading: string,
    text: string,
    heard = false,
  ): void {
    const task = this.taskById(taskId)
    this.saveCard({ id, description: appendSection(description, heading, text) })
    if (!task) return
    // Only the section is news, and not the whole brief.
    this.updateTask(task, { unheard: task.unheard })
    this.addToTask(task.id, heading, text, heard)
  },

  /** Adds a section to a task's brief, unless that has followed its card. */
  addToTask(this: Office, taskId: string, heading: string, text: string, heard = false): void {
    const task = this.taskById(taskId)
    if (!task) return
    const section = appendSection('', heading, text)
    if (!task.brief.includes(section)) {
      this.updateTask(task, { brief: appendSection(task.brief, heading, text) })
    }
    if (!heard) this.tellLater(taskId, section)
  },

  /**
   * Keeps news of a task's brief for its next turn, when its agent has read the brief and wouldn't read it again. Only
   * the latest news counts that begins with the same `opening`.
   */
  tellLater(this: Office, taskId: string, news: string, opening?: string): void {
    const task = this.taskById(taskId)
    if (!task || task.turnsUsed === undefined || !isUnderWay(task)) return
    const queue = this.agents.get(task.agentId)?.queue ?? []
    const { unheard = [] } = task
    const waiting = [...queue.flatMap(item => (item.taskId === taskId ? item.prompt : [])), ...unheard]
    if (waiting.some(prompt => prompt.includes(news))) return
    const others = unheard.filter(prompt => !opening || !prompt.startsWith(opening))
    this.updateTask(task, { unheard: [...others, [opening, news].filter(Boolean).join('\n\n')] })
  },
}

/** What a card itself says of its work, as its agent reads it. */
export const cardText = ({
  title,
  description,
  doneWhen,
}: Pick<BoardCard, 'title' | 'description' | 'doneWhen'>): string => {
  const text = description || title
  const criteria = /^## Done when$/m.test(description) ? undefined : doneWhen?.trim()
  return criteria ? `${text}\n\n## Done when\n\n${criteria}` : text
}

/** What a card says beside its sections, as the context of a brief that is drafted for it. */
export const fromCard = ({
  description,
  problem,
}: Pick<BoardCard, 'description' | 'problem'>): string | undefined => {
  const own = contextOf(description)
  return own && !problem ? quotedCard(own) : own
}

/** Whether a draft has sections that its card has yet to take over. */
const isAheadOf = (task: Task, card: BoardCard): boolean =>
  Boolean(task.problem) && isThin(card) && BRIEF_TEXTS.some(key => (task[key] ?? '') !== (card[key] ?? ''))

/**
 * A draft after an edit of its card. Until it takes that over, it has sections that the card hasn't, and only quotes
 * what that says.
 */
const revisedDraft = (
  task: Task,
  before: BoardCard,
  card: BoardCard,
): BriefSections & Pick<Task, 'brief'> => {
  const draft = draftAfter(task, before, card)
  const { problem, solution, doneWhen, files, scope } = draft ?? card
  const sections = { problem, solution, doneWhen, files, scope }
  if (!draft) return { ...sections, brief: cardText(card) }
  const own = fromCard(card) ?? ''
  const others = (contextOf(task.brief) ?? '').replace(fromCard(before) ?? '', '').trim()
  const context = own.includes(others) ? own : `${others}\n\n${own}`
  return { ...sections, brief: briefFrom({ ...sections, context }) }
}

const BRIEF_CHANGED = 'The brief of this card has changed. It now says:'

// A part stands between blank lines, or at an end of the brief.
const framed = (text: string): string => `\n\n${text}\n\n`

const hasPart = (brief: string, part: string): boolean => framed(brief).includes(framed(part))

/** A brief with another text in the place of one of its parts; nothing when it hasn't got that part. */
const withPart = (brief: string, part: string, text: string): string | undefined =>
  hasPart(brief, part)
    ? framed(brief)
        .replace(framed(part), () => framed(text))
        .slice(2, -2)
    : undefined
