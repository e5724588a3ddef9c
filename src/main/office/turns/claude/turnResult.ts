/** What the end of a run on Claude Code means: a reply, or a failure with its reason and what follows from it. */
import type { SDKResultError, SDKResultSuccess } from '@anthropic-ai/claude-agent-sdk'
import {
  accountProblem,
  accountReason,
  API_ERROR_TEXT,
  isIntercepted,
  needsCredit,
  unreachedText,
} from '../../../../shared/accounts/apiErrors'
import { dollars } from '../../../../shared/basics/dollars'
import type { Park, TurnResult, UsageLimit } from '../../agents/liveAgent'

/** The last message of a run, as far as its meaning depends on it. */
export type RunEnd = Pick<SDKResultSuccess, 'subtype' | 'is_error' | 'result'> | Cut
type Cut = Pick<SDKResultError, 'subtype' | 'is_error' | 'errors'> &
  Partial<Pick<SDKResultError, 'stop_reason'>>

/** What is known of the run besides its end. */
export type Run = {
  /** The kind of the last error of the model's service, unless the agent got on after it. */
  readonly apiError?: string | undefined
  /** What Claude Code said is used up. Its words on that don't name the day, or the model. */
  readonly limit?: UsageLimit | undefined
  /** What it may spend. */
  readonly budget?: Budget | undefined
  /** What a task may use besides; absent for other turns. */
  readonly task?: { readonly maxTurns: number }
  /** The model neither said nor did anything. */
  readonly isEmpty?: boolean
  /** What it said last. */
  readonly said?: string | undefined
}

/** A limit in dollars: all that the task may spend, what any one turn may, or what others have left of a shared budget. */
export type Budget = { readonly usd: number; readonly of: 'task' | 'turn' | 'all' }

type Ending = {
  readonly result: TurnResult
  /** The error that the chat shows. */
  readonly note?: string
  /** The question with which the task stops. */
  readonly park?: Park
  /** The limit that ended it. */
  readonly limit?: UsageLimit
  /** A budget that holds back everything is used up. */
  readonly isBudgetUsed?: true
  /** The model's service didn't answer, which is no fault of the work. */
  readonly isUnreached?: true
  /** Something on the way answered in its place. */
  readonly isIntercepted?: true
}

/** Where no run of work says so already. */
const ADD_CREDIT = 'Add credit to your account, and the work can go on.'

export const EMPTY_ANSWER = 'The model gave an empty answer.'

export const endingOf = (message: RunEnd, run: Run): Ending => {
  const said = message.subtype === 'success' ? message.result : message.errors.join('; ')
  // An error can come as a "success", whose text is then the error's.
  if (!message.is_error) {
    // As a success, it would count as a task that is done.
    if (run.task && run.isEmpty && !said.trim()) return failed(EMPTY_ANSWER)
    return message.subtype === 'success' ? { result: { ok: true, text: said } } : stopped(message, run)
  }
  if (run.limit) return { result: { ok: false, text: said }, limit: run.limit }
  if (needsCredit(said)) return { ...failed(said), note: `${accountReason(said)} ${ADD_CREDIT}` }
  if (accountProblem(said)) return failed(said)
  const unreached = unreachedText(said)
  const text = unreached ?? API_ERROR_TEXT.get(run.apiError ?? '')
  if (text && (unreached || run.apiError === 'overloaded')) {
    return { ...failed(text), isUnreached: true, ...(isIntercepted(said) && { isIntercepted: true }) }
  }
  if (text || message.subtype === 'success') return failed(text ?? said)
  return stopped(message, run)
}

/** The run was ended by something other than the model's service. */
const stopped = ({ subtype, errors, stop_reason: why }: Cut, { budget, task, said }: Run): Ending => {
  // It had only the last word left to say, which is paid for.
  if (subtype === 'error_max_budget_usd' && why === 'end_turn' && said) {
    return { result: { ok: true, text: said } }
  }
  const text = `Turn ended: ${subtype}${errors.length ? ` (${errors.join('; ')})` : ''}`
  if (subtype === 'error_max_turns' && task) {
    // The park says it all.
    return { result: { ok: false, text }, park: outOfTurnsPark(task.maxTurns) }
  }
  return subtype === 'error_max_budget_usd' && budget ? overBudget(budget, !!task) : failed(text)
}

/** The end of a turn that has spent what it may. */
export const overBudget = (budget: Budget, isTask: boolean): Ending => {
  if (budget.of === 'all') return { result: { ok: false, text: 'The budget is used.' }, isBudgetUsed: true }
  return isTask ? outOfBudget(budget) : failed(`${passedLimit(budget)}.`)
}

const failed = (text: string): Ending => ({ result: { ok: false, text }, note: text })

/** The question of a task that has used its block of turns. */
export const outOfTurnsPark = (turns: number): Park => ({
  reason: 'turns',
  question: `It used its ${turns} turns. Carry on gives it ${turns} more.`,
})

/** Whether a budget stop is about what one job spent, not about a limit that holds back everything. */
export const isOwnBudget = (question: string): boolean => question.startsWith('It reached ')

const passedLimit = ({ usd }: Budget): string =>
  `Stopped: this turn passed its ${dollars(usd)} limit. Raise it in the connection's settings`

const outOfBudget = (budget: Budget): Ending => {
  const limit = dollars(budget.usd)
  const [text, question] =
    budget.of === 'task'
      ? [
          `Stopped: this task passed its ${limit} budget. Raise it in project settings, or split the card.`,
          `It reached its ${limit} budget. Retry gives it another ${limit}; or raise the budget in project settings first.`,
        ]
      : [
          `${passedLimit(budget)}, or split the card.`,
          `It reached the ${limit} limit of one turn. Retry gives it another ${limit}; or raise the limit in the connection's settings first.`,
        ]
  return { ...failed(text), park: { reason: 'budget', question } }
}
