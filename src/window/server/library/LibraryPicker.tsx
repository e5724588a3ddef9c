/*
 * Offers the team's shared agents as a short list with a button each, to add one to a given
 * project. A click asks for consent where the agent's mode needs it, then adds the agent, and
 * either tells the parent or reads the list again.
 */
import { useState } from 'react'
import type { LibraryAgent } from '../../../shared/server/teamServer'
import { api } from '../../app/state/api'
import { useLive } from '../../app/state/useLive'
import { useAttempt } from '../../settings/useAttempt'
import { Button } from '../../ui/buttons/Button'
import { addFromLibrary, mayJoin } from './addFromLibrary'
import { LibraryRow } from './LibraryRow'

type LibraryPickerProps = {
  readonly projectId: string
  readonly teamId: string
  readonly onAdded: () => void
}

/** Adds one of the agents that a team shares to a project. */
export const LibraryPicker = ({ projectId, teamId, onAdded }: LibraryPickerProps) => {
  const { value: agents, error, refresh } = useLive(api.library, teamId)
  const { running, note, attempt } = useAttempt()
  // Which row was clicked last. It isn't cleared afterwards, so it means something only together
  // with `running`.
  const [adding, setAdding] = useState<string>()

  const add = async (agent: LibraryAgent): Promise<void> => {
    // Comes before the row is marked, so a person who says no leaves nothing to undo.
    if (!(await mayJoin(agent))) return
    setAdding(agent.id)
    const isAdded = await attempt('Adding…', () => addFromLibrary(projectId, agent))
    // What follows a success is up to the parent; a failure keeps the list here and renews it, as
    // the row may have been out of date.
    if (isAdded) onAdded()
    else await refresh()
  }
  // The outcome of the person's own click goes before a failure to read the list.
  const problem = note?.text ?? error
  return (
    <>
      {!agents && !error && <p className="muted">Loading your team's library…</p>}
      {agents?.length === 0 && (
        <p className="muted">Your team's library is empty. Share an agent from its ⋯ menu.</p>
      )}
      {agents && agents.length > 0 && (
        <ul className="library-list">
          {agents.map(agent => {
            // With agents A and B and a click on A, A's button is busy and shows the progress
            // text, while B's is just disabled.
            const isAdding = running !== undefined && adding === agent.id
            return (
              <LibraryRow key={agent.id} agent={agent} size={26}>
                <Button
                  kind="soft"
                  size="small"
                  busy={isAdding}
                  disabled={running !== undefined && !isAdding}
                  onClick={() => void add(agent)}
                >
                  {isAdding ? running : 'Add to project'}
                </Button>
              </LibraryRow>
            )
          })}
        </ul>
      )}
      {problem && (
        <p className="field-note field-problem" role="alert">
          {problem}
        </p>
      )}
    </>
  )
}
