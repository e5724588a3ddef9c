/** The one way in which the app runs GitHub's command-line program. */
import { messageOf } from '../../../shared/basics/messageOf'
import { isText } from '../../../shared/basics/shapes'
import { withoutHidden } from '../../../shared/basics/withoutHidden'
import { runProgram } from '../../runtimes/runProgram'
import { MOST_OUTPUT, UNATTENDED, type GitOptions } from '../git'

/** What gh prints. When it fails, the message is its complaint. */
export const gh = (
  folder: string,
  args: readonly string[],
  { timeoutMs = 60_000, input }: Omit<GitOptions, 'env'> = {},
): Promise<string> =>
  runProgram(
    { file: 'gh', args },
    {
      folder,
      input,
      env: { ...process.env, ...UNATTENDED, ...PLAIN },
      limitMs: timeoutMs,
      mostOutput: MOST_OUTPUT,
    },
  )

/** What gh prints when it is asked for these fields. Their shapes are GitHub's word. */
export const ghJson = async <Answer>(
  folder: string,
  args: readonly string[],
  fields: string,
  timeoutMs = 20_000,
): Promise<Answer> => JSON.parse(await gh(folder, [...args, '--json', fields], { timeoutMs }), asPeopleSee)

/** Reads an answer's texts, which anybody may have written, as people see them: for `JSON.parse`. */
export const asPeopleSee = (field: string, value: unknown): unknown =>
  isText(value) && WRITTEN.has(field) ? withoutHidden(value) : value

/** The names are those of labels and checks; branches have theirs elsewhere. */
const WRITTEN = new Set(['title', 'body', 'name', 'workflowName', 'context'])

/** Whether a remote's address is one of GitHub's, by SSH or HTTPS. */
export const isGitHub = (remoteUrl = ''): boolean => /github\.com[:/]/.test(remoteUrl)

/** Whether gh is installed and signed in. Its status asks GitHub, and takes a lost connection for a sign-out. */
export const ghReady = (folder: string, timeoutMs = 15_000): Promise<boolean> =>
  gh(folder, ['auth', 'token'], { timeoutMs })
    .catch(() => gh(folder, ['auth', 'status'], { timeoutMs })) // Older versions know only this.
    .then(
      () => true,
      () => false,
    )

/** Whether GitHub didn't answer, or wants to be left alone for a while. What it was asked may be fine. */
export const isAway = (error: unknown): boolean => AWAY.test(messageOf(error))

const AWAY =
  /rate limit|HTTP 5\d\d|error connecting to|could not resolve host|no such host|network is unreachable|connection (?:timed out|refused|reset|closed)|operation timed out|i\/o timeout|handshake timeout|deadline exceeded/i

const SIGN_IN_HOLDS_MS = 60_000

let askedAt = -Infinity
let latest: Promise<boolean> | undefined

/** The same for those who ask often: one answer serves all projects for a minute, and until there is a newer one. */
export const ghReadyLately = (folder: string): Promise<boolean> => {
  if (latest && Date.now() - askedAt < SIGN_IN_HOLDS_MS) return latest
  askedAt = Date.now()
  const next = ghReady(folder, 10_000)
  // Without a connection it takes that long, and whoever asks has more to show.
  void next.then(() => (latest = next))
  return (latest ??= next)
}

/** The person's own settings could have it colour its JSON, or ask. */
const PLAIN = { GH_PROMPT_DISABLED: '1', NO_COLOR: '1', CLICOLOR_FORCE: '0', GH_FORCE_TTY: undefined }
