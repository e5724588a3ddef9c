/** What the lead plans for the person to look at: a sprint with its cards, and the retro of one that is over. */
import type { PlannedCard, SprintPlan } from '../../../shared/agents/proposals'
import { sum, unique } from '../../../shared/basics/lists'
import { newId } from '../../../shared/basics/newId'
import { sameName } from '../../../shared/basics/words'
import type { CardPatch } from '../../../shared/board/board'
import { briefFrom } from '../../../shared/board/briefs'
import { NOTICES } from '../../../shared/planning/notices'
import { trimLessons } from '../../../shared/planning/sprintPrompts'
import type { AgentEdit, Retro, Sprint } from '../../../shared/planning/sprints'
import { appView } from '../../basics/appView'
import { readAgentFiles } from '../../agents/agentFiles'
import type { Office } from '../office'

/**
 * Turns what the lead has worked out into stored sprints, cards and retros, and puts each before
 * the person with a message in the lead's chat and a call for attention. A plan's cards are saved
 * one by one under ids made beforehand, with the names in them looked up among agents and people,
 * and then the sprint joins the office's list. A retro goes onto a closed sprint, its edits
 * matched to the agents' files. What couldn't be matched goes back to the caller instead of
 * failing.
 */
type MadeSprint = {
  readonly sprint: Sprint
  /** The names that are neither an agent's nor a person's. */
  readonly unknown: readonly string[]
  /** The sums of the cards' estimates. */
  readonly usd: number
  readonly mins: number
}

/**
 * The old instructions aren't taken from the lead: proposeRetro reads them from the agent's file.
 */
type WrittenRetro = Pick<Retro, 'summary' | 'wentWell' | 'wentBadly'> & {
  readonly agentEdits: readonly Pick<AgentEdit, 'agentId' | 'rationale' | 'newInstructions'>[]
}

export const sprintPlansMethods = {
  /** Makes a sprint in planning, with its cards in To do. `hired` gives the ids of agents just made, by their names. */
  createSprintPlan(
    this: Office,
    leadId: string,
    { goal, cards, budgetUsd, days }: SprintPlan,
    hired: ReadonlyMap<string, string> = new Map(),
  ): MadeSprint {
    // All ids exist before any card is saved, because `after` holds places in this list and may
    // point to a card further down.
    const cardIds = cards.map(() => newId())
    const sprint: Sprint = {
      id: newId(),
      goal,
      status: 'planning',
      createdAt: Date.now(),
      plannedBy: this.sync?.userId,
      days,
      budgetUsd,
      cardIds,
      burndown: [],
    }
    const unknown = new Set<string>()
    // A blank name means nobody was asked for, so it isn't reported. A name that finds no one
    // leaves the field empty and is reported once, however many cards have it.
    const place = (name: string | undefined, find: (name: string) => string | undefined) => {
      if (!name?.trim()) return undefined
      const found = find(name)
      if (!found) unknown.add(name)
      return found
    }
    for (const [index, card] of cards.entries()) {
      // Repeats, the card itself and places outside the list drop out. With three cards, `after:
      // [0, 0, 2, 7]` on the last one leaves just the first card's id.
      const blockedBy = unique(card.after ?? []).flatMap(other =>
        other === index ? [] : (cardIds[other] ?? []),
      )
      const patch: CardPatch = {
        ...workOf(card),
        id: cardIds[index],
        sprintId: sprint.id,
        assignee: place(card.assignee, name => assigneeNamed(this, name, hired)),
        reviewer: place(card.reviewer, name => reviewerNamed(this, name)),
        blockedBy: blockedBy.length ? blockedBy : undefined,
      }
      this.saveCard(patch, leadId)
    }
    this.sprints = [...this.sprints, sprint]
    this.saveSprints()
    this.addMessage(leadId, { kind: 'sprint', sprintId: sprint.id })
    const text = `${NOTICES[appView()].sprintPlan}: ${goal}`
    this.emit({ type: 'attention', agentId: leadId, reason: 'needs_you', text })
    return {
      sprint,
      unknown: [...unknown],
      usd: sum(cards.map(({ estimateUsd = 0 }) => estimateUsd)),
      mins: sum(cards.map(({ estimateMinutes = 0 }) => estimateMinutes)),
    }
  },

  /**
   * Puts a retro to the person, for the sprint closed here that has waited for one longest, since the lead is asked for
   * them in turn, or else for the last closed one. Gives that sprint, and the ids of the edits that are for no
   * specialist; nothing when no sprint is closed.
   */
  proposeRetro(
    this: Office,
    leadId: string,
    written: WrittenRetro,
  ): { readonly goal: string; readonly kept: number; readonly skipped: readonly string[] } | undefined {
    const closed = this.sprints.filter(({ status }) => status === 'closed')
    // Of running retros from times 100 and 200, the first call takes 100. That one is then
    // 'proposed' and no longer matches, so the next call takes 200.
    const [next] = closed
      .filter(({ id, retro }) => retro?.status === 'running' && this.state.closedSprints.has(id))
      .toSorted((a, b) => (a.retro?.at ?? 0) - (b.retro?.at ?? 0))
    const sprint = next ?? closed.at(-1)
    if (!sprint) return undefined
    const files = new Map(readAgentFiles(this.folder).map(file => [file.id, file]))
    // Without the lead's own file here, an edit to the lead's instructions ends up among the
    // skipped.
    files.delete(this.leadId)
    const agentEdits = written.agentEdits.flatMap(({ agentId, rationale, newInstructions }) => {
      const oldInstructions = files.get(agentId)?.instructions
      // Compared with undefined, since an agent whose instructions are empty can still be given
      // some. The old text is kept because applyRetroEdit refuses an edit once the file differs
      // from it.
      if (oldInstructions === undefined) return []
      return { agentId, rationale, oldInstructions, newInstructions: trimLessons(newInstructions.trim()) }
    })
    // The matched edits must come after the spread, or the lead's unmatched list would replace
    // them.
    const retro: Retro = { ...written, status: 'proposed', agentEdits, at: Date.now() }
    this.sprints = this.sprints.map(each => (each === sprint ? { ...sprint, retro } : each))
    this.saveSprints()
    this.addMessage(leadId, { kind: 'retro', sprintId: sprint.id })
    this.emit({ type: 'attention', agentId: leadId, reason: 'needs_you', text: `Retro: ${sprint.goal}` })
    const skipped = written.agentEdits.flatMap(({ agentId }) => (files.has(agentId) ? [] : agentId))
    return { goal: sprint.goal, kept: agentEdits.length, skipped }
  },
}

/**
 * With both a problem and a solution, the description is built from the sections, and the brief
 * stands in for a missing context. Otherwise the brief alone is the description. An estimate needs
 * one figure above zero: 0 dollars and 30 minutes is kept, 0 and 0 is none.
 */
const workOf = (card: PlannedCard): CardPatch => {
  const { title, brief = '', context, problem, solution, doneWhen, files, scope } = card
  const { difficulty, size, kind, sensitive, estimateUsd: usd, estimateMinutes: minutes } = card
  const sections = { problem, solution, doneWhen, files, scope }
  return {
    title,
    description: problem && solution ? briefFrom({ ...sections, context: context || brief }) : brief,
    ...sections,
    difficulty,
    size,
    kind,
    sensitive,
    estimate: usd || minutes ? { usd, minutes } : undefined,
  }
}

const THE_USER = ['me', 'user', 'the user', 'you']

/**
 * The order settles clashes: an agent just hired wins over one already here, and agents win over
 * words for the user and over people. The lead is left out, so its name doesn't match as an agent.
 */
const assigneeNamed = (
  office: Office,
  name: string,
  hired: ReadonlyMap<string, string>,
): string | undefined => {
  const isNamed = (other: string): boolean => sameName(other, name)
  const agents = [...office.agents.values()].map(({ info }) => info).filter(({ id }) => id !== office.leadId)
  return (
    [...hired].find(([hire]) => isNamed(hire))?.[1] ??
    agents.find(agent => isNamed(agent.id) || isNamed(agent.name))?.id ??
    (THE_USER.some(isNamed) ? 'me' : personNamed(office, name))
  )
}

/**
 * No single agent can be named as reviewer. A specialist's name gives undefined, unless a person
 * shares it, and so lands among the unknown names.
 */
const reviewerNamed = (office: Office, name: string): string | undefined =>
  sameName(name, 'agent') || sameName(name, 'reviewer') ? 'agent' : personNamed(office, name)

/**
 * The result carries the name as the office has it, not as the plan spelled it.
 */
const personNamed = (office: Office, name: string): string | undefined => {
  const person = office.people().find(each => sameName(each.name, name))
  return person && `person:${person.name}`
}
