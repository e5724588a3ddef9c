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

type Fields = Readonly<Record<string, unknown>>

/** In GitHub's own words. A test may change it. */
export type PullRequest = {
  readonly number: number
  readonly url: string
  readonly title: string
  readonly body: string
  readonly baseRefName: string
  readonly headRefName: string
  headRefOid: string
  state: 'OPEN' | 'CLOSED' | 'MERGED'
  isDraft: boolean
  isCrossRepository: boolean
  readonly reviews: { readonly state: string; readonly body: string; readonly author?: Fields }[]
  readonly comments: Fields[]
  /** Check runs, and with a `context` the statuses of a commit. */
  readonly checks: Fields[]
  /** Sent one to a page. */
  readonly lineComments: Fields[]
}

export type Hub = {
  /** Oldest first; the first has the number 1. */
  readonly pulls: PullRequest[]
  readonly issues: Fields[]
  /** What becomes of a merge that gh asks for. */
  merges: 'at once' | 'in a queue' | 'refused' | 'with an error afterwards'
  /** A branch's newest commit; empty when there is no such branch. */
  readonly tipOf: (branch: string) => string
  readonly merge: (number: number, method?: MergeMethod) => void
  readonly close: (number: number) => void
}

let schema: Promise<GraphQLSchema> | undefined

const githubSchema = (): Promise<GraphQLSchema> =>
  (schema ??= import('@octokit/graphql-schema').then(github =>
    buildClientSchema(github.schema.json as IntrospectionQuery, { assumeValid: true }),
  ))

export const githubApi =
  (hub: Hub): RequestListener =>
  (request, response) => {
    const { pathname, searchParams } = new URL(request.url ?? '', 'https://api.github.com')
    const send = (body: unknown, headers = {}, status = 200): void =>
      void response
        .writeHead(status, { 'content-type': 'application/json', ...headers })
        .end(JSON.stringify(body))
    const commented = hub.pulls.find(({ number }) => pathname === `/repos/shop/site/pulls/${number}/comments`)
    if (pathname === '/') send({}, { 'x-oauth-scopes': 'repo, read:org' })
    else if (pathname === '/graphql') void text(request).then(async json => send(await answer(hub, json)))
    else if (commented) {
      const page = Number(searchParams.get('page') ?? 1)
      const link = `<https://api.github.com${pathname}?page=${page + 1}>; rel="next"`
      send(commented.lineComments.slice(page - 1, page), page < commented.lineComments.length ? { link } : {})
    } else send({ message: 'Not Found' }, {}, 404)
  }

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
  const given = source[fieldName]
  const value = typeof given === 'function' ? given(args) : given
  const type = getNullableType(returnType)
  if (Array.isArray(value) && !isListType(type))
    return { nodes: value.slice(0, args.first), totalCount: value.length }
  if (value !== undefined || !isNonNullType(returnType)) return value
  if (isEnumType(type)) return type.getValues()[0]?.value
  if (isScalarType(type)) return { Int: 0, Boolean: false, DateTime: LONG_AGO }[type.name] ?? ''
  return isListType(type) ? [] : {}
}

const LONG_AGO = '2020-01-01T00:00:00Z'
const OWNER = { __typename: 'User', id: 'shop', login: 'shop' }

type Input = { readonly input: Readonly<Record<string, string>> }

const rootOf = (hub: Hub): Fields => {
  const named = ({ input }: Input): PullRequest => {
    const pull = hub.pulls[Number(input.pullRequestId) - 1]
    if (!pull) throw new Error('Could not resolve to a PullRequest.')
    return pull
  }
  const shown = (pull: PullRequest): Fields => pullFields(hub, pull)
  return {
    viewer: OWNER,
    repository: {
      id: 'site',
      name: 'site',
      owner: OWNER,
      viewerPermission: 'WRITE',
      defaultBranchRef: { name: 'main' },
      hasIssuesEnabled: true,
      issues: hub.issues,
      pullRequest: ({ number }: { number: number }) =>
        shown(named({ input: { pullRequestId: String(number) } })),
      pullRequests: ({ headRefName, states }: { headRefName?: string; states?: string[] }) =>
        hub.pulls
          .filter(
            pull =>
              (!headRefName || pull.headRefName === headRefName) && (states?.includes(pull.state) ?? true),
          )
          .toReversed()
          .map(shown),
    },
    createPullRequest: ({ input }: Input) => ({ pullRequest: shown(openPull(hub, input)) }),
    markPullRequestReadyForReview: (args: Input) => {
      named(args).isDraft = false
      return {}
    },
    addPullRequestReview: (args: Input) => {
      if (args.input.event !== 'COMMENT') throw new Error('Can not approve your own pull request')
      named(args).reviews.push({ state: 'COMMENTED', body: args.input.body ?? '', author: OWNER })
      return {}
    },
    enablePullRequestAutoMerge: {},
    mergePullRequest: (args: Input & { readonly input: { readonly mergeMethod?: MergeMethod } }) => {
      if (hub.merges === 'refused') throw new Error('At least 1 approving review is required.')
      hub.merge(named(args).number, args.input.mergeMethod)
      if (hub.merges === 'with an error afterwards') throw new Error('Something went wrong.')
      return {}
    },
  }
}

const openPull = (hub: Hub, input: Input['input']): PullRequest => {
  const { title = '', body = '', baseRefName = '', headRefName = '', draft } = input
  if (!hub.tipOf(baseRefName)) throw new Error('Base ref must be a branch')
  if (!hub.tipOf(headRefName)) throw new Error('Head ref must be a branch')
  if (body.length > 65_536) throw new Error('Body is too long (maximum is 65536 characters)')
  const number = hub.pulls.length + 1
  const pull: PullRequest = {
    number,
    url: `https://github.com/shop/site/pull/${number}`,
    title,
    body,
    baseRefName,
    headRefName,
    headRefOid: hub.tipOf(headRefName),
    state: 'OPEN',
    isDraft: Boolean(draft),
    isCrossRepository: false,
    reviews: [],
    comments: [],
    checks: [],
    lineComments: [],
  }
  hub.pulls.push(pull)
  return pull
}

const pullFields = (hub: Hub, pull: PullRequest): Fields => {
  const oid = (pull.state === 'OPEN' && hub.tipOf(pull.headRefName)) || pull.headRefOid
  const contexts = pull.checks.map(check => ({
    __typename: check.context ? 'StatusContext' : 'CheckRun',
    ...check,
  }))
  return {
    ...pull,
    id: String(pull.number),
    headRefOid: oid,
    mergedAt: pull.state === 'MERGED' ? LONG_AGO : null,
    mergeable: 'MERGEABLE',
    mergeStateStatus: hub.merges === 'in a queue' ? 'BLOCKED' : 'CLEAN',
    isMergeQueueEnabled: hub.merges === 'in a queue',
    headRepositoryOwner: OWNER,
    commits: [{ commit: { oid, statusCheckRollup: contexts.length ? { contexts } : null } }],
  }
}
