/*
 * Flattens the model tables of all projects' offices into one list of rows and hands it to
 * UsageTable, with the agent's name looked up and the rates and costs already written as text.
 */
import { useState } from 'react'
import type { AppState } from '../../app/state/officeState'
import { PrefGroup } from '../../ui/fields/PrefGroup'
import { usd } from './figures'
import { UsageTable } from './UsageTable'

/** The models that cards started on, and how far those brought them; as it was when this first showed. */
export const StartingModels = ({ state }: { readonly state: AppState }) => {
  // The function runs on mount alone. Worked out in the body instead, the rows would follow later
  // changes of state.
  const [rows] = useState(() =>
    state.projects.flatMap(({ id, name }) => {
      // A project without an office or a model table adds no rows, and an agent that isn't listed
      // shows by its id.
      const { agents = [], modelTable = [] } = state.offices[id] ?? {}
      return modelTable.map(({ agentId, difficulty, model, cards, passRate, avgCost }) => [
        name,
        agents.find(agent => agent.id === agentId)?.name ?? agentId,
        difficulty,
        model,
        cards,
        `${Math.round(passRate * 100)}%`,
        usd(avgCost),
      ])
    }),
  )
  return (
    <PrefGroup
      title="Starting models"
      hint="Finished cards on the model ladder, by agent and difficulty. Model is where the latest card started; a pass is no move up, with checks green the first time where there are checks."
    >
      <UsageTable
        columns={['Project', 'Agent', 'Difficulty', 'Model', 'Cards', 'Pass rate', 'Avg cost']}
        words={4}
        rows={rows}
        none="No finished cards on the model ladder yet."
      />
    </PrefGroup>
  )
}
