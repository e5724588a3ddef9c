/** How pull requests stand, and what checks and reviewers said about them. */
import { withoutHidden } from '../../../shared/basics/withoutHidden'
import type { CurrentPr, PrCheck, PrComment, PrFeedback, PrSummary } from '../../../shared/channels/github'
import { isOwnRemark } from '../../../shared/landing/texts'
import { plainName } from '../names'
import { originUrl, root } from '../repository'
import { asPeopleSee, gh, ghJson } from './gh'
import { isBranchNow } from './merging'

/** A check run has a name and a conclusion; a commit's status has a context and a state. */
type Check = Partial<
  Readonly<
    Record<
      | 'name'
      | 'workflowName'
      | 'context'
      | 'conclusion'
      | 'state'
      | 'startedAt'
      | 'completedAt'
      | 'detailsUrl'
      | 'targetUrl',
      string | null
    >
  >
>

type Checked = { readonly statusCheckRollup: readonly Check[] | null }

/** Each check as it went the last time. GitHub also lists the runs before, such as those of a test that fails now and then. */
const latestChecks = ({ statusCheckRollup }: Checked): readonly Check[] => {
  const checks = statusCheckRollup ?? []
  // Two events may each have one run at the same time, and both count.
  const isRepeated = ({ name, workflowName, conclusion, startedAt, completedAt }: Check): boolean =>
    checks.some(
      later =>
        later.name === name &&
        later.workflowName === workflowName &&
        conclusion &&
        startedAt &&
        completedAt &&
        later.startedAt &&
        later.startedAt > startedAt &&
        later.startedAt >= completedAt,
    )
  return checks.filter(check => !isRepeated(check))
}

const PR_FIELDS =
  'number,title,body,state,isDraft,url,baseRefName,headRefName,reviewDecision,mergeable,mergeStateStatus,additions,deletions,changedFiles,statusCheckRollup,headRefOid'

type ViewedPr = Omit<CurrentPr, 'base' | 'head' | 'checks'> &
  Checked &
  Readonly<Record<'baseRefName' | 'headRefName' | 'headRefOid' | 'mergeStateStatus', string>>

/** The pull request of the checked-out branch; null when it has none, or has gone on since that was closed. */
export const currentPr = async (folder: string): Promise<CurrentPr | null> => {
  const top = await root(folder)
  const pr = await viewPr<ViewedPr>(top, undefined, PR_FIELDS)
  if (!pr) return null
  const { baseRefName, headRefName, headRefOid, reviewDecision, ...others } = pr
  if (pr.state !== 'OPEN' && !(await isBranchNow(top, headRefName, { headRefOid }))) return null
  const { mergeStateStatus: _status, statusCheckRollup: _checks, ...rest } = others
  const states = latestChecks(pr).map(checkState)
  const count = (wanted: PrCheck['state']): number => states.filter(state => state === wanted).length
  return {
    ...rest,
    base: baseRefName,
    head: headRefName,
    ...(reviewDecision && { reviewDecision }),
    checks: { total: states.length, passed: count('pass'), failed: count('fail'), pending: count('pending') },
  }
}

/** An account that was deleted has no name. */
type Account = { readonly login?: string } | null

type Said = { readonly author: Account; readonly body: string }

type Comment = Said & {
  readonly url: string
  /** Somebody has hidden it, such as a bot its last report. */
  readonly isMinimized?: boolean
}

type Discussed = Checked & {
  readonly number: number
  readonly url: string
  readonly headRefOid: string
  readonly author: Account
  readonly reviews: readonly (Said & { readonly id: string; readonly state: string })[] | null
  readonly comments: readonly Comment[] | null
}

export const prFeedback = async (folder: string, ref?: string): Promise<PrFeedback | null> => {
  const top = await root(folder)
  const pr = await viewPr<Discussed>(
    top,
    ref,
    'number,url,author,headRefOid,reviews,comments,statusCheckRollup',
  )
  if (!pr) return null
  const [checks, onLines] = await Promise.all([
    checksWithLogs(top, latestChecks(pr)),
    lineComments(top, pr.url).catch(() => []), // The rest is worth having without them.
  ])
  // The app writes under the account that opened it.
  const isOthers = ({ author, body }: Said): boolean =>
    author?.login !== pr.author?.login || !isOwnRemark(body)
  return {
    url: pr.url,
    number: pr.number,
    head: pr.headRefOid,
    checks,
    reviews: (pr.reviews ?? [])
      .filter(review => (review.body.trim() && isOthers(review)) || review.state === 'CHANGES_REQUESTED')
      .map(({ id, author, state, body }) => ({ id, author: author?.login ?? '', state, body })),
    comments: [
      ...(pr.comments ?? [])
        .filter(comment => isOthers(comment) && !comment.isMinimized)
        .map(({ author, body, url }) => ({ author: author?.login ?? '', body, url })),
      ...onLines,
    ],
  }
}

const SUMMARY_FIELDS = 'number,title,url,state,isDraft,statusCheckRollup'

type ListedPr = Pick<CurrentPr, 'number' | 'title' | 'url' | 'state' | 'isDraft'> & Checked

/** The newest pull requests; none where gh can't tell. */
export const listPrs = async (folder: string): Promise<readonly PrSummary[]> => {
  try {
    const args = ['pr', 'list', '--state', 'all', '--limit', '30']
    return (await ghJson<readonly ListedPr[]>(await root(folder), args, SUMMARY_FIELDS)).map(summaryOf)
  } catch {
    return [] // They only feed suggestions.
  }
}

/** By its number or address. */
export const prSummary = async (folder: string, ref: string): Promise<PrSummary> => {
  const top = await root(folder)
  const known = URL.canParse(ref) ? await knownAddress(top, new URL(ref)) : plainName(ref)
  return summaryOf(await ghJson<ListedPr>(top, ['pr', 'view', known], SUMMARY_FIELDS))
}

/**
 * Anybody in a team's chat can link any address, and gh would take its sign-in there. So it only asks GitHub, and the
 * host that the project came from.
 */
const knownAddress = async (folder: string, { host, href }: URL): Promise<string> => {
  const origin = /^(?:[a-z+]+:\/\/)?(?:[^/@]*@)?([^/:]+)/i.exec((await originUrl(folder)) ?? '')?.[1]
  if (host === 'github.com' || host === origin?.toLowerCase()) return href
  throw new Error(`This project's pull requests aren't on ${host}.`)
}

const viewPr = async <Pr>(top: string, ref: string | undefined, fields: string): Promise<Pr | null> => {
  try {
    return await ghJson<Pr>(top, ['pr', 'view', ...(ref ? [plainName(ref)] : [])], fields)
  } catch (error) {
    if (/no pull requests found|could not find/i.test(String(error))) return null
    throw error
  }
}

/** Of a check that still runs, gh gives an empty conclusion. */
const outcomeOf = (check: Check): string => check.conclusion || check.state || ''

const checkState = (check: Check): PrCheck['state'] => {
  if (/SUCCESS|NEUTRAL|SKIPPED/.test(outcomeOf(check))) return 'pass'
  return /FAILURE|ERROR|CANCELLED|TIMED_OUT|ACTION_REQUIRED/.test(outcomeOf(check)) ? 'fail' : 'pending'
}

const summaryOf = (pr: ListedPr): PrSummary => {
  const { number, title, url, state, isDraft } = pr
  // In one line, a check that waits for somebody hasn't failed.
  const states = latestChecks(pr).map(check =>
    outcomeOf(check) === 'ACTION_REQUIRED' ? 'pending' : checkState(check),
  )
  return {
    number,
    title,
    url,
    state: ({ MERGED: 'merged', CLOSED: 'closed', OPEN: isDraft ? 'draft' : 'open' } as const)[state],
    checks: (['fail', 'pending', 'pass'] as const).find(worst => states.includes(worst)) ?? 'none',
  }
}

const checksWithLogs = (top: string, checks: readonly Check[]): Promise<readonly PrCheck[]> => {
  // The jobs of one run share its log.
  const logs = new Map<string, Promise<string>>()
  return Promise.all(
    checks.map(async check => {
      const state = checkState(check)
      const url = check.detailsUrl || check.targetUrl
      const run = state === 'fail' ? url?.match(/actions\/runs\/(\d+)/)?.[1] : undefined
      if (run && !logs.has(run)) logs.set(run, failedLog(top, run))
      const log = run && (await logs.get(run))
      return { name: check.name || check.context || 'check', state, ...(url && { url }), ...(log && { log }) }
    }),
  )
}

const LOG_LINES = 120

const failedLog = async (top: string, run: string): Promise<string> => {
  const log = await gh(top, ['run', 'view', run, '--log-failed']).catch(() => '') // GitHub keeps logs only for a while.
  return withoutHidden(log).trimEnd().split('\n').slice(-LOG_LINES).join('\n')
}

/** A conversation on a line, as far as GitHub's program is asked about it. */
type Thread = {
  readonly path: string
  /** Null once the line has changed. */
  readonly line: number | null
  readonly originalLine: number | null
  readonly comments: { readonly nodes: readonly (Comment & { readonly state: string })[] }
}

const THREADS = `query($url: URI!, $endCursor: String) {
  resource(url: $url) { ... on PullRequest {
    reviewThreads(first: 50, after: $endCursor) {
      pageInfo { hasNextPage endCursor }
      nodes {
        isResolved path line originalLine
        comments(first: 100) { nodes { author { login } body url isMinimized state } }
      }
    }
  } }
}`
const OPEN_ONES = '.data.resource.reviewThreads.nodes[] | select(.isResolved | not)'

/** What was said on lines, without the conversations that somebody has resolved: an agent would do those again. */
const lineComments = async (top: string, url: string): Promise<readonly PrComment[]> => {
  const query = ['-f', `query=${THREADS}`, '-f', `url=${url}`]
  const args = ['api', 'graphql', '--hostname', new URL(url).host, '--paginate', ...query, '--jq', OPEN_ONES]
  const lines = (await gh(top, args, { timeoutMs: 30_000 })).split('\n').filter(Boolean)
  return lines.flatMap(json => {
    const thread: Thread = JSON.parse(json, asPeopleSee)
    const line = thread.line ?? thread.originalLine
    // The person's own ones show before they submit their review.
    const said = thread.comments.nodes.filter(({ isMinimized, state }) => !isMinimized && state !== 'PENDING')
    return said.map(({ author, body, url: at }) => ({
      author: author?.login ?? '',
      body,
      path: thread.path,
      ...(line && { line }),
      url: at,
    }))
  })
}
