/**
 * An agent has several conversations: its chat with the person, one for each task, and one for each piece of news. Here
 * is what each hears of the others.
 */
import { cutText, shorten } from '../../../shared/basics/cutText'
import type { Timestamp } from '../../../shared/basics/timestamp'
import { paragraphs } from '../../../shared/basics/words'
import { type ChatMessage, isOwn, type UserMessage } from '../../../shared/chat/chat'
import { RESUME_PROMPT } from '../../../shared/chat/turnNotes'
import type { Task, TaskStatus } from '../../../shared/tasks/tasks'
import { isAnotherRun } from '../../../shared/tasks/taskStates'
import type { LiveAgent, QueueItem } from '../agents/liveAgent'
import type { Office } from '../office'
import { wordsOf } from '../turns/briefing'

/** How much a session hears of a conversation in which it took no part. */
const MOST_SAID = 12
const LONGEST_MESSAGE = 8000
const LONGEST_REPLY = 2000

/** How much a chat hears of its agent's tasks. */
const MOST_JOBS = 10
const LONGEST_REPORT = 200

/** How much news it hears that was read outside it. */
const MOST_NEWS = 10
const LONGEST_NEWS = 2000

export const elsewhereMethods = {
  /** Whether a session knows what was said last in its agent's chat. It may be new, or of a plan that is back. */
  tookPart(this: Office, { info }: LiveAgent, session: string | undefined): boolean {
    const { talkedIn = session } = this.state.agents.get(info.id) ?? {}
    return session !== undefined && talkedIn === session
  },

  /**
   * What was said last in an agent's chat, up to its last reply. What came after that was stopped, or couldn't be
   * answered, unless the turn is to go on with it. The end of the talk with the person is always part of it: each day brings
   * more that the agent said unasked, and soon nothing would be left of what they want. Where only news is read, that is all.
   */
  lastTalk(this: Office, { info }: LiveAgent, { prompt, keepSession }: QueueItem): string {
    const chat = this.chatOf(info.id).list
    let start =
      prompt === RESUME_PROMPT ? chat.length : chat.findLastIndex(({ kind }) => kind === 'assistant') + 1
    const most = keepSession ? 0 : MOST_SAID
    const latest: string[] = []
    // From the end: a chat can be long.
    while (start > 0 && latest.length < most) latest.unshift(...asTold(chat[--start]))
    const talk = answeredTalk(sinceAsked(chat, MOST_SAID)).slice(-MOST_SAID)
    const said = [...talk.filter(message => !chat.includes(message, start)).flatMap(asTold), ...latest]
    return said.length ? ['[Earlier in this chat, in another session]', ...said].join('\n\n') : ''
  },

  /**
   * What the person and the agent have said to each other that a task's new conversation should know. One that comes back
   * by itself has heard the rest with its last run, and would do again what was asked then.
   */
  talkForTask(this: Office, { info }: LiveAgent, { taskId, driver }: QueueItem): string {
    const task = this.taskById(taskId)
    // A card with a checkout of its own has all in its brief.
    if (!task || driver || this.worktreeCardFor(task.id)) return ''
    const { id, routineId } = task
    const isEarlier = (other: typeof task): boolean =>
      other.routineId === routineId && other.id !== id && other.turnsUsed !== undefined
    const since = routineId ? (this.state.tasks.list.findLast(isEarlier)?.createdAt ?? 0) : 0
    const talk = answeredTalk(this.chatOf(info.id).list.filter(({ at }) => at >= since))
    const said = talk.slice(-MOST_SAID).flatMap(asTold)
    const heading = '[Earlier in your chat with the user, for your information: it is dealt with there]'
    return said.length ? [heading, ...said].join('\n\n') : ''
  },

  /** Keeps news that an agent reads outside its chat, for its next turn there. */
  keepNewsApart(this: Office, { info }: LiveAgent, news: string): void {
    const { newsApart = [] } = this.state.agents.get(info.id) ?? {}
    const { runStart = Date.now() } = info
    const latest = { text: cutText(news, LONGEST_NEWS), runStart }
    this.saveAgent(info.id, { newsApart: [...newsApart, latest].slice(-MOST_NEWS) })
  },

  /** The news that an agent has read outside its chat since it last talked there, and what was said about it. */
  newsSince(this: Office, { info }: LiveAgent): string {
    const { newsApart = [], clearedAt = 0 } = this.state.agents.get(info.id) ?? {}
    const news = newsApart.filter(({ runStart }) => runStart > clearedAt)
    if (!news.length) return ''
    const { list } = this.chatOf(info.id)
    const told = news.flatMap(({ text, runStart }) => [text, ...saidInRun(list, runStart).flatMap(asTold)])
    return ['[Your news since then, read in another session]', ...told].join('\n\n')
  },

  /**
   * What has become of the tasks that an agent's chat hasn't heard of since it last talked there, a line for each: its own in
   * other sessions, and the runs of standing jobs that it leads. Of its latest it hears the whole report: the person may ask
   * about that.
   */
  jobsSince(this: Office, { info }: LiveAgent): string {
    const { jobsHeardAt = 0 } = this.state.agents.get(info.id) ?? {}
    const endOf = ({ updatedAt, finishedAt = updatedAt }: Task): Timestamp => finishedAt
    const jobs = this.state.tasks.list
      .filter(job => endOf(job) > jobsHeardAt && STANDS_STILL.has(job.status))
      .toSorted((a, b) => endOf(a) - endOf(b))
    return paragraphs(
      this.jobLines(
        '[Your tasks since then, each in a session of its own]',
        jobs.filter(({ agentId, session }) => agentId === info.id && session),
        LONGEST_MESSAGE,
      ),
      this.jobLines(
        '[Standing jobs that your team did since then]',
        jobs.filter(
          job =>
            job.fromId === info.id && job.agentId !== info.id && job.status === 'done' && isAnotherRun(job),
        ),
      ),
    )
  },

  jobLines(this: Office, heading: string, jobs: readonly Task[], longestOfLatest?: number): string {
    if (!jobs.length) return ''
    const lines = jobs.slice(-MOST_JOBS).map(job => {
      const { id, title, status, result = '' } = job
      const question = this.cardForTask(id)?.needsInput?.question
      const whole = (question ?? result).trim()
      const report =
        longestOfLatest && job === jobs.at(-1)
          ? cutText(paragraphs(whole, status === 'failed' && howFar(job)), longestOfLatest)
          : shorten(whole.split('\n')[0] ?? '', LONGEST_REPORT)
      return `- “${title}” (${question ? 'waits for the user' : status}): ${report}`
    })
    const more = jobs.length - lines.length
    return [heading, ...(more ? [`(${more} earlier ones are left out.)`] : []), ...lines].join('\n')
  },
}

/** What the person says next may be how a task is to go on that was cut off. */
const howFar = ({ brief, changedFiles = [] }: Task): string =>
  `It was to do this:\n${brief}\n\nIt had changed ${changedFiles.join(', ') || 'no files'}.`

/** The statuses of a task that has ended, or that waits for the person. */
const STANDS_STILL: ReadonlySet<TaskStatus> = new Set(['done', 'failed', 'input'])

/** A message as another session hears of it; nothing for what is no part of the talk, or is yet to be answered. */
const asTold = (message: ChatMessage | undefined): readonly string[] => {
  if (message?.kind === 'assistant') return [`You: ${cutText(message.text, LONGEST_REPLY)}`]
  if (message?.kind !== 'user' || message.whileWorking === 'waiting') return []
  return [`User: ${wordsOf({ ...message, prompt: cutText(message.text, LONGEST_MESSAGE) })}`]
}

/** What an agent said in a run, and what the person added to that. */
const saidInRun = (list: readonly ChatMessage[], runStart: Timestamp): readonly ChatMessage[] => {
  const end = list.findLastIndex(message => isOwn(message) && message.runStart === runStart) + 1
  const start = list.findLastIndex(({ at }, index) => index < end && at < runStart) + 1
  return list
    .slice(start, end)
    .filter(message => message.kind !== 'user' || message.whileWorking === 'steered')
}

/** The end of a chat, from where the person wrote so many messages ago. */
const sinceAsked = (list: readonly ChatMessage[], count: number): readonly ChatMessage[] => {
  let start = list.length
  for (let asked = 0; start > 0 && asked < count;) if (list[--start]?.kind === 'user') asked += 1
  return list.slice(start)
}

/** What the person wrote and was answered, without what the agent said while it worked on a task. */
const answeredTalk = (list: readonly ChatMessage[]): readonly ChatMessage[] => {
  const talk: ChatMessage[] = []
  let asked: UserMessage | undefined
  let answeringRun: Timestamp | undefined
  for (const message of list) {
    if (message.kind === 'user' && message.whileWorking !== 'waiting') {
      asked = message
      talk.push(message)
    } else if (message.kind === 'assistant') {
      const { runStart = message.at } = message
      const isReply = asked && (asked.whileWorking === 'steered' || runStart >= asked.at)
      if (isReply) {
        answeringRun = runStart
        asked = undefined
      }
      if (runStart === answeringRun) talk.push(message)
    }
  }
  return talk.slice(0, talk.findLastIndex(({ kind }) => kind === 'assistant') + 1)
}
