/*
 * Draws a proposal in one of three shapes: an autopilot plan, a folded row or the open card. Both
 * answers go through `decide`, which hands an action with the proposal's id to `act`. The card
 * holds no status of its own: what it shows and whether it can still be answered follow from the
 * `proposal` it is given. While a proposal waits, one draft key ties the fold to the field in
 * which a team's brief is edited.
 */
import { useContext, useState } from 'react'
import type { Proposal, ProposedHire } from '../../../shared/agents/proposals'
import { OfficeContext } from '../../app/officeContext'
import { BriefField } from '../../board/brief/BriefField'
import { useCardOpen } from '../../board/cardMemory'
import { CardFold, CardRow } from '../../board/CardRow'
import { Markdown } from '../../markdown/Markdown'
import { visibleText } from '../../markdown/visibleText'
import { AutopilotPlan } from '../../autopilot/AutopilotPlan'
import { Button } from '../../ui/buttons/Button'
import { Chip } from '../../ui/signs/Chip'
import { Avatar } from '../Avatar'
import { type OnProposal, ProposalFrame, ProposalHead, STATUS_LOOK } from './ProposalFrame'
import { ProposalTldr } from './ProposalTldr'
import { furtherReason } from './tldr'

/**
 * Keyed by each kind of proposal, so a new kind doesn't compile until it has a title here.
 */
const PROPOSAL_TITLE: Readonly<Record<Proposal['kind'], string>> = {
  specialist: 'New specialist',
  roster: 'Recommended team',
  team: 'New sub-team',
  autopilot: 'Autopilot plan',
  setup: 'Proposed setup',
}

/** A change to the team that the lead proposes in its chat. The person decides here. */
export const ProposalCard = ({
  proposal,
  act,
  collapsible = false,
}: OnProposal & { readonly collapsible?: boolean }) => {
  // May be missing. An autopilot proposal then draws nothing, since its plan needs the office.
  const { office } = useContext(OfficeContext)
  const { id, kind, status, agent, members, brief } = proposal
  const reason = furtherReason(proposal)
  // The draft key is given just while the proposal waits, as the brief can be edited only then. It
  // has to be the key that `TeamBrief` gives its field. The hooks stay above the early returns
  // because React needs the same hooks in the same order on each render.
  const { open, toggle } = useCardOpen(id, collapsible, status === 'proposed' ? draftKey(id) : undefined)
  const title = PROPOSAL_TITLE[kind]
  const accept = kind === 'team' ? 'Create team' : 'Add'
  // Changes nothing here: the buttons go once the proposal comes in with a status other than
  // `proposed`.
  const decide = (approve: boolean): void => act({ type: 'proposal_decision', proposalId: id, approve })

  // Stands before the test for the fold, so an autopilot plan is drawn in full whatever `open`
  // says.
  if (kind === 'autopilot') {
    return (
      office && (
        <ProposalFrame {...{ title, status }}>
          <ProposalTldr proposal={proposal} />
          <AutopilotPlan {...{ proposal, office, act }} />
        </ProposalFrame>
      )
    )
  }
  // The folded row offers the same two answers, so a decision doesn't require unfolding the card
  // first.
  if (!open) {
    return (
      <ProposalFrame {...{ title, status }}>
        <div className="proposal-row">
          <CardRow
            lead={<span className="clip">{title}</span>}
            title={visibleText(agent.name)}
            status={STATUS_LOOK[status].words}
            tone={STATUS_LOOK[status].tone}
            onOpen={toggle}
            actions={
              status === 'proposed' && (
                <>
                  <Button kind="soft" size="small" icon="plus" label={accept} onClick={() => decide(true)} />
                  <Button size="small" icon="close" label="Decline" onClick={() => decide(false)} />
                </>
              )
            }
          />
        </div>
        <ProposalTldr proposal={proposal} />
      </ProposalFrame>
    )
  }
  // A setup lists no agents here; its summary names the areas instead. A team shows its leader
  // first, with the badge, and then its members. The other kinds that get this far show `agent`
  // alone.
  return (
    <ProposalFrame {...{ title, status }}>
      <ProposalHead {...{ title, status }}>{collapsible && <CardFold onClick={toggle} />}</ProposalHead>
      <ProposalTldr proposal={proposal} />
      {reason && <p className="proposal-reasoning">{visibleText(reason)}</p>}
      {kind !== 'setup' && (
        <ul className="proposal-hires">
          <ProposedAgent agent={agent} badge={kind === 'team' ? 'sub-lead' : undefined} />
          {kind === 'team' && members.map((member, at) => <ProposedAgent key={at} agent={member} />)}
        </ul>
      )}
      {kind === 'team' && brief && <TeamBrief {...{ proposal, act }} />}
      {status === 'proposed' && (
        <footer className="proposal-answers worded">
          <Button kind="primary" onClick={() => decide(true)}>
            {accept}
          </Button>
          <Button kind="quiet" onClick={() => decide(false)}>
            Decline
          </Button>
        </footer>
      )}
    </ProposalFrame>
  )
}

/**
 * Name and role are reduced to visible text, while the instructions are rendered as Markdown, and
 * only once unfolded.
 */
const ProposedAgent = ({
  agent,
  badge,
}: {
  readonly agent: ProposedHire
  readonly badge?: string | undefined
}) => {
  // Held per agent, so several can be unfolded at once. Folding the whole card removes the list
  // and with it this state.
  const [open, setOpen] = useState(false)
  const { name, role, instructions } = agent
  return (
    <li>
      <div className="proposal-hire">
        <Avatar agent={{ name }} size={22} />
        <span className="clip proposal-name">{visibleText(name)}</span>
        {badge && <Chip small>{badge}</Chip>}
        {role && <span className="clip muted proposal-role">{visibleText(role)}</span>}
        <Button kind="link" className="push small" aria-expanded={open} onClick={() => setOpen(!open)}>
          {open ? 'Hide' : 'Instructions'}
        </Button>
      </div>
      {open && (
        <div className="read proposal-instructions">
          <Markdown text={instructions} />
        </div>
      )}
    </li>
  )
}

/**
 * Gives "proposal:p" for the id "p". The card and its brief both build the key here, so the two
 * can't drift apart.
 */
const draftKey = (proposalId: string): string => `proposal:${proposalId}`

/**
 * Shows the brief from the proposal and sends an edited one off as an action of its own, apart
 * from the decision. Once the proposal is decided, the text can be read but no longer edited.
 */
const TeamBrief = ({ proposal: { id, status, brief = '' }, act }: OnProposal) => {
  // Held here rather than in the field, because the Edit link starts the editing and has to hide
  // while it lasts.
  const [editing, setEditing] = useState(false)
  const waits = status === 'proposed'
  return (
    <div className="proposal-part">
      <header className="proposal-head small">
        <h4 className="field-label">Brief</h4>
        {waits && !editing && (
          <Button kind="link" onClick={() => setEditing(true)}>
            Edit
          </Button>
        )}
      </header>
      <BriefField
        draftKey={draftKey(id)}
        text={brief}
        editable={waits}
        editing={editing}
        onEditingChange={setEditing}
        onSave={text => act({ type: 'proposal_brief', proposalId: id, brief: text })}
      />
    </div>
  )
}
