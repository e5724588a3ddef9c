/** How cards' pull requests stand. GitHub is asked for many at once, by their branches: anybody may have opened one there. */
import type { PrWait } from '../../../shared/landing/onGitHub'
import { ProgramFailure } from '../../runtimes/runProgram'
import { root } from '../repository'
import { gh } from './gh'
import { type Home, homeOf } from './home'

export type CardPr = {
  readonly id: string
  readonly number: number
  readonly url: string
  readonly state: 'OPEN' | 'CLOSED' | 'MERGED'
  /** The newest commit of its branch, or the last that it had. */
  readonly head: string
  /** The branch that it merges into, which anybody may change there. */
  readonly base: string
  /** As which it has merged. */
  readonly mergeCommit?: string | undefined
  /** None when GitHub would merge it now. */
  readonly waitsFor?: PrWait | undefined
  /** It conflicts with its base, or lacks some of it where it must have all. */
  readonly isOutdated: boolean
  /** Checks that it has to pass have failed. */
  readonly hasFailed: boolean
  /** GitHub merges it without being asked again: once it may, or when its turn in the queue comes. */
  readonly mergesLater: boolean
  readonly isQueued: boolean
  /** To merge it is to put it in a queue. */
  readonly hasQueue: boolean
  /** Those whose last word on it asks for changes, */
  readonly objectors: readonly string[]
  /** and whether one of them has seen its newest commit. */
  readonly isObjectedTo: boolean
  /** Somebody has approved its newest commit. */
  readonly isApproved: boolean
}

/** The newest pull request of each branch, an open one before others. Branches that have none are left out. */
export const cardPrs = async (
  folder: string,
  branches: readonly string[],
): Promise<ReadonlyMap<string, CardPr>> => {
  if (!branches.length) return new Map()
  const top = await root(folder)
  const home = await homeOf(top)
  const { host, owner, name } = home
  const variables = { owner, name, ...Object.fromEntries(branches.map((branch, at) => [`b${at}`, branch])) }
  const said = await gh(top, ['api', 'graphql', '--hostname', host, '--input', '-'], {
    input: JSON.stringify({ query: queryFor(branches.length), variables }),
  })
  const { data }: Answer = JSON.parse(said)
  const found = await Promise.all(
    branches.map(async (branch, at) => {
      const pulls = (data.repository[`p${at}`]?.nodes ?? []).filter(pull => isFrom(pull, home))
      const pull = pulls.find(({ state }) => state === 'OPEN') ?? pulls[0]
      return pull ? [[branch, await standingOf(top, pull)] as const] : []
    }),
  )
  return new Map(found.flat())
}

/** In GitHub's own words. */
type Pull = Pick<CardPr, 'id' | 'number' | 'url' | 'state'> & {
  readonly headRefOid: string
  readonly baseRefName: string
  readonly mergeCommit: { readonly oid: string } | null
  readonly headRepositoryOwner: { readonly login: string } | null
  readonly isDraft: boolean
  readonly mergeStateStatus: string
  readonly reviewDecision: string | null
  readonly isInMergeQueue: boolean
  readonly isMergeQueueEnabled: boolean
  readonly autoMergeRequest: object | null
  readonly latestOpinionatedReviews: {
    readonly nodes: readonly {
      readonly state: string
      readonly commit: { readonly oid: string } | null
      readonly author: { readonly login: string } | null
    }[]
  } | null
  readonly commits: {
    readonly nodes: readonly {
      readonly commit: { readonly statusCheckRollup: { readonly state: string } | null }
    }[]
  }
}

type Answer = {
  readonly data: { readonly repository: Readonly<Record<string, { readonly nodes: readonly Pull[] }>> }
}

const queryFor = (count: number): string => {
  const each = Array.from({ length: count }, (_, at) => at)
  const pulls = each.map(
    at =>
      `p${at}: pullRequests(headRefName: $b${at}, first: 10, orderBy: {field: CREATED_AT, direction: DESC}) { nodes { ...standing } }`,
  )
  return `query(${['$owner: String!', '$name: String!', ...each.map(at => `$b${at}: String!`)].join(', ')}) {
  repository(owner: $owner, name: $name) { ${pulls.join('\n')} }
}
fragment standing on PullRequest {
  id number url state headRefOid baseRefName mergeCommit { oid } headRepositoryOwner { login } isDraft mergeStateStatus reviewDecision
  isInMergeQueue isMergeQueueEnabled autoMergeRequest { enabledAt }
  latestOpinionatedReviews(first: 30) { nodes { state commit { oid } author { login } } }
  commits(last: 1) { nodes { commit { statusCheckRollup { state } } } }
}`
}

/** Somebody else's fork may have a branch of the same name. */
const isFrom = ({ headRepositoryOwner }: Pull, { owner, fork = owner }: Home): boolean =>
  headRepositoryOwner?.login.toLowerCase() === fork.toLowerCase()

const standingOf = async (top: string, pull: Pull): Promise<CardPr> => {
  const { id, number, url, state, headRefOid: head, mergeStateStatus: status, reviewDecision } = pull
  const checks = pull.commits.nodes[0]?.commit.statusCheckRollup?.state
  const isUnapproved = reviewDecision === 'REVIEW_REQUIRED' || reviewDecision === 'CHANGES_REQUESTED'
  const isBlocked = state === 'OPEN' && status === 'BLOCKED'
  // As long as it waits for a reviewer, its base may move on again and again.
  const isBehind = status === 'BEHIND' && !isUnapproved
  const reviews = pull.latestOpinionatedReviews?.nodes ?? []
  const objections = reviews.filter(review => review.state === 'CHANGES_REQUESTED')
  const isOfHead = ({ commit }: (typeof reviews)[number]): boolean => commit?.oid === head
  const waits: readonly (readonly [boolean, PrWait])[] = [
    [pull.isInMergeQueue, 'queue'],
    [pull.isDraft, 'draft'],
    [isBlocked && isUnapproved, 'approval'],
    [isBlocked && checks !== 'SUCCESS' && checks !== undefined, 'checks'],
    [isBlocked && !pull.isMergeQueueEnabled, 'rules'],
  ]
  return {
    id,
    number,
    url,
    state,
    head,
    base: pull.baseRefName,
    mergeCommit: pull.mergeCommit?.oid,
    waitsFor: waits.find(([isSo]) => isSo)?.[1],
    isOutdated: status === 'DIRTY' || isBehind,
    hasFailed: isBlocked && /FAILURE|ERROR/.test(checks ?? '') && (await hasFailedRequired(top, number)),
    mergesLater: pull.autoMergeRequest !== null,
    isQueued: pull.isInMergeQueue,
    hasQueue: pull.isMergeQueueEnabled,
    objectors: objections.map(({ author }) => author?.login ?? 'Somebody'),
    isObjectedTo: objections.some(isOfHead),
    isApproved: reviews.some(review => review.state === 'APPROVED' && isOfHead(review)),
  }
}

/** Many projects have checks that may fail. */
const hasFailedRequired = async (top: string, number: number): Promise<boolean> => {
  const said = await gh(top, ['pr', 'checks', String(number), '--required']).catch((error: unknown) =>
    error instanceof ProgramFailure ? error.stdout : '',
  )
  return /\tfail\t/.test(said)
}
