/*
 * Checks how endingOf turns the last message of a run, and what is known of the run besides, into
 * a result, a note for the chat and, for some tasks, a question to park on. Two small builders
 * make the messages, one for replies and one for runs that were cut off. Tables then go through
 * failures, used-up turns and budgets, and networks that answer in the service's place, with
 * single tests for empty answers, late successes and plan limits.
 */
import { expect, test } from 'vitest'
import { plainTurnError } from '../../../../shared/chat/turnErrors'
import { endingOf, type Run, type RunEnd } from './turnResult'

/**
 * Only carried through as a limit's end and compared for equality. endingOf reads no clock, so the
 * date may lie in the past.
 */
const NOON = new Date(2025, 2, 1, 12).getTime()
const HOUR = 3_600_000

/**
 * With is_error true this is still a 'success' by its subtype, and result then holds the error's
 * text. endingOf has to go by is_error first.
 */
const replied = (result: string, is_error = false): RunEnd => ({ subtype: 'success', result, is_error })
/**
 * The errors may be left out: endingOf joins them with '; ', so none gives an empty text, and the
 * budget rows must get their wording from the run's budget alone.
 */
const ended = (subtype: 'error_max_turns' | 'error_max_budget_usd', ...errors: string[]): RunEnd => ({
  subtype,
  errors,
  is_error: true,
})

const task = { maxTurns: 60 }

// The last column is the text that must come out, or undefined where the message's own words stay.
// The bad key comes with an apiError of 'rate_limit', yet its own words must win over that.
test.each<[string, RunEnd, Run, string | undefined]>([
  ['a failed request, which calls itself a success', replied('API Error: 400 odd', true), {}, undefined],
  ['a refused model', replied("There's an issue with the selected model (x).", true), {}, undefined],
  [
    'an overloaded service',
    replied('API Error: 529', true),
    { apiError: 'overloaded' },
    "Anthropic's servers are overloaded right now, and 5 tries didn't get through. Ask again in a few minutes.",
  ],
  [
    'no network',
    replied("API Error: Can't reach the API server — check your internet or DNS (ENOTFOUND)", true),
    { apiError: 'server_error' },
    "Claude couldn't be reached, 5 tries in a row. Check your internet connection, then ask again.",
  ],
  [
    'a connection that fell silent',
    replied('Request timed out. No data arrived for more than 5 minutes. If a proxy holds …', true),
    { apiError: 'server_error' },
    "Claude couldn't be reached, 5 tries in a row. Check your internet connection, then ask again.",
  ],
  ['a bad key', replied('Invalid API key · Fix it', true), { apiError: 'rate_limit' }, undefined],
  [
    'the limit of one turn in a chat',
    ended('error_max_budget_usd', 'Reached maximum budget ($1)'),
    { budget: { usd: 1, of: 'turn' } },
    "Stopped: this turn passed its $1.00 limit. Raise it in the connection's settings.",
  ],
])('%s is one error, with its reason', (_, message, run, text) => {
  // The same text is expected as result and as note. Since toMatchObject ignores further fields,
  // rows that also set isUnreached pass here.
  const said = text ?? ('result' in message ? message.result : '')
  expect(endingOf(message, run)).toMatchObject({ result: { ok: false, text: said }, note: said })
})

// All three replies are empty, and just the first fails: it has a task and a model that did
// nothing. With isEmpty false, or without a task, the empty reply counts as a success.
test('a task is not done by an answer that is empty, but may end on one', () => {
  const text = 'The model gave an empty answer.'
  expect(endingOf(replied(''), { task, isEmpty: true })).toEqual({ result: { ok: false, text }, note: text })
  expect(endingOf(replied(''), { task, isEmpty: false }).result.ok).toBe(true)
  expect(endingOf(replied(''), { isEmpty: true }).result.ok).toBe(true)
})

// Without is_error, endingOf returns before it looks at limit or apiError. toEqual makes sure that
// neither a limit nor a note is left in the ending.
test('a reply is a success, whatever went wrong on the way', () => {
  expect(endingOf(replied('Done.'), { apiError: 'overloaded', limit: { until: NOON } })).toEqual({
    result: { ok: true, text: 'Done.' },
  })
})

// The last column is the note. Running out of turns has none, as the question says it all. A
// budget stop has both, and their wording depends on budget.of: 'task' points to project settings,
// 'turn' to the connection's settings.
test.each<[string, RunEnd, Run, string, string | undefined]>([
  [
    'turns',
    ended('error_max_turns', 'Reached maximum number of turns (60)'),
    { task },
    'It used its 60 turns. Carry on gives it 60 more.',
    undefined,
  ],
  [
    'budget',
    ended('error_max_budget_usd'),
    { task, budget: { usd: 5, of: 'task' } },
    'It reached its $5.00 budget. Retry gives it another $5.00; or raise the budget in project settings first.',
    'Stopped: this task passed its $5.00 budget. Raise it in project settings, or split the card.',
  ],
  [
    'budget',
    ended('error_max_budget_usd'),
    { task, budget: { usd: 2, of: 'turn' } },
    "It reached the $2.00 limit of one turn. Retry gives it another $2.00; or raise the limit in the connection's settings first.",
    "Stopped: this turn passed its $2.00 limit. Raise it in the connection's settings, or split the card.",
  ],
])('a task that is out of %s stops with a question', (reason, message, run, question, note) => {
  const ending = endingOf(message, run)
  expect(ending).toMatchObject({ result: { ok: false }, park: { reason, question } })
  expect(ending.note).toBe(note)
})

// The limit in the run is handed on as it is, and without a note. The second error speaks of a
// limit too, but the run holds none, so the ending has none.
test('a used-up plan is known by the session’s own word, not by the text of an error', () => {
  const text = "You've hit your weekly limit · resets Dec 31, 4:02am"
  const limit = { until: NOON + 48 * HOUR }
  expect(endingOf(replied(text, true), { limit })).toEqual({ result: { ok: false, text }, limit })
  expect(endingOf(replied('Spending limit reached', true), {}).limit).toBeUndefined()
})

test.each([
  'API Error: API returned an empty or malformed response (HTTP 200) — check for a proxy or gateway',
  'API Error: Unable to connect to API: Self-signed certificate detected (DEPTH_ZERO_SELF_SIGNED_CERT).',
  'API Error: Unable to connect to API: SSL certificate hostname mismatch',
  'API Error: 511 Network Authentication Required. This is a server-side issue, usually temporary',
])('a network that answers in Claude’s place is no fault of the work or the account: %s', said => {
  // An apiError of 'server_error' isn't enough for isUnreached, which needs 'overloaded' or words
  // that unreachedText knows. So these texts must be recognized by what they say.
  const ending = endingOf(replied(said, true), { apiError: 'server_error', task })
  expect(ending).toMatchObject({ isUnreached: true, isIntercepted: true })
  expect(ending.note).toContain('open any page in your browser, then ask again.')
  // The Focused view shows it as it is.
  expect(plainTurnError(ending.note ?? '')).toBeUndefined()
})
