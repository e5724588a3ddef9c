/** What the stand-in GitHub answers. Queries run against GitHub's own schema, so one that GitHub would refuse fails. */
import type { RequestListener } from 'node:http'
import { text } from 'node:stream/consumers'
import type { GraphQLFieldResolver, GraphQLSchema, IntrospectionQuery } from 'graphql'
import {
  buildClientSchema,
  getNullableType,
  graphql,
  isEnumType,
  isListType,
  isNonNullType,
  isScalarType,
} from 'graphql'

export type MergeMethod = 'SQUASH' | 'MERGE' | 'REBASE'

/**
 * Loose on purpose: what is missing here gets filled in by the field resolver, by the schema's
 * type.
 */
type Fields = Readonly<Record<string, unknown>>

type Review = {
  readonly state: string
  readonly body: string
  readonly author?: Fields
  readonly submittedAt?: string
  /** The commit that was reviewed. Without one it counts for all. */
  readonly oid?: string
}

/** What a pull request needs before it merges into a protected branch. */
export type BranchRules = {
  readonly approvals?: number
  /** The checks that have to pass, by name. */
  readonly checks?: readonly string[]
  /** It has to have all of the branch. */
  readonly upToDate?: boolean
  /** A push to it takes its approvals back. */
  readonly dismissStale?: boolean
  /** GitHub merges one after another, once they are ready. */
  readonly queue?: boolean
}

/** In GitHub's own words. A test may change it. */
export type PullRequest = {
  readonly number: number
  readonly url: string
  readonly title: string
  readonly body: string
  baseRefName: string
  readonly headRefName: string
  /** The account whose fork has the branch. */
  readonly fork?: string | undefined
  /**
   * The commit noted when it was opened, and again when it ends. While it is open, the branch's
   * tip goes before it, so read it through headOf.
   */
  headRefOid: string
  state: 'OPEN' | 'CLOSED' | 'MERGED'
  isDraft: boolean
  isCrossRepository: boolean
  /** It merges by itself once it may, or waits in the queue with that commit. */
  autoMerge?: boolean
  /**
   * It counts as queued only while this equals its head, so a push takes it out without anybody
   * clearing the field.
   */
  queuedOid?: string | undefined
  mergeCommit?: string
  readonly reviews: Review[]
  readonly comments: Fields[]
  /** Check runs, and with a `context` the statuses of a commit. With an `oid` they belong to that commit alone. */
  readonly checks: Fields[]
  /** The conversations on its lines. */
  readonly reviewThreads: Fields[]
}

/**
 * What the API reads and changes. The functions ask or change the real repository, while the pull
 * requests are plain objects that live in memory.
 */
export type Hub = {
  /** Oldest first; the first has the number 1. */
  readonly pulls: PullRequest[]
  readonly issues: Fields[]
  /** What becomes of a merge that gh asks for. */
  merges: 'at once' | 'in a queue' | 'refused' | 'with an error afterwards'
  /** What it answers in place of everything: an expired sign-in, or too many requests. */
  refuses?: 401 | 403 | undefined
  /** By branch. */
  readonly rules: Readonly<Record<string, BranchRules>>
  /** A branch's newest commit; empty when there is no such branch. */
  readonly tipOf: (branch: string, fork?: string) => string
  /** Whether one commit's history has all of another's. */
  readonly has: (commit: string, other: string) => boolean
  /**
   * Takes whatever git can resolve: the merges route gives branch names, statusOf gives commits.
   */
  readonly conflicts: (base: string, head: string) => boolean
  readonly mergeBranch: (base: string, head: string) => void
  readonly merge: (number: number, method?: MergeMethod) => void
  readonly close: (number: number) => void
}

let schema: Promise<GraphQLSchema> | undefined

/**
 * The promise is kept, not its result, so questions that come at the same time share one build of
 * this large schema. It is loaded at the first question.
 */
const githubSchema = (): Promise<GraphQLSchema> =>
  (schema ??= import('@octokit/graphql-schema').then(github =>
    buildClientSchema(github.schema.json as IntrospectionQuery, { assumeValid: true }),
  ))

/**
 * Reads the whole request before it decides on anything, then answers by path: the root for the
 * scopes of the sign-in, GraphQL, and the one REST route that merges a branch into another.
 */
export const githubApi =
  (hub: Hub): RequestListener =>
  (request, response) => {
    // The request's address is just a path, and URL needs a base to read it.
    const { pathname } = new URL(request.url ?? '', 'https://api.github.com')
    const send = (body: unknown, headers = {}, status = 200): void =>
      void response
        .writeHead(status, { 'content-type': 'application/json', ...headers })
        .end(JSON.stringify(body))
    const reply = async (json: string): Promise<void> => {
      // This goes before every route, so an expired sign-in hits the root and GraphQL alike.
      if (hub.refuses) {
        const message = hub.refuses === 401 ? 'Bad credentials' : 'API rate limit exceeded for user ID 1.'
        return send({ message }, {}, hub.refuses)
      }
      if (pathname === '/') return send({}, { 'x-oauth-scopes': 'repo, read:org' })
      if (pathname === '/graphql') {
        // Gh sends nothing for an app that was killed before it had written its question.
        return json ? send(await answer(hub, json)) : send({ message: 'Problems parsing JSON' }, {}, 400)
      }
      if (pathname !== '/repos/shop/site/merges') return send({ message: 'Not Found' }, {}, 404)
      const { base, head } = JSON.parse(json)
      // Both refusals have to come before the merge. A protected base gives 403 even if it would
      // conflict as well, and mergeBranch throws on a conflict.
      if (hub.rules[base]) return send({ message: 'Protected branch' }, {}, 403)
      if (hub.conflicts(base, head)) return send({ message: 'Merge conflict' }, {}, 409)
      hub.mergeBranch(base, head)
      return send({}, {}, 201)
    }
    // On a busy machine gh still sends when a refusal could come, and would only say that the connection broke.
    void text(request).then(reply)
  }

/**
 * What a resolver throws ends up in the result's list of errors, so a refused mutation is still
 * sent with status 200.
 */
const answer = async (hub: Hub, json: string): Promise<unknown> => {
  const { query, variables } = JSON.parse(json)
  return graphql({
    schema: await githubSchema(),
    source: query,
    variableValues: variables,
    rootValue: rootOf(hub),
    fieldResolver,
  })
}

/** A list stands for its connection, and a field that nobody gave is as empty as its type allows. */
const fieldResolver: GraphQLFieldResolver<Fields, unknown> = (
  source,
  args,
  _context,
  { fieldName, returnType },
) => {
  // A resolver below is either a plain value or a function of the field's arguments, such as
  // pullRequest with its number.
  const given = source[fieldName]
  const value = typeof given === 'function' ? given(args) : given
  const type = getNullableType(returnType)
  // The cursor is the index of the next item, as text. With 5 items and first 2, the first page
  // ends at 2 and gives the cursor "2"; the next takes items 2 and 3 and ends at 4. Without first,
  // the end is never below the length, so there is no next page.
  if (Array.isArray(value) && !isListType(type)) {
    const end = Number(args.after ?? 0) + (args.first ?? value.length)
    return {
      nodes: value.slice(Number(args.after ?? 0), end),
      totalCount: value.length,
      pageInfo: { hasNextPage: end < value.length, endCursor: String(end) },
    }
  }
  // Null is a given value and passes through. A field nobody gave stays undefined where the schema
  // lets it be null, and GraphQL then answers null.
  if (value !== undefined || !isNonNullType(returnType)) return value
  // A required enum needs one of its own names, so the first one stands in.
  if (isEnumType(type)) return type.getValues()[0]?.value
  if (isScalarType(type)) return { Int: 0, Boolean: false, DateTime: LONG_AGO }[type.name] ?? ''
  // The fields of the empty object come through this resolver again, so they are filled in the
  // same way.
  return isListType(type) ? [] : {}
}

const LONG_AGO = '2020-01-01T00:00:00Z'
const accountOf = (login: string): Fields => ({ __typename: 'User', id: login, login })
const OWNER = accountOf('shop')

type Input = { readonly input: Readonly<Record<string, string>> }

/**
 * Made anew for every question, from the hub as it is then. Queries and mutations share this one
 * root, since their fields have different names.
 */
const rootOf = (hub: Hub): Fields => {
  // A pull request's id is its number as text, so "3" finds the item at index 2. An id that isn't
  // a number finds nothing and throws.
  const named = ({ input }: Input): PullRequest => {
    const pull = hub.pulls[Number(input.pullRequestId ?? input.id) - 1]
    if (!pull) throw new Error('Could not resolve to a PullRequest.')
    return pull
  }
  const shown = (pull: PullRequest): Fields => pullFields(hub, pull)
  const site = {
    __typename: 'Repository',
    id: 'site',
    name: 'site',
    nameWithOwner: 'shop/site',
    url: 'https://github.com/shop/site',
    owner: OWNER,
    viewerPermission: 'WRITE',
    defaultBranchRef: { name: 'main' },
    hasIssuesEnabled: true,
    issues: hub.issues,
    pullRequest: ({ number }: { number: number }) =>
      shown(named({ input: { pullRequestId: String(number) } })),
    // A filter that wasn't given lets all through. The newest comes first, though the hub keeps
    // the oldest first.
    pullRequests: ({ headRefName, baseRefName, states }: Partial<PullRequest> & { states?: string[] }) =>
      hub.pulls
        .filter(
          pull =>
            (!headRefName || pull.headRefName === headRefName) &&
            (!baseRefName || pull.baseRefName === baseRefName) &&
            (states?.includes(pull.state) ?? true),
        )
        .toReversed()
        .map(shown),
  }
  return {
    viewer: OWNER,
    // Another owner's repository is answered as a fork: the site's fields under a new id, name and
    // owner, with the site as its parent. Whether that fork was ever made isn't looked up.
    repository: ({ owner, name }: { owner: string; name: string }) =>
      owner === 'shop'
        ? site
        : {
            ...site,
            id: owner,
            name,
            nameWithOwner: `${owner}/${name}`,
            owner: accountOf(owner),
            parent: site,
          },
    // The address ends in the number: ".../pull/4" leads to pull request 4.
    resource: ({ url }: { url: string }) => ({
      __typename: 'PullRequest',
      ...shown(named({ input: { pullRequestId: url.split('/').at(-1) ?? '' } })),
    }),
    node: ({ id }: { id: string }) => ({
      __typename: 'PullRequest',
      ...shown(named({ input: { pullRequestId: id } })),
    }),
    createPullRequest: ({ input }: Input) => ({ pullRequest: shown(openPull(hub, input)) }),
    closePullRequest: (args: Input) => {
      hub.close(named(args).number)
      return {}
    },
    markPullRequestReadyForReview: (args: Input) => {
      named(args).isDraft = false
      return {}
    },
    // The number in the address is taken before the comment is added, so the first one ends in 1.
    addComment: ({ input: { subjectId = '', body = '' } }: Input) => {
      const pull = named({ input: { pullRequestId: subjectId } })
      const url = `${pull.url}#issuecomment-${pull.comments.length + 1}`
      pull.comments.push({ id: url, body, url, author: OWNER, viewerDidAuthor: true })
      return { commentEdge: { node: { url } } }
    },
    // Every pull request here belongs to the account that is signed in, and GitHub lets nobody
    // approve their own. Approvals come from the teammates in the hub.
    addPullRequestReview: (args: Input) => {
      if (args.input.event !== 'COMMENT') throw new Error('Can not approve your own pull request')
      named(args).reviews.push({ state: 'COMMENTED', body: args.input.body ?? '', author: OWNER })
      return {}
    },
    // If nothing is missing any more, it merges or joins the queue within this very call.
    enablePullRequestAutoMerge: (args: Input) => {
      const pull = named(args)
      pull.autoMerge = true
      queueReady(hub, pull)
      return {}
    },
    disablePullRequestAutoMerge: (args: Input) => {
      const pull = named(args)
      if (!pull.autoMerge) throw new Error("Can't disable auto-merge for this pull request")
      pull.autoMerge = false
      return {}
    },
    dequeuePullRequest: (args: Input) => {
      named(args).queuedOid = undefined
      return {}
    },
    // All refusals come before the merge, so a refused one leaves the branch as it was. A base
    // with a queue has the status BLOCKED, so it can't be merged into directly.
    mergePullRequest: (args: Input & { readonly input: { readonly mergeMethod?: MergeMethod } }) => {
      const pull = named(args)
      const status = statusOf(hub, pull)
      if (hub.merges === 'refused' || status === 'BLOCKED')
        throw new Error('At least 1 approving review is required.')
      if (status === 'DIRTY' || status === 'BEHIND') throw new Error('Pull Request is not mergeable')
      // Gh may name the commit it has seen. If the branch has moved since, nothing is merged.
      if (args.input.expectedHeadOid !== undefined && args.input.expectedHeadOid !== headOf(hub, pull))
        throw new Error('Head branch was modified. Review and try the merge again.')
      hub.merge(pull.number, args.input.mergeMethod)
      // By now the merge has happened. The caller gets an error all the same, and has to look at
      // the state to find out.
      if (hub.merges === 'with an error afterwards') throw new Error('Something went wrong.')
      return {}
    },
  }
}

const openPull = (hub: Hub, input: Input['input']): PullRequest => {
  const { title = '', body = '', baseRefName = '', headRefName: label = '', draft } = input
  // A fork's branch comes as "kim:menu". Split and turned round, that is "menu" and then "kim"; a
  // plain "menu" leaves the fork undefined.
  const [headRefName = '', fork] = label.split(':').toReversed()
  if (!hub.tipOf(baseRefName)) throw new Error('Base ref must be a branch')
  if (!hub.tipOf(headRefName, fork)) throw new Error('Head ref must be a branch')
  if (body.length > 65_536) throw new Error('Body is too long (maximum is 65536 characters)')
  // Numbers follow the position in the list, and the lookups by number rely on it. So a pull
  // request may be closed, but never taken out of the list.
  const number = hub.pulls.length + 1
  const pull: PullRequest = {
    number,
    url: `https://github.com/shop/site/pull/${number}`,
    title,
    body,
    baseRefName,
    headRefName,
    fork,
    headRefOid: hub.tipOf(headRefName, fork),
    state: 'OPEN',
    isDraft: Boolean(draft),
    isCrossRepository: fork !== undefined,
    reviews: [],
    comments: [],
    checks: [],
    reviewThreads: [],
  }
  hub.pulls.push(pull)
  return pull
}

/**
 * An open one follows its branch. Once it has ended, or when the branch is gone and its tip is
 * empty, the noted commit counts.
 */
const headOf = (hub: Hub, { state, headRefName, fork, headRefOid }: PullRequest): string =>
  (state === 'OPEN' && hub.tipOf(headRefName, fork)) || headRefOid

/**
 * After a push the head is another commit, so checks that name the old one drop out, and those
 * without a commit stay.
 */
const checksOf = (hub: Hub, pull: PullRequest): readonly Fields[] =>
  pull.checks.filter(({ oid }) => oid === undefined || oid === headOf(hub, pull))

const reviewsOf = ({ reviews }: PullRequest): readonly Review[] =>
  reviews.map((review, at) => ({
    id: `review-${at}`,
    commit: review.oid ? { oid: review.oid } : null,
    ...review,
  }))

/** Each reviewer's last word, as far as it still counts. */
const opinionsOf = (hub: Hub, pull: PullRequest): readonly Review[] => {
  const { dismissStale } = hub.rules[pull.baseRefName] ?? {}
  const isOpinion = ({ state }: Review): boolean => /APPROVED|CHANGES_REQUESTED|DISMISSED/.test(state)
  // A later entry replaces an earlier one with the same login: if kim approves and then requests
  // changes, the request is left. Plain comments are filtered out first, so they don't replace an
  // approval.
  const byAuthor = new Map(
    reviewsOf(pull)
      .filter(isOpinion)
      .map(review => [review.author?.login, review]),
  )
  // A push takes back approvals alone. A request for changes stays until its author says something
  // else.
  return [...byAuthor.values()].filter(
    ({ state, oid }) => state !== 'APPROVED' || !dismissStale || !oid || oid === headOf(hub, pull),
  )
}

/**
 * Null means that the branch asks for no approvals. Otherwise one request for changes outweighs
 * any number of approvals, and one approval where two are needed gives REVIEW_REQUIRED.
 */
const decisionOn = (hub: Hub, pull: PullRequest): string | null => {
  const { approvals = 0 } = hub.rules[pull.baseRefName] ?? {}
  if (!approvals) return null
  const states = opinionsOf(hub, pull).map(({ state }) => state)
  if (states.includes('CHANGES_REQUESTED')) return 'CHANGES_REQUESTED'
  return states.filter(state => state === 'APPROVED').length < approvals ? 'REVIEW_REQUIRED' : 'APPROVED'
}

/**
 * A check run tells its outcome as conclusion, a commit's status as state.
 */
const hasFailed = ({ conclusion, state }: Fields): boolean =>
  /FAILURE|ERROR/.test(String(conclusion ?? state))

/**
 * Ready as far as reviews and required checks go. Conflicts, drafts and being behind are left to
 * statusOf.
 */
const isReady = (hub: Hub, pull: PullRequest): boolean => {
  const { checks = [] } = hub.rules[pull.baseRefName] ?? {}
  const passed = checksOf(hub, pull).filter(({ conclusion }) => conclusion === 'SUCCESS')
  const decision = decisionOn(hub, pull)
  return (
    (!decision || decision === 'APPROVED') && checks.every(name => passed.some(each => each.name === name))
  )
}

const hasQueue = (hub: Hub, { baseRefName }: PullRequest): boolean =>
  hub.merges === 'in a queue' || Boolean(hub.rules[baseRefName]?.queue)

const isQueued = (hub: Hub, pull: PullRequest): boolean => pull.queuedOid === headOf(hub, pull)

/** GitHub queues what is to merge as soon as it may, and a push takes it out again. */
export const queueReady = (hub: Hub, pull: PullRequest): void => {
  // Called after whatever may have been the last thing missing: a review, a check, or the wish to
  // merge itself.
  if (pull.state !== 'OPEN' || !pull.autoMerge || !isReady(hub, pull)) return
  // The wish is used up here, so a push that later takes it out of the queue doesn't put it back
  // in by itself.
  pull.autoMerge = false
  if (hasQueue(hub, pull)) pull.queuedOid = headOf(hub, pull)
  else hub.merge(pull.number)
}

/**
 * The order decides, as several may hold at once: a draft with conflicts is DIRTY, not DRAFT. The
 * ended ones leave first, before git is asked about conflicts.
 */
const statusOf = (hub: Hub, pull: PullRequest): string => {
  const { upToDate } = hub.rules[pull.baseRefName] ?? {}
  const [base, head] = [hub.tipOf(pull.baseRefName), headOf(hub, pull)]
  if (pull.state !== 'OPEN') return 'UNKNOWN'
  if (hub.conflicts(base, head)) return 'DIRTY'
  if (pull.isDraft) return 'DRAFT'
  if (upToDate && !hub.has(head, base)) return 'BEHIND'
  if (hasQueue(hub, pull) || !isReady(hub, pull)) return 'BLOCKED'
  // Required checks have passed by now, so a failure here comes from one that doesn't hold up the
  // merge.
  return checksOf(hub, pull).some(hasFailed) ? 'UNSTABLE' : 'CLEAN'
}

const pullFields = (hub: Hub, pull: PullRequest): Fields => {
  const oid = headOf(hub, pull)
  // GraphQL needs the type's name to tell the two kinds in this list apart. What the test gave
  // comes last and wins.
  const contexts = checksOf(hub, pull).map(check => ({
    __typename: check.context ? 'StatusContext' : 'CheckRun',
    isRequired: hub.rules[pull.baseRefName]?.checks?.includes(String(check.name)) === true,
    ...check,
  }))
  // One failure outweighs the rest, and one that isn't finished keeps it PENDING. With no checks
  // at all this would be SUCCESS, but then the rollup below is null.
  const state = contexts.some(hasFailed)
    ? 'FAILURE'
    : checksOf(hub, pull).every(check => (check.conclusion ?? check.state) === 'SUCCESS')
      ? 'SUCCESS'
      : 'PENDING'
  const status = statusOf(hub, pull)
  // The stored fields go first, so that the ones worked out here replace them, above all the
  // head's commit and the reviews.
  return {
    ...pull,
    id: String(pull.number),
    author: OWNER,
    reviews: reviewsOf(pull),
    headRefOid: oid,
    mergedAt: pull.state === 'MERGED' ? LONG_AGO : null,
    mergeCommit: pull.mergeCommit && { oid: pull.mergeCommit },
    mergeable: status === 'DIRTY' ? 'CONFLICTING' : 'MERGEABLE',
    mergeStateStatus: status,
    reviewDecision: decisionOn(hub, pull),
    latestOpinionatedReviews: opinionsOf(hub, pull),
    autoMergeRequest: pull.autoMerge ? { enabledAt: LONG_AGO } : null,
    isInMergeQueue: isQueued(hub, pull),
    isMergeQueueEnabled: hasQueue(hub, pull),
    headRepositoryOwner: pull.fork ? accountOf(pull.fork) : OWNER,
    headRepository: { id: pull.fork ?? 'site', name: 'site' },
    commits: [{ commit: { oid, statusCheckRollup: contexts.length ? { state, contexts } : null } }],
  }
}
