/** Errors of the model's provider that end a turn. */

/** What the person reads once the runtime gave up, by the kind of error. */
export const API_ERROR_TEXT: ReadonlyMap<string, string> = new Map([
  [
    'rate_limit',
    "Anthropic's rate limit stopped this turn after 5 tries. Wait a minute or two, then ask again.",
  ],
  [
    'overloaded',
    "Anthropic's servers are overloaded right now, and 5 tries didn't get through. Ask again in a few minutes.",
  ],
  ['server_error', "Anthropic's servers kept failing, 5 tries in a row. Ask again in a few minutes."],
])

/** The same where no answer ever came, by Claude Code's last words: then the servers aren't to blame. */
export const unreachedText = (said: string): string | undefined =>
  isUnreached(said)
    ? "Claude couldn't be reached, 5 tries in a row. Check your internet connection, then ask again."
    : undefined

/** A failed request as the person reads it, by Claude Code's last words and its name for the failure. */
export const apiErrorText = (said: string, kind = ''): string =>
  accountProblem(said) ? said : (unreachedText(said) ?? API_ERROR_TEXT.get(kind) ?? said)

/** Whether a program failed because it couldn't reach its model's service. */
export const isUnreached = (error: string): boolean => UNREACHED.test(error)

/** The system's own names for it, or Codex's words. */
const UNREACHED =
  /\b(?:ECONN[A-Z]+|ENOTFOUND|EAI_AGAIN|ENET[A-Z]+|EHOST[A-Z]+|ETIMEDOUT|EPIPE)\b|error sending request for url/

/** Whether only the account can put an error right, so that trying again won't help. */
export const accountProblem = (error: string | undefined): boolean => ACCOUNT.test(error ?? '')

/** Such an error as a sentence, without what Claude Code has people do in a terminal. */
export const accountReason = (error: string): string => {
  const [what = ''] = error.split(/·|please run \/login/i)
  return `${what
    .trim()
    .replace(/^Error:\s*/, '')
    .replace(/\.+$/, '')}.`
}

const ACCOUNT = new RegExp(
  [
    'not logged in',
    'please run /login',
    'invalid (?:x-)?api[ -]key',
    'authentication[ _]error',
    'oauth token (?:has )?expired',
    'unauthori[sz]ed',
    'add your api key',
    'credit balance is too low',
  ].join('|'),
  'i',
)
