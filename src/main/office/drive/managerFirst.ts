/** Hires' questions go to the manager first. The owner gets what it can't answer, and all that is theirs to decide. */
import type { StartItem } from '../../../shared/agents/agents'
import { isHire } from '../../../shared/agents/teamOrder'
import { plural } from '../../../shared/basics/words'
import type { BoardCard } from '../../../shared/board/board'
import type { AskedQuestion } from '../../../shared/chat/askUser'
import {
  type ManagerAnswer,
  optionNamed,
  parseManagerAnswers,
  recommendedOf,
  suggestFirst,
  unmarked,
} from '../../../shared/focused/managerReplies'
import { ownerOnly } from '../../../shared/focused/ownerOnly'
import { isWithManager } from '../../../shared/focused/startRows'
import type { PermissionAnswer, PermissionRequest } from '../../../shared/permissions/permissions'
import type { Task } from '../../../shared/tasks/tasks'
import type { LiveAgent, Park } from '../agents/liveAgent'
import type { Office } from '../office'
import { askPrompt, type Question } from '../prompts/drivePrompts'
import { startQuestionsPrompt } from '../prompts/startPrompts'
import type { Hear } from '../turns/appTurns'

/** The longest that the manager, or a team's lead, has before a question goes on. */
const MANAGER_TRY_MS = 90_000

export const managerFirstMethods = {
  // A new hire's list

  /** The manager answers the rows that it may, and the owner hears of the rest. */
  managerFirstStart(this: Office, hire: LiveAgent): void {
    const mayAnswer = ({ state, kind, text }: StartItem): boolean =>
      state === 'waiting' && kind !== 'tool' && !ownerOnly(text)
    const rows = hire.info.start?.items.filter(mayAnswer) ?? []
    if (!rows.length || !this.drives() || this.autoTurnsBlocked()) return this.leaveStartToOwner(hire)
    this.changeStartRows(hire, row => rows.includes(row) && { state: 'manager' })
    const hear = (reply: string | undefined): void => {
      if (!this.onTeam(hire.info.id)) return
      for (const [at, { answer }] of parseManagerAnswers(reply, rows.length).entries()) {
        const row = this.startRow(hire.info.id, rows[at]?.id ?? '')?.row
        if (!answer || row?.state !== 'manager') continue
        const told = `${this.managerName()} answered: ${answer}`
        this.settleStartRow(hire, row, { state: 'done', answer, byManager: true }, told)
      }
      this.changeStartRows(hire, ({ state }) => state === 'manager' && { state: 'waiting' })
      this.leaveStartToOwner(hire)
    }
    this.managerTurn(startQuestionsPrompt(this.whoLine(hire), rows), hear, { timeoutMs: MANAGER_TRY_MS })
  },

  leaveStartToOwner(this: Office, hire: LiveAgent): void {
    const { id: agentId, name } = hire.info
    const waiting = this.startWaiting(agentId)
    if (waiting) {
      const text = `${name} needs ${plural(waiting, 'thing')} to get started.`
      this.emit({ type: 'attention', agentId, reason: 'needs_you', text, key: `start:${agentId}` })
    }
    this.foldStartIfDone(hire)
    this.planSetupSoon()
  },

  // A question during a job

  /** Whether the manager may try a question. A price can stand in its options as well as in its words. */
  managerTries(this: Office, { config }: LiveAgent, { question, options }: Question): boolean {
    return (
      this.drives() && isHire(config) && ![question, ...options].some(ownerOnly) && !this.autoTurnsBlocked()
    )
  },

  /** The same, once for each question of a job. */
  askGoesToManager(this: Office, hire: LiveAgent, job: Task, asked: Question): boolean {
    return !this.hasTried(job, [asked]) && this.managerTries(hire, asked)
  },

  hasTried(this: Office, { id }: Task, asked: readonly Question[]): boolean {
    return this.taskById(id)?.managerTried?.includes(wordsOf(asked)) === true
  },

  /** The job keeps it, also over a restart. */
  noteTried(this: Office, { id }: Task, asked: readonly Question[]): void {
    const { managerTried = [] } = this.taskById(id) ?? {}
    this.updateTask({ id }, { managerTried: [...managerTried, wordsOf(asked)] })
  },

  /** Has a card wait, unseen by the owner, while the hire's team lead and then the manager try its question. */
  managerFirstAsk(this: Office, hire: LiveAgent, job: Task, card: BoardCard, asked: Question): void {
    this.noteTried(job, [asked])
    this.parkInput(job.id, { ...parkOf(asked), manager: 'asking' }, { quiet: true })
    const leaveToOwner = (suggest?: string): void => this.parkInput(job.id, passedOn(asked, suggest))
    const tryWith = (lead: LiveAgent | undefined, otherwise: (suggest?: string) => void): void => {
      const prompt = askPrompt(this.whoLine(hire), job, [asked], lead && hire.info.name)
      const hear: Hear = (reply, isStopped) => {
        const { taskId, needsInput } = this.board.get(card.id) ?? {}
        const isOpen =
          taskId === job.id && needsInput?.manager === 'asking' && needsInput.question === asked.question
        if (!isOpen || this.taskById(job.id)?.status !== 'input') return
        const [{ answer, suggest } = {}] = parseManagerAnswers(reply, 1)
        if (answer) this.answerCard(card.id, answer, { manager: lead?.info.name ?? this.managerName() })
        else if (isStopped) leaveToOwner()
        else otherwise(suggest)
      }
      this.managerTurn(prompt, hear, { timeoutMs: MANAGER_TRY_MS, agentId: lead?.info.id })
    }
    const managerAsk = (): void => tryWith(undefined, leaveToOwner)
    const lead = this.leadOfArea(hire.config.area)
    if (lead && lead !== hire) tryWith(lead, managerAsk)
    else managerAsk()
  },

  /** Has the manager answer questions that hold up a hire's turn. Those it leaves to the owner may get its picks. */
  async managerFirstChoices(
    this: Office,
    hire: LiveAgent,
    asked: readonly AskedQuestion[],
  ): Promise<Pick<PermissionAnswer, 'answers'> & Pick<PermissionRequest, 'suggest'>> {
    const { turn, abort } = hire
    const job = this.taskById(turn?.taskId)
    const questions = asked.map(({ question, options }) => ({
      question,
      options: options.map(({ label }) => label),
    }))
    const mayTry = ({ question, options, multiSelect }: AskedQuestion): boolean =>
      !multiSelect &&
      this.managerTries(hire, {
        question,
        options: options.flatMap(({ label, description = '' }) => [label, description]),
      })
    if (!job || this.hasTried(job, questions) || !asked.every(mayTry)) return {}
    this.noteTried(job, questions)
    const reply = await new Promise<string | undefined>(hear =>
      this.managerTurn(askPrompt(this.whoLine(hire), job, questions), hear, { timeoutMs: MANAGER_TRY_MS }),
    )
    if (abort?.signal.aborted || hire.turn !== turn) return {}

    const replies = parseManagerAnswers(reply, questions.length)
    const picks = questions.flatMap((each, at) => {
      const pick = labelFor(each, replies[at] ?? {})
      return pick ? [[each.question, pick] as const] : []
    })
    if (!replies.every(({ answer }) => answer))
      return picks.length ? { suggest: Object.fromEntries(picks) } : {}
    const text = `${this.managerName()} answered: ${picks.map(([, pick]) => pick).join('; ')}`
    this.addMessage(hire.info.id, { kind: 'note', tone: 'info', text, keep: true })
    return { answers: Object.fromEntries(picks) }
  },

  /** At opening: no turn of the manager's goes on, so what it was answering is the owner's again. */
  handBackQuestions(this: Office): void {
    for (const agent of this.agents.values()) {
      this.changeStartRows(agent, row => isWithManager(row) && { state: 'waiting' })
    }
    for (const { id, needsInput } of this.board.list) {
      if (needsInput?.manager === 'asking')
        this.saveCard({ id, needsInput: { ...needsInput, manager: 'passed' } })
    }
  },
}

const wordsOf = (questions: readonly Question[]): string =>
  questions.map(({ question }) => question).join('\n')

const parkOf = ({ question, options }: Question): Park => ({
  reason: 'asked',
  question,
  ...(options.length && { options }),
})

/**
 * The question as the owner gets it, with the manager's pick in front, or else the hire's own. That keeps its mark, so that
 * nobody takes it for the manager's.
 */
const passedOn = ({ question, options }: Question, suggested: string | undefined): Park => {
  const suggest = suggested && unmarked(optionNamed(options, suggested) ?? suggested)
  const offered = suggest
    ? suggestFirst(options, suggest).map(unmarked)
    : suggestFirst(options, recommendedOf(options))
  return { ...parkOf({ question, options: offered }), manager: 'passed', ...(suggest && { suggest }) }
}

/** The option that a reply comes to, or its own words where it names none. */
const labelFor = ({ options }: Question, { answer, suggest }: ManagerAnswer): string | undefined => {
  const said = suggest || answer
  return said && (optionNamed(options, said) ?? said)
}
