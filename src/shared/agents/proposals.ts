/** Proposals: hires, teams and plans that an agent puts to the person. */
import type { Timestamp } from '../basics/timestamp'
import type { BriefParts, JobTraits } from '../board/jobs'
import type { PlanEntry } from '../planning/autopilot'

/** One proposal. */
export type Proposal = {
  readonly id: string
  /**
   * "roster" offers several specialists (a kickoff, when it has a plan), "setup" the business's teams,
   * "specialist" one specialist, "team" a team lead with specialists, and "autopilot" a plan made anew.
   */
  readonly kind: 'roster' | 'setup' | 'specialist' | 'team' | 'autopilot'
  readonly status: 'proposed' | 'approved' | 'declined' | 'superseded'
  readonly createdAt: Timestamp
  /** The lead that made it. */
  readonly fromId: string
  /** The specialist, the team's lead, or the first hire; a stand-in when nobody is to be hired. */
  readonly agent: ProposedHire
  readonly members: readonly ProposedHire[]
  readonly reasoning?: string
  /** What the team's lead should get done. The person may rewrite it. */
  readonly brief?: string
  /** It shows under the sidebar's team, not in the chat. */
  readonly inSidebar?: boolean
  /** The first sprint of a kickoff. */
  readonly plan?: SprintPlan
  readonly areas?: readonly ProposedArea[]
  /** The setups on offer; the first is the lead's suggestion. */
  readonly options?: readonly SetupOption[]
  readonly newTeam?: NewTeam
  readonly autopilot?: AutopilotReplan

  /** The later roster that replaced this one. */
  readonly supersededBy?: string
  /** Once approved: the agents made, the positions of the members picked, and the kickoff's sprint. */
  readonly createdIds?: readonly string[]
  readonly picked?: readonly number[]
  readonly sprintId?: string
}

/** An agent that could be hired. */
export type ProposedHire = {
  readonly name: string
  readonly role: string
  readonly instructions: string
  /** How it helps, in a line. */
  readonly why?: string
  /** The name or id of its team. */
  readonly area?: string
  readonly leadsTeam?: boolean
  /** What it owns, what it won't touch and who checks its work, a sentence each. */
  readonly responsibilities?: string
  readonly scope?: string
  readonly check?: string
}

/** A team that the business could have. */
export type ProposedArea = {
  readonly name: string
  readonly covers: string
  /** The names the owner gave, such as their clients. */
  readonly items?: readonly string[]
  readonly knows?: string
  readonly hire?: ProposedHire
}

/** One way to set up the business. */
export type SetupOption = {
  readonly label: string
  /** One sentence for the owner. */
  readonly line?: string
  readonly areas: readonly ProposedArea[]
}

/** One more team, suggested for work that no team covers. */
export type NewTeam = {
  readonly name: string
  readonly covers: string
  readonly why: string
  readonly firstHire?: ProposedHire
}

/** A sprint that isn't made yet. */
export type SprintPlan = {
  readonly goal: string
  readonly cards: readonly PlannedCard[]
  readonly budgetUsd?: number
  readonly days?: number
}

/** A card of such a sprint. */
export type PlannedCard = BriefParts &
  JobTraits & {
    readonly title: string
    readonly brief?: string
    /** An agent's id, or the name of a person or of a hire proposed beside it. */
    readonly assignee?: string
    readonly reviewer?: string
    readonly estimateUsd?: number
    readonly estimateMinutes?: number
    /** The positions of the cards that have to be done first. */
    readonly after?: readonly number[]
  }

/**
 * Cards that Autopilot holds back since another card took a new approach, and how they would change. Older
 * proposals hold a whole plan instead: entries and a budget, and no changed card.
 */
export type AutopilotReplan = {
  readonly entries: readonly PlanEntry[]
  readonly totalUsd: number
  readonly budgetUsd?: number
  /** The card whose approach changed. */
  readonly changedCardId?: string
  readonly changes?: readonly ReplannedCard[]
}

/** What a card would say after its plan was made anew. */
export type ReplannedCard = {
  readonly cardId: string
  readonly brief: string
  readonly doneWhen: string
  readonly why: string
  /** Stands for what the card said when this was suggested. */
  readonly read?: string
}
