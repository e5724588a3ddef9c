/** The tools by which the project's lead grows the team. They only propose: the person decides. */
import { z } from 'zod'
import { instructed } from '../../../shared/agents/hireInstructions'
import type { ProposedArea, ProposedHire, SetupOption } from '../../../shared/agents/proposals'
import { andList, sameName } from '../../../shared/basics/words'
import { areasOf } from '../../../shared/focused/areas'
import { appView } from '../../basics/appView'
import { namesOf } from '../agents/proposals'
import type { Office } from '../office'
import { maybeText, type NewAgentFields, texts } from './inputs'
import { defineTool, inFocusedView, type Tool } from './tool'

/**
 * Three of the tools are built on each call, because how they ask for a new agent depends on the
 * view. The other two are constants: they use areaHire, which is worded for people, and are
 * offered in the Focused view alone.
 */
export const growthTools = (newAgent: NewAgentFields): readonly Tool[] => [
  recommendTeam(newAgent),
  proposeSetup,
  suggestTeam,
  proposeSpecialist(newAgent),
  proposeTeam(newAgent),
]

const WAITING = "Waiting for the user's approval; carry on with the conversation."
/**
 * Put into the descriptions of both propose_setup and suggest_team, so that a hire has to meet the
 * same bar in either.
 */
const EARNED = 'it keeps coming back, is narrow enough to own, and can be checked'

/**
 * These three texts describe the same duties in two schemas: optional in specialist, required in
 * areaHire.
 */
const RESPONSIBILITIES = 'What this person owns, in one plain sentence'
const SCOPE = "What this person won't touch, in one plain sentence"
const CHECK = 'Who looks at their work before it counts as done, e.g. "I read each one against the brief"'

/** What the user sees of somebody whom they are to add. */
const specialist = (newAgent: NewAgentFields) => ({
  ...newAgent,
  why: z.string().describe('One line on how this specialist would help this project'),
  area: maybeText('The area (its name) this person works in, when the business has areas'),
  leadsTeam: z
    .boolean()
    .optional()
    .describe(
      "Only if this person should take over as their area's team lead. A team with no lead gets its first hire as lead anyway.",
    ),
  responsibilities: maybeText(RESPONSIBILITIES),
  scope: maybeText(SCOPE),
  check: maybeText(CHECK),
})

/**
 * One duty is enough to have the instructions worked over by instructed. Without any, or with
 * empty texts, the member comes back unchanged, with the instructions the agent wrote.
 */
const withDuties = (member: ProposedHire): ProposedHire =>
  member.responsibilities || member.scope || member.check ? instructed(member) : member

const recommendTeam = (newAgent: NewAgentFields): Tool =>
  defineTool({
    name: 'recommend_team',
    description:
      'Recommend several specialists at once, e.g. for a new project. The user sees one card and picks which to add.',
    alwaysLoad: true,
    input: {
      members: z
        .array(z.object(specialist(newAgent)))
        .min(1)
        .max(8)
        .describe('The recommended specialists'),
      reasoning: z.string().describe('One or two sentences on why these roles'),
    },
    run: ({ office, agent }, { members: given, reasoning }) => {
      const fromId = agent.info.id
      // Read before the new card is filed. Afterwards the new card could be among the pending
      // ones, and the reply would say that it replaces itself.
      const earlier = office.pendingRosters(fromId).map(({ id }) => id)
      // Keeps the first member of each name. For Maya, Ben and Maya again, the third finds index 0
      // instead of its own 2 and is dropped.
      const distinct = given.filter(
        (member, at) => given.findIndex(({ name }) => sameName(name, member.name)) === at,
      )
      // Naming takes the whole list at once in the simple view, and the duties are added last, so
      // that instructed works on the member under the name it will really have.
      const members = (appView() === 'simple' ? office.allFirstNamed(distinct) : distinct).map(withDuties)
      // The sidebar mark is set just for a quiet agent; otherwise the field is missing, not false.
      const id = fileRoster(office, members, { fromId, reasoning, ...(agent.quiet && { inSidebar: true }) })
      const replaces = earlier.length
        ? ` It replaces the earlier card (${earlier.join(', ')}), which can no longer be accepted.`
        : ''
      return {
        text: `Recommended ${namesOf(members)} (proposal ${id}).${replaces} The user picks which to add; carry on with the conversation.`,
      }
    },
  })

/**
 * A proposal needs one agent besides its members, so the first member also fills that place.
 * NOBODY covers an empty list, which the callers don't aim for: recommend_team asks for at least
 * one member and propose_specialist adds its hire.
 */
const fileRoster = (
  office: Office,
  members: readonly ProposedHire[],
  fields: { readonly fromId: string; readonly reasoning?: string; readonly inSidebar?: boolean },
): string => office.createProposal({ kind: 'roster', agent: members[0] ?? NOBODY, members, ...fields }).id

/**
 * A filler for proposals whose agent field has nobody to hold. propose_setup copies it under the
 * name "Setup" when no area has a hire.
 */
const NOBODY: ProposedHire = { name: '', role: '', instructions: '' }

/**
 * Has no instructions field, unlike newAgent. In a setup, tidyAreas adds an empty one and lets
 * instructed fill it from the duties, which is why all three duties are required here.
 */
const areaHire = z.object({
  name: z
    .string()
    .describe(
      "A human first name, e.g. Maya. Short, varied, easy to tell apart from the rest of the team; never the owner's or the manager's name, never two alike in one business.",
    ),
  role: z.string().describe('A short job title, two to four words. What they own goes in responsibilities.'),
  why: z.string().describe('One plain sentence on why this business needs them now'),
  responsibilities: z.string().describe(RESPONSIBILITIES),
  scope: z.string().describe(SCOPE),
  check: z.string().describe(CHECK),
})

/**
 * The suggested setup and each of the other options go through this same schema, so every setup
 * has two to five areas.
 */
const areaList = z
  .array(
    z.object({
      name: z.string().describe('Short plain name, e.g. Outreach, Client work'),
      covers: z.string().describe('One sentence on what this area covers'),
      items: texts
        .optional()
        .describe(
          'The actual names the owner gave (e.g. their five clients by name), never field names. Put a list on the one area that works through it, not on every area. Leave out when the owner named none.',
        ),
      knows: maybeText('A few plain sentences: what this team needs to know, from the interview'),
      hire: areaHire.optional().describe("Only if this area has earned a hire. Most areas won't."),
    }),
  )
  .min(2)
  .max(5)

const proposeSetup = defineTool({
  name: 'propose_setup',
  description: `Propose how this business is set up: two to five areas (the main kinds of work), each with what the team there needs to know, and a hire only where one has earned its place (${EARNED}). \`areas\` is the setup you suggest. In the first conversation also offer up to two other setups in \`options\` (e.g. "A full team", one hire per area). The owner picks one of the cards, and the app adds a "Just a manager" card (your areas, no hires) by itself. Call it once in the first conversation, right after your playback. To change the areas later, call it again with the full list: accepting replaces the area list and keeps the people. An area that only gets another name keeps its \`covers\` word for word, and so its people and standing jobs.`,
  alwaysLoad: true,
  offered: inFocusedView,
  input: {
    areas: areaList.describe('The setup you suggest'),
    label: maybeText('A short name for the setup you suggest, e.g. "Manager and one hire"'),
    options: z
      .array(
        z.object({
          label: z.string().describe('A short name, e.g. "A full team"'),
          line: maybeText('One plain sentence on what this setup means for the owner'),
          areas: areaList,
        }),
      )
      .max(2)
      .optional()
      .describe(
        'Other setups to offer beside yours, usually "A full team" with one hire per area: the same areas, different hires. Leave out after the first conversation.',
      ),
    reasoning: z.string().describe('One or two plain sentences on why this setup'),
  },
  run: ({ office, agent }, input) => {
    // Each setup is tidied on its own, so the hires of one option are named without regard to
    // those of another. That fits, as the owner accepts one of them.
    const areas = tidyAreas(office, input.areas)
    const others = (input.options ?? []).map(({ label, line, areas: offered }): SetupOption => ({
      label: label.trim(),
      ...(line?.trim() && { line: line.trim() }),
      areas: tidyAreas(office, offered),
    }))
    // The suggested setup stands first in the options. The fallback uses || and not ??, so a label
    // of nothing but spaces becomes "Suggested" too.
    const options = [{ label: input.label?.trim() || 'Suggested', areas }, ...others]
    // Areas without a hire drop out. The hires of the other options are not counted, so the reply
    // below speaks of the suggested setup alone.
    const hires = areas.flatMap(({ hire }) => hire ?? [])
    // The suggested areas are given twice when there are alternatives: as areas, and again as the
    // first option. With no alternatives, options is left out and areas is all there is.
    const { id } = office.createProposal({
      kind: 'setup',
      fromId: agent.info.id,
      agent: hires[0] ?? { ...NOBODY, name: 'Setup' },
      members: [],
      areas,
      ...(others.length && { options }),
      reasoning: input.reasoning,
    })
    const toHire = hires.length
      ? `with ${hires.map(({ name }) => name).join(' and ')} to hire`
      : 'and no hires'
    // The count includes the suggested setup: with one alternative the reply says "Offered 2
    // setups".
    const offered = others.length ? `Offered ${options.length} setups to pick from. ` : ''
    const alone = hires.length ? '' : `, and say "I'll handle the rest myself for now"`
    return {
      text: `Proposed the setup (proposal ${id}): ${namesOf(areas)}, ${toHire}. ${offered}The owner picks it on screen or in Needs you. Tell them in one line that it's waiting for them${alone}.${endedText(office, areas)}`,
    }
  },
})

/** What a later setup would take away. The owner sees only the teams that it lists. */
const endedText = (office: Office, areas: readonly ProposedArea[]): string => {
  const current = office.state.areas
  // The ids that the proposed list would keep, as areasOf matches it with the current teams. A
  // renamed team is not reported as ended as long as areasOf gives it its old id.
  const kept = new Set(areasOf(areas, current, []).map(({ id }) => id))
  const hires = office.hiresNow().map(({ info }) => info)
  // Hires whose name stands under some proposed area, so they have a place after the change.
  // Everybody else stays where they are now, and loses their team if that one goes.
  const moving = hires.filter(({ name }) => areas.some(({ hire }) => hire && sameName(hire.name, name)))
  const staying = hires.filter(hire => !moving.includes(hire))
  // A dropped team is worth a warning when it would take something away: somebody staying in it,
  // or a standing job that doesn't belong to a mover. If Maya is alone in Outreach, owns its jobs
  // and is named under Sales, dropping Outreach is fine. If Ben is in it too and not named
  // anywhere, it is reported.
  const ended = current.filter(({ id, routines = [] }) => {
    const hasJobs = routines.some(({ hireId }) => !moving.some(hire => hire.id === hireId))
    return !kept.has(id) && (hasJobs || staying.some(({ area }) => area === id))
  })
  if (!ended.length) return ''
  // Just the people of the reported teams, for the sentence about who would be left without one. A
  // team that is reported for its jobs alone adds no names.
  const teamless = staying.filter(({ area }) => ended.some(({ id }) => id === area))
  const people = teamless.length ? `, and leave ${andList(teamless.map(({ name }) => name))} without one` : ''
  return ` It would end a team that has people or standing jobs: ${namesOf(ended)}${people}. Unless the owner wants that, call this again with that team, or name whoever changes teams as their new area's \`hire\`.`
}

const tidyAreas = (office: Office, areas: z.output<typeof areaList>): readonly ProposedArea[] => {
  // One entry per hire, not per area, so positions in this list are not positions in areas. The
  // names are then chosen for all hires together, and the result has to keep this order for the
  // matching below.
  const given = areas.flatMap(({ hire }) => (hire ? { ...hire, instructions: '' } : []))
  // The full list names those who are there already. Under another name they would be hired a second time.
  const hires = office
    .allFirstNamed(given)
    .map((named, at) => (given[at] && office.isHere(given[at]) ? given[at] : named))
  return areas.map(area => {
    // Blank entries go, and a list with nothing left is omitted altogether, as is knows when it is
    // blank.
    const items = area.items?.map(item => item.trim()).filter(Boolean)
    const knows = area.knows?.trim()
    // Takes the named hires off the front in the order of the areas, and the check on area.hire
    // keeps both in step. With no hire in the first area, Maya in the second and Ben in the third,
    // the queue is Maya, Ben, and the first area takes nobody. Without the check it would get
    // Maya.
    const hire = area.hire && hires.shift()
    return {
      name: area.name.trim(),
      covers: area.covers.trim(),
      ...(items?.length && { items }),
      ...(knows && { knows }),
      ...(hire && { hire: instructed(hire) }),
    }
  })
}

const suggestTeam = defineTool({
  name: 'suggest_team',
  description:
    'Suggest one new team to the owner, when the same kind of job keeps landing with no team, or one team lead is carrying two clearly different kinds of work. The owner sees it in Needs you ("<your name> suggests a Marketing team") with Set it up and Not now. Set it up adds the team (and the first hire, if you name one) and keeps every other team and person. Never suggest a team that exists, or one the owner said Not now to in the last two weeks. One at a time.',
  alwaysLoad: true,
  offered: inFocusedView,
  input: {
    name: z.string().describe("The team's short plain name, e.g. Marketing"),
    covers: z.string().describe('One sentence on what this team covers'),
    why: z.string().describe("One plain sentence on why now, from what you've seen in this business"),
    firstHire: areaHire
      .optional()
      .describe(`Only if this team has earned a hire now (${EARNED}). Most won't.`),
  },
  // Passed on as the agent sent it, without the tidying a setup gets. The reply comes from
  // office.suggestTeam as well.
  run: ({ office, agent }, team) => office.suggestTeam(agent.info.id, team),
})

/**
 * The optional why has to stand after the spread of specialist, since the later key wins. The
 * other way round the agent would be forced to give a reason.
 */
const proposeSpecialist = (newAgent: NewAgentFields): Tool =>
  defineTool({
    name: 'propose_specialist',
    description:
      'Propose adding one new specialist to your team, when no one on it fits the work. The user approves it in the app.',
    alwaysLoad: true,
    input: {
      ...specialist(newAgent),
      why: maybeText('One line on how this specialist would help this project'),
    },
    run: ({ office, agent }, given) => {
      const fromId = agent.info.id
      // The latest card of this agent that still waits. If there is one, the new hire joins it, so
      // the user decides on one card instead of several.
      const waiting = office.pendingRosters(fromId).at(-1)
      // In the simple view the naming is also told who is already on the waiting card, people who
      // are not on the team yet.
      const hire = withDuties(appView() === 'simple' ? office.firstNamed(given, waiting?.members) : given)
      // With no card waiting, the proposal is of kind "specialist": the hire stands in agent and
      // members is empty, unlike a roster, where the first member stands in both.
      if (!waiting) {
        const { id } = office.createProposal({ kind: 'specialist', fromId, agent: hire, members: [] })
        return { text: `Proposed adding ${hire.name} (proposal ${id}). ${WAITING}` }
      }
      // Somebody of the same name is replaced, not doubled, and moves to the end. Maya and Ben
      // waiting plus a new Maya gives Ben, Maya.
      const members = [...waiting.members.filter(({ name }) => !sameName(name, hire.name)), hire]
      // The new card takes over the reasoning and the place of the one it replaces, so adding a
      // person doesn't move it out of the sidebar or lose why the team was recommended.
      const { reasoning, inSidebar } = waiting
      const id = fileRoster(office, members, { fromId, reasoning, inSidebar })
      return {
        text: `A team card was still waiting, so ${hire.name} joined it: one new card (proposal ${id}) holds ${namesOf(members)} and replaces the earlier one. Tell the user in one line which roles the card holds.`,
      }
    },
  })

const proposeTeam = (newAgent: NewAgentFields): Tool =>
  defineTool({
    name: 'propose_team',
    description:
      'Propose a sub-lead with its own team of specialists, for work broad enough to need several people over many tasks (a launch, a research program, a rebuild). The sub-lead runs it and reports back to you. The user approves it in the app.',
    alwaysLoad: true,
    input: {
      lead: z.object(newAgent).describe('The sub-lead who will run this work'),
      members: z.array(z.object(newAgent)).min(1).max(6).describe('The specialists the sub-lead needs'),
      brief: z
        .string()
        .describe('What the sub-lead should get done: goal, context, constraints, what done looks like'),
    },
    // Lead and members are passed on as given, with no withDuties, because the plain newAgent
    // fields hold no duties: all that these people are told is in their instructions.
    run: ({ office, agent }, { lead, members, brief }) => {
      const { id } = office.createProposal({
        kind: 'team',
        fromId: agent.info.id,
        agent: lead,
        members,
        brief,
      })
      return { text: `Proposed ${lead.name}'s team with ${namesOf(members)} (proposal ${id}). ${WAITING}` }
    },
  })
