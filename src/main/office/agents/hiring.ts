/** What the person's yes to a proposal does: the agents' files are written, and everybody concerned is told. */
import { REVIEWER_ID } from '../../../shared/agents/reviewer'
import type { AgentConfig } from '../../../shared/agents/agents'
import { isHire } from '../../../shared/agents/teamOrder'
import type { Proposal, ProposedArea, ProposedHire } from '../../../shared/agents/proposals'
import { messageOf } from '../../../shared/basics/messageOf'
import { andList, sameName } from '../../../shared/basics/words'
import type { FieldsOf } from '../../../shared/channels/actions'
import type { NewAgent } from '../../../shared/channels/team'
import { areasOf, withNewTeam } from '../../../shared/focused/areas'
import type { Area } from '../../../shared/focused/business'
import { welcomeLine } from '../../../shared/focused/welcome'
import { PERMISSION_MODES, type PermissionMode } from '../../../shared/permissions/permissions'
import { moveAgent } from '../../agents/agentFiles'
import { type Position, removeAgent, writeAgent } from '../../agents/newAgents'
import { rememberMode } from '../../files/project/folderTrust'
import { appView } from '../../basics/appView'
import { MOST_ROUTINES } from '../drive/routines'
import type { Office } from '../office'
import { isWholeSetup, namesOf } from './proposals'

/**
 * Turns an approved proposal into agents, teams and perhaps a sprint. `approveProposal` has
 * `writeHires` write the files first; `hireFor` picks the way for the proposal's kind, and each
 * way adds people through one `hire` callback that records them. What else should change comes
 * back as an outcome, applied only once the writing has succeeded. Then the hires are taken in and
 * started, and the proposer is told. If writing fails, the new agents are removed again and the
 * approval goes no further.
 */
type Decision = FieldsOf<'proposal_decision'>

type Hired = { readonly id: string; readonly name: string }

/** Writes one hire's file and gives its id. Without a position of its own it reports to the proposer. */
type Hire = (hire: ProposedHire, position?: Position, mode?: PermissionMode) => string

/** What an approval changes besides the files. Nothing of it counts before all of them are written. */
type Outcome = { readonly areas?: readonly Area[]; readonly decided?: Partial<Proposal> }

export const hiringMethods = {
  /**
   * Writes a new agent's file and gives its id. That is never the id of one who was let go, whose conversation, trust
   * and mode would come with it. Only the reviewer is always the same.
   */
  writeHire(this: Office, agent: NewAgent, position: Position = {}): string {
    this.needTeamFiles()
    const isRemembered = (id: string): boolean => id !== REVIEWER_ID && this.state.agents.has(id)
    const id = writeAgent(this.folder, agent, position, this.isShared(), isRemembered)
    // The mode is kept by id, and the id is known only once the file is written.
    rememberMode(this.folder, id, agent.permissionMode)
    return id
  },

  approveProposal(this: Office, proposed: Proposal, decision: Decision): void {
    const written = this.writeHires(proposed, decision)
    // Nothing was applied, and `writeHires` has already put the error in the proposer's chat.
    if (!written) return
    const { hired, areas, decided } = written
    const { kind, fromId, plan } = proposed
    // Approving a roster with everybody unticked counts as a no. With a plan it goes on, because
    // the sprint is still to be made.
    if (kind === 'roster' && !hired.length && !plan) return this.declineProposal(proposed)

    this.withdrawProposalNotice(proposed)
    const createdIds = hired.map(({ id }) => id)
    const proposal: Proposal = { ...proposed, ...decided, status: 'approved', createdIds }
    this.saveProposal(proposal)
    // The old teams are kept aside, as `tellEndedRoutines` runs after the new ones have replaced
    // them.
    const areasBefore = this.state.areas
    if (areas) this.state.areas = areas
    this.tellEndedRoutines(areasBefore)
    if (kind === 'setup') this.saveDrive({ setupAt: Date.now() })
    if (isWholeSetup(proposal)) this.supersedeSetupsBefore(proposal)
    // This must come before `startHire`, which returns without doing anything for an id that isn't
    // on the team yet.
    this.takeInChoice(createdIds)
    for (const id of createdIds) this.startHire(id)
    // With hires, `endPreparing` calls this when the wait for a hire's list is over. With nobody
    // hired there is no such wait, so it is called here.
    if (isWholeSetup(proposal) && !hired.length) this.planSetupSoon()
    if (plan) {
      // The map lets the plan's tasks find the new agents by name, now that they have ids. Of two
      // hires with the same name, the later one's id stays.
      const { sprint } = this.createSprintPlan(fromId, plan, new Map(hired.map(({ name, id }) => [name, id])))
      // A second save, since the sprint's id exists only now.
      this.saveProposal({ ...proposal, sprintId: sprint.id })
      if (decision.start) this.startSprint(sprint.id)
    }
    if (this.agents.has(fromId)) this.tellProposer(proposal, hired)
    if (kind === 'team') this.briefSubLead(proposal)
    // After a crash the card would wait again, and a second yes would hire everybody twice.
    this.persistNow()
  },

  /** Writes the files of all whom the person picked, or of none. */
  writeHires(
    this: Office,
    proposal: Proposal,
    decision: Decision,
  ): (Outcome & { readonly hired: readonly Hired[] }) | undefined {
    // Filled while the files are written, so the catch below knows whom to remove. If the third of
    // four fails, the first two are in here and are taken back.
    const hired: Hired[] = []
    const hire: Hire = ({ name, role, instructions }, position, permissionMode) => {
      const agent = { name, role, instructions, permissionMode }
      const id = this.writeHire(agent, { reportsTo: proposal.fromId, ...position })
      hired.push({ id, name: name.trim() })
      return id
    }
    try {
      return { ...hireFor(this, proposal, decision, hire), hired }
    } catch (error) {
      console.error("Couldn't write a new agent's file", error)
      const text = `Couldn't add them: ${messageOf(error)}`
      this.addMessage(proposal.fromId, { kind: 'note', tone: 'error', text })
      for (const { id } of hired) removeAgent(this.folder, id)
      return undefined
    }
  },

  tellProposer(this: Office, proposal: Proposal, hired: readonly Hired[]): void {
    const { fromId, areas = [] } = proposal
    // Counts the whole team and not just this proposal's hires: a setup that only moves people
    // hires nobody, yet the proposer isn't alone.
    const isAlone = this.hiresNow().length === 0
    const { shown, update } = approvalNotes(proposal, hired, isAlone)
    if (shown) this.addMessage(fromId, { kind: 'note', tone: 'info', text: shown })
    this.note(fromId, `[Team update] ${update}`)
    // The welcome is written once, for a whole setup in the simple view. One that exists is never
    // replaced.
    if (!isWholeSetup(proposal) || appView() !== 'simple' || this.state.welcome) return
    const text = welcomeLine(areas.map(nameOf), hired.map(nameOf), !isAlone)
    this.state.welcome = { text, at: Date.now() }
    this.driveChanged()
  },

  briefSubLead(this: Office, { fromId, brief, createdIds = [] }: Proposal): void {
    // The first id is the sub-lead's, because `hireFor` writes the lead of a team before its
    // members.
    const subLead = this.agents.get(createdIds[0] ?? '')
    if (!subLead) return
    const from = this.agents.get(fromId)?.info.name ?? 'the lead'
    const text = `${from} set up this team. Brief: ${brief || '(none)'}`
    this.addMessage(subLead.info.id, { kind: 'note', text })
    const prompt = [
      `${from} set up your team, and the user approved it. Your brief:`,
      brief || '(No brief given; ask the user what to focus on.)',
      'Start by proposing the first tasks for your specialists.',
    ].join('\n\n')
    this.enqueue(subLead, { prompt, source: 'update' })
  },

  /** The id of the team that an agent names, by its id or its name: "Sales", or "the Sales team" as it hears of it. */
  resolveArea(this: Office, reference: string | undefined): string | undefined {
    if (!reference?.trim()) return undefined
    // “the Sales team” becomes “Sales”. The `g` flag is needed to strip both ends in one call.
    const short = reference.trim().replace(/^the\s+|\s+team$/gi, '')
    const named = (called: string) =>
      this.state.areas.find(({ id, name }) => sameName(id, called) || sameName(name, called))
    // The full wording is tried first, so a team really called “Dream team” is found before one
    // called “Dream”.
    return (named(reference) ?? named(short))?.id
  },
}

const hireFor = (office: Office, proposal: Proposal, decision: Decision, hire: Hire): Outcome => {
  const { kind, agent, members } = proposal
  if (kind === 'setup') return hireForSetup(office, proposal, decision, hire)
  if (kind === 'roster') return hireFromRoster(office, proposal, decision, hire)
  if (kind === 'team') {
    // The lead goes first because the members need its id: their `reportsTo` replaces the default,
    // which is the proposer.
    const reportsTo = hire(agent, { lead: true })
    for (const member of members) hire(member, { reportsTo })
  } else hire(agent, {}, modeAt(decision, 0))
  return {}
}

const hireForSetup = (office: Office, proposal: Proposal, { option }: Decision, hire: Hire): Outcome => {
  const current = office.state.areas
  // Those who have left don't count, so a wanted hire with the name of one of them is hired anew
  // and not moved.
  const agents = [...office.agents.values()].filter(({ hasLeft }) => !hasLeft)
  const suggested = proposal.newTeam ? withNewTeam(current, proposal.newTeam) : (proposal.areas ?? [])
  // Option -1 keeps the teams but strips their hires, and 1 takes the second option's teams. No
  // option, or a number that matches none, falls back to the suggested teams.
  const chosen: readonly ProposedArea[] =
    option === WITHOUT_HIRES
      ? suggested.map(area => ({ ...area, hire: undefined }))
      : (proposal.options?.find((_, at) => at === option)?.areas ?? suggested)
  const hiredInto = agents.flatMap(({ config }) => config.area ?? [])
  // The loop below pairs `areas[at]` with `chosen[at]`, so this result has to keep the order of
  // `chosen`.
  const areas = areasOf(chosen, current, hiredInto)
  const moves = new Map<AgentConfig, Area>()
  for (const [at, { hire: wanted }] of chosen.entries()) {
    const area = areas[at]
    const known = wanted && agents.find(({ config }) => sameName(config.name, wanted.name))
    // Somebody already on the team under that name isn't hired a second time, only moved if need
    // be.
    if (wanted && !known) hire(wanted, { area: area?.id })
    // Agents who are away, who aren't hires or who are in the right team already stay where they
    // are.
    if (!area || !known || known.isAway || !isHire(known.config) || known.config.area === area.id) continue
    moves.set(known.config, area)
  }
  // `writeHire` does this for new agents, but a setup that only moves people never gets there.
  if (moves.size) office.needTeamFiles()
  // Files are moved after the loop, so a hire that fails to be written stops everything before
  // anybody has changed teams.
  for (const [{ file }, { id }] of moves) moveAgent(file, id)
  return { areas: withMovedJobs(areas, current, moves), decided: { areas: chosen } }
}

/** The new teams, where a standing job whose team ends goes along with whoever does it. */
const withMovedJobs = (
  areas: readonly Area[],
  current: readonly Area[],
  moves: ReadonlyMap<AgentConfig, Area>,
): readonly Area[] => {
  const ended = current.filter(({ id }) => !areas.some(area => area.id === id))
  const jobs = ended.flatMap(({ routines = [] }) => routines)
  return areas.map(area => {
    // Compared by identity, which works because `moves` holds the very objects of `areas`.
    const newcomers = [...moves].flatMap(([{ id }, to]) => (to === area ? id : []))
    const along = jobs.filter(({ hireId }) => newcomers.includes(hireId))
    if (!along.length) return area
    // The jobs that come along are added at the end and the cut keeps the end, so beyond the limit
    // the first of the team's own jobs drop out.
    return { ...area, routines: [...(area.routines ?? []), ...along].slice(-MOST_ROUTINES) }
  })
}

/** The option that takes the suggested teams and hires nobody. */
const WITHOUT_HIRES = -1

const hireFromRoster = (office: Office, { members }: Proposal, decision: Decision, hire: Hire): Outcome => {
  const picked: number[] = []
  let { areas } = office.state
  // The set keeps a member listed twice from being hired twice. No selection means everybody,
  // while an empty one means nobody.
  for (const at of new Set(decision.selected ?? members.keys())) {
    // An index such as 1.5, -1 or one past the end gives no member and is skipped.
    const member = Number.isInteger(at) ? members[at] : undefined
    if (!member) continue
    const area = office.resolveArea(member.area)
    const leadId = hire(member, { area }, modeAt(decision, at))
    // Works on a copy, so the office's teams stay as they are if a later file fails. If two
    // members lead the same team, the later one is kept; a lead whose team isn't found changes
    // none.
    if (member.leadsTeam) areas = areas.map(team => (team.id === area ? { ...team, leadId } : team))
    picked.push(at)
  }
  return { areas, decided: { picked } }
}

/** The mode that the person gave a member, when the view offers it. */
const modeAt = ({ modes }: Decision, at: number): PermissionMode | undefined => {
  // Searching the known modes turns any other value into undefined, which leaves the hire without
  // a mode of its own.
  const mode = PERMISSION_MODES.find(known => known === modes?.[at])
  return mode === 'bypassPermissions' && appView() === 'simple' ? undefined : mode
}

const nameOf = ({ name }: { readonly name: string }): string => name

/** What the proposer's chat shows of an approval, and what it hears at its next turn. */
const approvalNotes = (
  { id, kind, newTeam, areas = [] }: Proposal,
  hired: readonly Hired[],
  isAlone: boolean,
): { readonly shown?: string; readonly update: string } => {
  const added = andList(hired.map(nameOf))
  const names = hired.map(hire => `${hire.name} (id \`${hire.id}\`)`).join(', ')
  const andAdded = added && `, and added ${added}`
  // Checked before the kind, since a single new team can also come as a setup and would otherwise
  // be told as a setup of all the areas.
  if (newTeam) {
    const who = names ? `added ${names}` : 'no hire yet, you cover it for now'
    return {
      shown: `Set up the ${newTeam.name} team${andAdded}.`,
      update: `The owner said yes to your suggested ${newTeam.name} team (proposal ${id}); ${who}. Hand its jobs to it from now on.`,
    }
  }
  if (kind === 'setup') {
    // With no new names there are two cases: the proposer has no hires at all, or the setup made
    // do with those already here.
    const alone = isAlone ? 'no hires, you handle the work yourself for now' : 'nobody new was hired'
    const who = names ? `added ${names}` : alone
    return {
      shown: `Set up ${andList(areas.map(nameOf))}${andAdded}.`,
      update: `The owner approved the setup (proposal ${id}): areas ${namesOf(areas)}; ${who}.`,
    }
  }
  const [first] = hired
  // Reached, for example, by a roster with a plan and nobody picked. The chat shows nothing, but
  // the proposer still hears of the approval.
  if (!first) return { update: `The user approved proposal ${id}.` }
  const approved = `The user approved proposal ${id} and added ${names}.`
  return kind === 'team'
    ? {
        shown: `Added ${first.name}'s team: ${added}. ${first.name} has the brief and will report back.`,
        update: `${approved} ${first.name} has been sent the brief and will report back to you.`,
      }
    : {
        shown: `Added ${added} to the team.`,
        update: `${approved} They're on your team now and you can propose tasks for them.`,
      }
}
