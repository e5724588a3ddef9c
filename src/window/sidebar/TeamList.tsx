/*
 * Lays out one project's agents as rows that can be dragged. A single saved order per project
 * ranks the rows of all groups: reportsOf sorts by it, useRowDrag gets it with its setter, and a
 * new order draws the groups again. Other orchestrators stand above the Team heading and can't be
 * dragged. At the foot, new agents come by a dialog or by asking the lead for suggestions, and
 * whyNoRecommendation decides whether that second way is open.
 */
import { useState } from 'react'
import type { AgentInfo } from '../../shared/agents/agents'
import { Button } from '../ui/buttons/Button'
import { AgentRow } from './AgentRow'
import { reportsOf, useRowOrder } from './rowOrder'
import type { SidebarParts } from './Sidebar'
import { useAgentTasks } from './trays/useAgentTasks'
import { useRowDrag } from './useRowDrag'

/** The team in the Advanced view: specialists, then team leads with their own people. */
export const TeamList = (parts: SidebarParts) => {
  const { project, office, lead } = parts
  const [order, setOrder] = useRowOrder(project.id)
  // Closes over the current order, so the lead's group and the nested groups are sorted by the
  // same list.
  const reportsTo = (id: string): readonly AgentInfo[] => reportsOf(office.agents, id, order)
  const tasks = useAgentTasks(office)
  const drag = useRowDrag(order, setOrder)
  const reports = lead ? reportsTo(lead.id) : []
  // A drag needs the ids of the whole group as it stands now. Specialists and sub-leads are drawn
  // apart but share the group of reports, so both pass the same ids.
  const groupOf = (group: readonly AgentInfo[]): readonly string[] => group.map(({ id }) => id)

  return (
    <>
      {office.agents
        .filter(agent => agent.orchestrator && agent !== lead)
        .map(agent => (
          <AgentRow key={agent.id} {...{ parts, tasks }} agent={agent} />
        ))}
      <h2 className="sidebar-label" data-tour="team">
        Team
      </h2>
      {reports
        .filter(agent => !agent.lead)
        .map(agent => (
          <div key={agent.id} {...drag(agent.id, groupOf(reports))}>
            <AgentRow {...{ parts, tasks }} agent={agent} />
          </div>
        ))}
      {reports
        .filter(agent => agent.lead)
        .map(subLead => {
          const people = reportsTo(subLead.id)
          return (
            <div key={subLead.id} {...drag(subLead.id, groupOf(reports))}>
              <AgentRow {...{ parts, tasks }} agent={subLead} />
              <div className="sidebar-nested">
                {people.map(agent => (
                  <div key={agent.id} {...drag(agent.id, groupOf(people))}>
                    <AgentRow {...{ parts, tasks }} agent={agent} nested />
                  </div>
                ))}
              </div>
            </div>
          )
        })}
      <AddSpecialist {...parts} />
    </>
  )
}

/** The ways to one more agent. */
const AddSpecialist = (parts: SidebarParts) => {
  const { lead, act, openDialog } = parts
  // The lead may still be at work on something else, or wait for an answer.
  const [isAsked, setAsked] = useState(false)
  // Without a lead both halves are false, so a missing lead never counts as free.
  const isFree = lead?.status === 'idle' || lead?.recommending !== undefined
  // Setting state while drawing makes React draw again at once. The condition is false the second
  // time, so it doesn't loop.
  if (isAsked && isFree) setAsked(false)
  const reason =
    whyNoRecommendation(parts) ?? (isAsked ? `${lead?.name} looks for roles after this` : undefined)
  return (
    <div className="sidebar-label">
      <h2>Add specialist</h2>
      <Button icon="plus" size="small" label="Add a specialist" onClick={() => openDialog({ kind: 'add' })} />
      <Button
        icon="spark"
        size="small"
        label="Recommend specialists"
        tip={reason ?? 'Ask the lead to review the project and suggest roles the team is missing'}
        disabled={reason !== undefined}
        onClick={() => {
          if (!lead) return
          // Only a busy lead needs the note that the request is queued. For a free one this stays
          // false, and the state of the office speaks for itself.
          setAsked(!isFree)
          act({ type: 'recommend_team', agentId: lead.id, sidebar: true })
        }}
      />
    </div>
  )
}

/** Why the lead can't be asked for specialists now. */
const whyNoRecommendation = ({ lead, office }: SidebarParts): string | undefined => {
  if (!lead) return 'Add a lead first'
  if (lead.recommending) return `${lead.name} is looking for roles…`
  const hasSuggested = office.proposals.some(
    ({ kind, status, fromId }) => kind === 'roster' && status === 'proposed' && fromId === lead.id,
  )
  if (hasSuggested) return `${lead.name} has suggestions waiting below`
  // The order is left empty because only the number of reports matters here.
  const isAlone = reportsOf(office.agents, lead.id, []).length === 0
  return isAlone && !office.messages[lead.id]?.length
    ? `Chat with ${lead.name} to plan the first team`
    : undefined
}
