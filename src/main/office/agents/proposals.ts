/** Proposals: nobody joins the team before the person has said yes to one. */
import { userInfo } from 'node:os'
import { withFirstName } from '../../../shared/agents/names'
import type { Proposal, ProposedHire } from '../../../shared/agents/proposals'
import { assertNever } from '../../../shared/basics/assertNever'
import { newId } from '../../../shared/basics/newId'
import { plural, sameName } from '../../../shared/basics/words'
import type { FieldsOf } from '../../../shared/channels/actions'
import type { NewMessage } from '../../../shared/chat/chat'
import type { Office } from '../office'

export const proposalsMethods = {
  /** Puts a proposal to the person. A roster replaces those of the same lead that still wait. */
  createProposal(this: Office, fields: Omit<Proposal, 'id' | 'status' | 'createdAt'>): Proposal {
    const proposal: Proposal = { ...fields, id: newId(), status: 'proposed', createdAt: Date.now() }
    const { id, kind, plan, fromId } = proposal
    if (kind === 'roster' && !plan) {
      for (const old of this.pendingRosters(fromId)) this.supersedeProposal({ ...old, supersededBy: id })
    }
    this.saveProposal(proposal)
    // Its agent is about to hear that the person has it, and won't make it again after a kill.
    this.persistNow()
    this.addMessage(fromId, messageOf(proposal))
    const text = noticeOf(proposal, this.managerName())
    this.emit({ type: 'attention', agentId: fromId, reason: 'needs_you', text, key: `proposal:${id}` })
    return proposal
  },

  /** Stores a proposal, new or changed, and tells the window. */
  saveProposal(this: Office, proposal: Proposal): void {
    const { proposals } = this.state
    const at = proposals.findLastIndex(({ id }) => id === proposal.id)
    this.state.proposals = at < 0 ? [...proposals, proposal] : proposals.with(at, proposal)
    this.emit({ type: 'proposal', proposal })
    this.persist()
  },

  /** A later proposal takes this one's place, so it can't be decided any more. */
  supersedeProposal(this: Office, proposal: Proposal): void {
    this.saveProposal({ ...proposal, status: 'superseded' })
    this.withdrawProposalNotice(proposal)
  },

  /** The drafts that led to a setup would hold up its week's plan, and a yes to one would undo its teams. */
  supersedeSetupsBefore(this: Office, { id }: Proposal): void {
    for (const earlier of this.state.proposals) {
      if (earlier.id === id) return
      if (earlier.status === 'proposed' && isWholeSetup(earlier)) this.supersedeProposal(earlier)
    }
  },

  /** Whoever is on the team isn't offered any more. A kickoff's cards for them find them there by their name. */
  supersedeHired(this: Office): void {
    for (const proposal of this.openProposals()) {
      const { kind, plan, agent, members } = proposal
      const offered = kind === 'specialist' ? [agent] : kind === 'roster' ? members : []
      const left = offered.filter(hire => !this.isHere(hire))
      if (left.length === offered.length) continue
      const [first] = left
      if (first ?? plan) this.saveProposal({ ...proposal, agent: first ?? agent, members: left })
      else this.supersedeProposal(proposal)
    }
  },

  /** Whether a proposed hire is on the team already. */
  isHere(this: Office, { name, role }: ProposedHire): boolean {
    return this.hiresNow().some(({ info }) => sameName(info.name, name) && sameName(info.role, role))
  },

  withdrawProposalNotice(this: Office, { id }: Proposal): void {
    this.emit({ type: 'attention_resolved', key: `proposal:${id}` })
  },

  /** The proposals that wait for the person, oldest first. */
  openProposals(this: Office): readonly Proposal[] {
    return this.state.proposals.filter(({ status }) => status === 'proposed')
  },

  /** A lead's recommendations that wait for the person. A kickoff is none. */
  pendingRosters(this: Office, leadId: string): readonly Proposal[] {
    return this.openProposals().filter(
      ({ kind, fromId, plan }) => kind === 'roster' && fromId === leadId && !plan,
    )
  },

  decideProposal(this: Office, decision: FieldsOf<'proposal_decision'>): void {
    const proposal = this.openProposals().find(({ id }) => id === decision.proposalId)
    if (!proposal) return
    if (decision.member !== undefined && proposal.kind === 'roster') {
      return this.decideOnMember(proposal, decision.member, decision.approve)
    }
    if (proposal.kind === 'autopilot') {
      this.withdrawProposalNotice(proposal)
      this.decideAutopilot(proposal, decision.approve)
    } else if (decision.approve) this.approveProposal(proposal, decision)
    else this.declineProposal(proposal)
  },

  /** Whoever is decided on leaves the roster, which goes on waiting for the others. */
  decideOnMember(this: Office, roster: Proposal, name: string, approve: boolean): void {
    const member = roster.members.find(hire => hire.name === name)
    if (!member) return
    const members = roster.members.filter(hire => hire !== member)
    const [next] = members
    const alone = { ...roster, agent: member, members: [member] }
    if (!next) {
      if (approve) this.approveProposal(alone, { proposalId: roster.id, approve })
      else this.declineProposal(alone)
    } else if (approve) {
      // The roster loses them once they have joined.
      const proposalId = newId()
      this.approveProposal({ ...alone, id: proposalId }, { proposalId, approve })
    } else {
      this.saveProposal({ ...roster, agent: next, members })
      this.note(roster.fromId, `The user declined adding ${name} (proposal ${roster.id}).`)
    }
  },

  declineProposal(this: Office, proposal: Proposal): void {
    this.withdrawProposalNotice(proposal)
    this.teamNotNow(proposal)
    this.saveProposal({ ...proposal, status: 'declined' })
    this.note(proposal.fromId, `The user declined proposal ${proposal.id} (${subjectOf(proposal)}).`)
  },

  /** A hire under a first name that isn't the team's, the owner's or that of one proposed with it. */
  firstNamed(this: Office, hire: ProposedHire, others: readonly ProposedHire[] = []): ProposedHire {
    if (!this.plans) return hire
    const taken = [...this.agents.values()].map(({ info }) => info.name)
    const avoid = [this.managerName(), loginName(), process.env.USER ?? ''].filter(Boolean)
    return withFirstName(hire, [...taken, ...others.map(({ name }) => name)], avoid, this.namesOnOffer())
  },

  /** Those who may join the team yet. A setup doesn't count: one that is drafted anew keeps its people. */
  namesOnOffer(this: Office): readonly string[] {
    return this.openProposals().flatMap(proposal =>
      isWholeSetup(proposal) ? [] : [proposal.agent, ...proposal.members].map(({ name }) => name),
    )
  },

  /** The same for hires proposed together: one after another, so that no two get the same free name. */
  allFirstNamed(this: Office, hires: readonly ProposedHire[]): readonly ProposedHire[] {
    const named = [...hires]
    for (const [at, hire] of hires.entries()) named[at] = this.firstNamed(hire, named.toSpliced(at, 1))
    return named
  },
}

/** Whether it says what all the teams are. A suggested team only adds one. */
export const isWholeSetup = ({ kind, newTeam }: Proposal): boolean => kind === 'setup' && !newTeam

const messageOf = ({ id, inSidebar, newTeam, members }: Proposal): NewMessage => {
  if (inSidebar) {
    const text = `Suggested ${plural(members.length, 'specialist')}. Pick who to add in the sidebar.`
    return { kind: 'note', text }
  }
  return newTeam
    ? { kind: 'note', tone: 'info', text: `Suggested a ${newTeam.name} team. It's in Needs you.` }
    : { kind: 'proposal', proposalId: id }
}

/** "Ada, Ben, Cleo". */
export const namesOf = (named: readonly { readonly name: string }[]): string =>
  named.map(({ name }) => name).join(', ')

const noticeOf = (
  { kind, newTeam, areas = [], autopilot, agent, members }: Proposal,
  manager: string,
): string => {
  switch (kind) {
    case 'setup':
      return newTeam ? `${manager} suggests a ${newTeam.name} team` : `Proposed setup: ${namesOf(areas)}`
    case 'autopilot':
      return autopilot?.changes ? 'Autopilot re-plan' : 'Autopilot plan'
    case 'team':
      return `New team: ${agent.name} + ${members.length}`
    case 'roster':
      return `Recommended team: ${namesOf(members)}`
    case 'specialist':
      return `New specialist: ${agent.name}`
    default:
      return assertNever(kind)
  }
}

const subjectOf = ({ kind, agent }: Proposal): string => {
  if (kind === 'setup') return 'the proposed setup'
  if (kind === 'roster') return 'the recommended team'
  return kind === 'team' ? `adding ${agent.name}'s team` : `adding ${agent.name}`
}

const loginName = (): string => {
  try {
    return userInfo().username
  } catch {
    return '' // An account that the system has no entry for has no name to avoid.
  }
}
