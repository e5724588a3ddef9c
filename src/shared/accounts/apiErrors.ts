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
export const unreachedText = (said: string): string | undefined => {
  if (isIntercepted(said)) return `${INTERCEPTED}, then ask again.`
  return isUnreached(said)
    ? "Claude couldn't be reached, 5 tries in a row. Check your internet connection, then ask again."
    : undefined
}

/** What the person can do where the network itself answers, such as one that first has its terms accepted. */
export const INTERCEPTED =
  "Something on this network answers in Claude's place. In a hotel or on a train, it may first want something of you: open any page in your browser"

/** A failed request as the person reads it, by Claude Code's last words and its name for the failure. */
export const apiErrorText = (said: string, kind = ''): string =>
  accountProblem(said) ? said : (unreachedText(said) ?? API_ERROR_TEXT.get(kind) ?? said)

/** Whether a program failed because it couldn't reach its model's service. */
export const isUnreached = (error: string): boolean => UNREACHED.test(error) || isIntercepted(error)

/** Whether something on the way answered instead: with a page of its own, or a certificate that isn't the service's. */
export const isIntercepted = (error: string): boolean => INTERCEPTS.test(error)

const INTERCEPTS =
  /empty or malformed response \(HTTP 200\)|Unable to connect to API: .*\bcertificate\b|\b511 Network Authentication/i

/** The system's own names for it, Codex's words, and those of the ssh that leads to a runner. */
const UNREACHED = new RegExp(
  [
    String.raw`\b(?:ECONN[A-Z]+|ENOTFOUND|EAI_AGAIN|ENET[A-Z]+|EHOST[A-Z]+|ETIMEDOUT|EPIPE)\b`,
    // A connection that fell silent, which an open one does when the network goes.
    '^(?:API Error: )?Request timed out',
    'error sending request for url',
    'ssh: (?:connect to host|Could not resolve hostname)',
    String.raw`\b(?:closed|reset) by (?:remote host|\S+ port \d+)`,
    String.raw`Timeout, server \S+ not responding`,
    'send disconnect: Broken pipe',
  ].join('|'),
)

/** Whether only the account can put an error right, so that trying again won't help. */
export const accountProblem = (error: string | undefined): boolean =>
  ACCOUNT.test(error ?? '') || needsCredit(error)

/** Whether the account has to be paid for first. To sign in once more wouldn't help. */
export const needsCredit = (error: string | undefined): boolean => CREDIT.test(error ?? '')

/** Such an error as a sentence, without what a program has people do about it. */
export const accountReason = (error: string): string => {
  const [what = ''] = error.split(/·|please run \/login|sign in again/i)
  // A program that says more than that begins with the error's own name.
  const sentence = what.trim().split('\n').at(-1) ?? ''
  return `${sentence.replace(/^Error:\s*/, '').replace(/\.+$/, '')}.`
}

/** What the person has to do about it, after "Nothing starts until you". */
export const accountRemedy = (error: string): string => (needsCredit(error) ? 'add credit' : 'sign in')

const ACCOUNT = new RegExp(
  [
    'not logged in',
    'please run /login',
    'in(?:valid|correct) (?:x-)?api[ -]key',
    'authentication[ _]error',
    // A network asks for that in its own name.
    '(?<!network )authentication required',
    'oauth token (?:has )?expired',
    'unauthori[sz]ed',
    'add your api key',
  ].join('|'),
  'i',
)

/**
 * A limit that only holds for a while is named with what it counts: "Quota exceeded for requests per minute". The one that
 * a key's owner has specified lasts until the month ends, or they raise it.
 */
const CREDIT =
  /credit balance is too low|no credit left|reached your specified API usage limits|exceeded your current quota|insufficient[_ ]quota|quota exceeded(?! for)/i
