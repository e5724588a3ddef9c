/*
 * Shows the retro of a sprint and lets a person decide on the changes it proposes to agents'
 * instructions. RetroCard looks the sprint up in the office context and hands it to RetroView,
 * which the sprint bar's dialog also uses. RetroView gives each proposed change its own
 * RetroEditView, whose buttons send an action. The decision isn't kept here: a row shows it once
 * the sprint that comes in carries it.
 */
import { useContext, useState } from 'react'
import type { AgentInfo } from '../../../shared/agents/agents'
import { nameInId } from '../../../shared/agents/hires'
import { unique } from '../../../shared/basics/lists'
import type { OfficeAction } from '../../../shared/channels/actions'
import type { AgentEdit, Sprint } from '../../../shared/planning/sprints'
import { Avatar } from '../../agents/Avatar'
import { OfficeContext } from '../../app/officeContext'
import type { OfficeState } from '../../app/state/officeState'
import { DevOnly, useTerm } from '../../app/view'
import { visibleText } from '../../markdown/visibleText'
import { Button } from '../../ui/buttons/Button'
import { Chip } from '../../ui/signs/Chip'
import { LineDiff } from '../diffs/LineDiff'
import './sprints.css'

type Act = (action: OfficeAction) => void

/** A sprint's retro in the lead's chat. */
export const RetroCard = ({ sprintId }: { readonly sprintId: string }) => {
  const { office, act } = useContext(OfficeContext)
  // Only the id is handed in, so the card shows the sprint as it is at each render, not as it was
  // when the message was written.
  const sprint = office?.sprints.find(({ id }) => id === sprintId)
  // The card renders nothing, not even its frame, until the office and its action are there and
  // the sprint has a retro.
  if (!office || !act || !sprint?.retro) return null
  return (
    <section className="card retro-card">
      <RetroView {...{ sprint, office, act }} />
    </section>
  )
}

export type RetroViewProps = { readonly sprint: Sprint; readonly office: OfficeState; readonly act: Act }

/** What the lead made of a sprint, and the new instructions that it proposes. */
export const RetroView = ({ sprint: { id, goal, retro }, office, act }: RetroViewProps) => {
  // A hook, so it has to run before the early returns below.
  const term = useTerm()
  if (!retro) return null
  // While the retro runs, only this line shows. The findings and the proposed changes are read
  // just for the other statuses.
  if (retro.status === 'running')
    return <p className="muted">The lead is running the retro for “{visibleText(goal)}”…</p>
  const { summary, wentWell, wentBadly, agentEdits } = retro
  return (
    <div className="retro">
      <header>
        <p className="muted small">{term('retro')}</p>
        <h3>{visibleText(goal)}</h3>
      </header>
      <p className="read">{visibleText(summary)}</p>
      <div className="retro-columns">
        <Findings title="Went well" texts={wentWell} />
        <Findings title="Went badly" texts={wentBadly} />
      </div>
      <DevOnly feature="editInstructions">
        {agentEdits.map(edit => (
          <RetroEditView
            key={edit.agentId}
            {...{ edit, act }}
            sprintId={id}
            agent={office.agents.find(agent => agent.id === edit.agentId)}
          />
        ))}
        {!agentEdits.length && <p className="muted">No changes to anyone's instructions.</p>}
      </DevOnly>
    </div>
  )
}

/**
 * The text itself is the list key, and React needs keys to differ among siblings, so repeated
 * findings are dropped first.
 */
const Findings = ({ title, texts }: { readonly title: string; readonly texts: readonly string[] }) => (
  <section>
    <h4>{title}</h4>
    <ul className="read">
      {unique(texts).map(text => (
        <li key={text}>{visibleText(text)}</li>
      ))}
    </ul>
  </section>
)

type RetroEditViewProps = {
  readonly edit: AgentEdit
  readonly sprintId: string
  /** Absent once it has left the team. */
  readonly agent: AgentInfo | undefined
  readonly act: Act
}

/**
 * An agent that has left can't take new instructions, so Accept is disabled, but Decline still
 * works and clears the proposal. Once there is a decision, a chip replaces both buttons, and the
 * diff can still be opened.
 */
const RetroEditView = ({ edit, sprintId, agent, act }: RetroEditViewProps) => {
  const { agentId, decision, rationale, oldInstructions, newInstructions } = edit
  // Open at first for a change that awaits a decision and closed for one already decided. The
  // starting value counts only on the first render, so deciding doesn't fold the diff away under
  // the reader.
  const [open, setOpen] = useState(!decision)
  // The sprint and the agent together name the change, with no id of its own. The row's key is the
  // agent's id as well, so a retro should hold at most one change for each agent.
  const decide = (accept: boolean): void => act({ type: 'retro_decide', sprintId, agentId, accept })
  // An agent that is gone has no record to read the name from, so it is taken from the id.
  const name = agent?.name ?? nameInId(agentId)
  return (
    <section className="retro-edit" aria-label={name}>
      <header>
        {agent && <Avatar agent={agent} size={20} />}
        <h4 className="clip">{name}</h4>
        {decision ? (
          <Chip tone={decision === 'accepted' ? 'ok' : undefined}>
            {decision === 'accepted' ? 'Accepted' : 'Declined'}
          </Chip>
        ) : (
          <>
            <Button
              size="small"
              kind="soft"
              disabled={!agent}
              tip={agent ? undefined : "It isn't on the team any more"}
              onClick={() => decide(true)}
            >
              Accept
            </Button>
            <Button size="small" onClick={() => decide(false)}>
              Decline
            </Button>
          </>
        )}
        <Button kind="link" aria-expanded={open} onClick={() => setOpen(!open)}>
          {open ? 'Hide' : 'Diff'}
        </Button>
      </header>
      <p className="muted">{visibleText(rationale)}</p>
      {open && <LineDiff a={oldInstructions} b={newInstructions} />}
    </section>
  )
}
