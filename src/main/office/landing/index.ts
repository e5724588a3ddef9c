/** A card's checkout, its review and its way onto the work branch. What git is asked stands in `src/main/git`. */
import type { LiveAgent } from '../agents/liveAgent'
import type { Room } from '../methods'
import { checkoutsMethods } from './checkouts'
import { conflictsMethods } from './conflicts'
import { elsewhereMethods } from './elsewhere'
import { landedWorkMethods } from './landedWork'
import { landingMethods } from './landing'
import { onGitHubMethods } from './onGitHub'
import { otherVersionsMethods } from './otherVersions'
import { pullRequestsMethods } from './pullRequests'
import { pushPlacesMethods } from './pushPlaces'
import { retriesMethods } from './retries'
import { decisionsMethods } from './reviews/decisions'
import { peopleMethods } from './reviews/people'
import { reviewersMethods } from './reviews/reviewers'
import { reviewsMethods } from './reviews/reviews'
import { teammatesMethods } from './reviews/teammates'
import { verdictsMethods } from './reviews/verdicts'
import { sweepMethods } from './sweep'
import { taskFolderMethods } from './taskFolder'
import { undoingMethods } from './undoing'
import { type Visit, visitsMethods } from './visits'
import { workBranchMethods } from './workBranch'

class LandingFields {
  /** The turns that run in checkouts. */
  readonly visits = new Map<LiveAgent, Visit>()
  /** The checkouts to rebase before their next turn, with the title of the card that has landed. */
  readonly rebaseDue = new Map<string, string>()

  /** Whether the project has the branches that cards name whose checkouts aren't known here. */
  readonly branchesHere = new Map<string, boolean | 'asked'>()

  /** Whether cards that land by the automatic way become pull requests, as far as is known. */
  landsOnGitHub = false

  /** What was last said of the base's commits that the work branch couldn't take in. */
  missedNews: string | undefined
  /** Why the last landing's push failed, in the words that the person has read, and the commit that stayed here. */
  pushProblem: { readonly said: string; readonly tip: string | undefined } | undefined

  /** The look at the cards' pull requests that is under way. */
  prLook: Promise<void> | undefined
  /** The person has heard that a merge on GitHub couldn't be brought to their own branch. */
  isBehindGitHub = false

  /** The cards whose branch is being opened for its review. */
  readonly reviewStarts = new Map<string, symbol>()
  /** Draws the number by which a job gets a spot check. */
  spotCheck = Math.random

  /** The cards that land now, and those of them to land once more after that. */
  readonly landing = new Set<string>()
  readonly landAgain = new Set<string>()
  /** Whether the project's folder is watched for landings that wait, and its status when it was last read. */
  landPoll = false
  landStatus: string | undefined
}

export const landingRoom = {
  methods: [
    workBranchMethods,
    checkoutsMethods,
    taskFolderMethods,
    visitsMethods,
    reviewersMethods,
    reviewsMethods,
    verdictsMethods,
    decisionsMethods,
    peopleMethods,
    teammatesMethods,
    pullRequestsMethods,
    onGitHubMethods,
    pushPlacesMethods,
    landingMethods,
    landedWorkMethods,
    otherVersionsMethods,
    conflictsMethods,
    elsewhereMethods,
    retriesMethods,
    sweepMethods,
    undoingMethods,
  ],
  fields: () => new LandingFields(),
} as const satisfies Room
