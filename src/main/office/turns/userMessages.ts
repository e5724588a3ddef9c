/** What the person writes to an agent, or a teammate who drives it, and the way it takes there. */
import { existsSync } from 'node:fs'
import { resolve } from 'node:path'
import { paragraphs, sameName } from '../../../shared/basics/words'
import { agentsQuestion } from '../../../shared/board/agentsQuestion'
import type { BoardCard, CardInput, ParkReason } from '../../../shared/board/board'
import { wasCancelled } from '../../../shared/board/doneNotes'
import { isLongRequest } from '../../../shared/chat/asks'
import type { Attachment, Upload } from '../../../shared/chat/chat'
import { clarifyPrompt } from '../../../shared/chat/clarify'
import { splitReply } from '../../../shared/chat/reply'
import { approvedNote, LONG_REQUEST_NOTE } from '../../../shared/chat/turnNotes'
import { namedNeed } from '../../../shared/focused/needs/items'
import { changesPlan } from '../../../shared/focused/weekPlan'
import { asksAboutWork } from '../../../shared/tasks/blockedCall'
import type { Task } from '../../../shared/tasks/tasks'
import { appView } from '../../basics/appView'
import { isWithin } from '../../files/isWithin'
import { errorCode } from '../../files/replaceFile'
import { saveUpload } from '../../files/uploads'
import type { LiveAgent, QueueItem, TurnRecord } from '../agents/liveAgent'
import type { Office } from '../office'
import type { Content } from './claude/turnInput'
import { userContent } from './claude/userContent'

type SentAlong = {
  readonly uploads?: readonly Upload[]
  /** The teammate who drives the agent. */
  readonly driver?: string
  /** The person asks what a reply means. */
  readonly clarify?: boolean
  /** It is about something else than what the agent's cards ask. */
  readonly newTopic?: boolean
  /** It says itself how all that it lists is to be done. */
  readonly noPlan?: boolean
}

/** What a message has besides its text. */
type Sent = Pick<QueueItem, 'attachments' | 'driver' | 'appNote' | 'clarify'>

const EXPLAIN_FIRST = 'and you wanted something explained first'

export const userMessagesMethods = {
  /**
   * Takes a message to its agent. It answers the card that waits for the person, goes into the turn under way when that
   * is the same person's, or waits for a turn of its own.
   */
  sendUserMessage(
    this: Office,
    agentId: string,
    text: string,
    { uploads = [], driver, clarify = false, newTopic = false, noPlan = false }: SentAlong = {},
  ): void {
    const agent = this.mustGet(agentId)
    if (!driver) this.seeWelcome()
    if (clarify) {
      this.queueMessage(agent, text, clarifyPrompt(text), { driver, clarify })
      return this.freeForExplaining(agent, driver)
    }

    // A teammate can't speak for the person, a file is more than an answer, and a command is none.
    const mayAnswer = !driver && !newTopic && !uploads.length && !text.startsWith('/')
    const { to, words } = splitReply(text)
    const quoted = this.chatOf(agentId).get(to?.messageId)
    const quotedTask = quoted?.kind === 'note' ? quoted.needs?.taskId : undefined
    const answer = quotedTask === undefined ? text : words
    const asking = mayAnswer ? this.cardAsking(agentId, answer, quotedTask) : undefined
    if (asking) {
      this.addMessage(agentId, { kind: 'user', text })
      return this.answerCard(asking.id, answer)
    }

    const { attachments, problems } = this.saveUploads(agent, uploads)
    if (text || attachments.length) {
      const approved = driver ? undefined : this.approvedSince(agent, text)
      const appNote = paragraphs(
        approved && approvedNote(approved.title, this.taskById(approved.taskId)?.id),
        !noPlan && this.isToBePlanned(agent, text) && LONG_REQUEST_NOTE,
      )
      const sent: Sent = { ...(attachments.length && { attachments }), ...(appNote && { appNote }), driver }
      const prompt = this.expandMentions(text)
      // Another topic answers no question, and the agent couldn't read of it before that has its answer.
      const comesNext = newTopic && this.openQuestions(agentId).length > 0
      if (comesNext || !this.steer(agent, text, prompt, sent)) this.queueMessage(agent, text, prompt, sent)
      if (!newTopic && agent.turn?.driver === driver) this.skipQuestions(agentId)
      if (approved)
        this.tell(
          `“${approved.title}” was approved meanwhile. ${agent.info.name} hears that you want it changed.`,
        )
    }
    for (const problem of problems) this.addMessage(agentId, { kind: 'note', tone: 'error', text: problem })
  },

  /** The job of which the owner asks the manager for a change, if a teammate has approved it before they sent that. */
  approvedSince(this: Office, { config }: LiveAgent, text: string): BoardCard | undefined {
    const title = config.orchestrator && this.isShared() ? namedNeed(text) : undefined
    const named = title === undefined ? [] : this.board.list.filter(card => card.title === title)
    const isOpen = named.some(({ column }) => column !== 'done')
    return isOpen ? undefined : named.findLast(card => card.taskId && !wasCancelled(card))
  },

  /**
   * Whether the lead should make a plan of a message that asks for several things. A manager without hires in the
   * Focused view does all the work itself, and the owner's first message is to be answered with a question.
   */
  isToBePlanned(this: Office, { config }: LiveAgent, text: string): boolean {
    const isAlone = appView() === 'simple' && !this.hiresNow().length
    // What they quote isn't asked for again.
    const isLong = !changesPlan(text) && isLongRequest(splitReply(text).words)
    return config.orchestrator && !isAlone && isLong
  },

  /**
   * Adds a message to the turn under way, when whoever wrote it had that turn started. One that has a conversation of its own
   * doesn't know what was said in the chat, so the message waits for its end.
   */
  steer(this: Office, { info, turn }: LiveAgent, text: string, prompt: string, sent: Sent): boolean {
    if (!turn?.input?.isOpen || turn.keepSession || turn.driver !== sent.driver) return false
    const { attachments } = sent
    const message = this.addMessage(info.id, { kind: 'user', text, attachments, whileWorking: 'steered' })
    const addedTo = turn.taskId
    const item: QueueItem = { prompt, ...sent, source: 'user', waitingMessageId: message.id, addedTo }
    this.addToTurn(turn, item, userContent(item, turn.runner !== undefined))
    turn.unanswered = undefined // They are back.
    // The chat is on disk already, and a kill would leave the message there with nobody to hear it.
    this.saveLive()
    return true
  },

  /** Adds something to a turn under way. On a card that its agent has called done, there is more to do then. */
  addToTurn(this: Office, { input, taskId }: TurnRecord, item: QueueItem, content: Content): void {
    input?.add(item, content)
    const task = this.taskById(taskId)
    if (task?.endedDone) this.updateTask(task, { endedDone: undefined })
  },

  /** Shows a message in the chat and queues a turn for it. */
  queueMessage(this: Office, agent: LiveAgent, text: string, prompt: string, sent: Sent): void {
    const whileWorking = agent.running ? 'waiting' : undefined
    const { attachments } = sent
    const { id } = this.addMessage(agent.info.id, { kind: 'user', text, attachments, whileWorking })
    this.enqueue(agent, { prompt, ...sent, source: 'user', waitingMessageId: whileWorking && id })
    this.saveLive()
  },

  /**
   * The person wants something explained before they answer, and the agent can't while it waits for them. A card keeps
   * its question meanwhile.
   */
  freeForExplaining(this: Office, agent: LiveAgent, driver: string | undefined): void {
    const { turn, info } = agent
    if (!turn || turn.driver !== driver) return
    const [question] = this.openQuestions(info.id)
    if (question && turn.taskId) this.parkPermission(agent, question, undefined, EXPLAIN_FIRST)
    else this.skipQuestions(info.id)
  },

  /**
   * Of the cards on which an agent waits for the person's words, the one that stopped last, or the one whose question they
   * quote. Once that is answered, what they add to it is no answer to another card.
   */
  cardAsking(
    this: Office,
    agentId: string,
    words: string,
    quotedTask: string | undefined,
  ): BoardCard | undefined {
    const since = ({ needsInput }: BoardCard): number => needsInput?.since ?? 0
    // In a chat that was cleared meanwhile, the person begins with something else.
    const { clearedAt = 0 } = this.state.agents.get(agentId) ?? {}
    const asking = this.board.list.filter(card => {
      const task = this.taskById(card.taskId)
      const waits = task?.agentId === agentId && task.status === 'input'
      return waits && isAnswer(card.needsInput, words, task) && since(card) > clearedAt
    })
    const latest = asking.toSorted((a, b) => since(b) - since(a))
    return quotedTask === undefined ? latest[0] : latest.find(({ taskId }) => taskId === quotedTask)
  },

  /** Keeps the files of a message. One that can't be kept doesn't hold up the rest. */
  saveUploads(
    this: Office,
    { info }: LiveAgent,
    uploads: readonly Upload[],
  ): { readonly attachments: readonly Attachment[]; readonly problems: readonly string[] } {
    const attachments: Attachment[] = []
    const problems: string[] = []
    for (const upload of uploads) {
      try {
        attachments.push(saveUpload(this.folder, upload))
      } catch (error) {
        console.error("Couldn't save an attached file", error)
        const reason = String(errorCode(error) ?? error)
        problems.push(`“${upload.name}” couldn't be saved (${reason}), so ${info.name} didn't get it.`)
      }
    }
    return { attachments, problems }
  },

  /** A message with the files and agents that it mentions written out below. Commands stay as they are. */
  expandMentions(this: Office, text: string): string {
    if (text.startsWith('/')) return text
    const files: string[] = []
    const agents: string[] = []
    for (const [, run = ''] of text.matchAll(/(?<!\S)@([^\s@]+)/g)) {
      const name = run.replace(/[.,;:!?)]+$/, '')
      const agent = this.agentCalled(name)
      const path = resolve(this.folder, name)
      if (agent) agents.push(`${agent.info.name} (id \`${agent.info.id}\`)`)
      else if (name && isWithin(this.folder, path) && existsSync(path)) files.push(`- ${path}`)
    }
    return [
      text,
      files.length && ['Files mentioned (read them as needed):', ...files].join('\n'),
      agents.length && `Agents mentioned: ${agents.join(', ')}`,
    ]
      .filter(Boolean)
      .join('\n\n')
  },

  /** The agent with this id, or with this name when its spaces are left out, in any letter case. */
  agentCalled(this: Office, name: string): LiveAgent | undefined {
    const called = name.toLowerCase()
    const hasName = ({ info }: LiveAgent): boolean => info.name.replaceAll(/\s/g, '').toLowerCase() === called
    return this.agents.get(called) ?? [...this.agents.values()].find(hasName)
  },

  /** The person has seen the manager's welcome, or has gone on without it. */
  seeWelcome(this: Office): void {
    const { welcome } = this.state
    if (!welcome || welcome.seen) return
    this.state.welcome = { ...welcome, seen: true }
    this.driveChanged()
  },
}

/**
 * Whether a chat message is what a parked card waits for: the answer to a question of its agent's, what is to become of its
 * finished work, or the words of one of the card's buttons. Anything else may be a question of the person's, and mustn't
 * start work that they pay for.
 */
const isAnswer = (input: CardInput | undefined, words: string, task: Task): boolean => {
  // The person can't see a question while the manager has it.
  if (!input || input.manager === 'asking') return false
  if (agentsQuestion(input) !== undefined || asksAboutWork(input, task)) return true
  const isChoice = input.options?.some(option => sameName(option, words)) ?? false
  return isChoice && !NOT_BY_WORDS.has(input.reason)
}

/** Plans and money don't come back by words, and branches are chosen on the card. */
const NOT_BY_WORDS: ReadonlySet<ParkReason> = new Set(['usage-limit', 'budget', 'branch'])
