/*
 * Lists the agents that a team shares, lets the person search them, add one to a project, or
 * remove one that they can edit. The list comes from a live read, and the search narrows it in the
 * window without asking again. Adding and removing both go through one shared attempt, whose
 * progress and outcome stand below the list, and while it runs the controls of the rows are
 * disabled.
 */
import { useState } from 'react'
import type { Project } from '../../../shared/app/projects'
import { dotted } from '../../../shared/basics/words'
import type { LibraryAgent } from '../../../shared/server/teamServer'
import { api } from '../../app/state/api'
import { useLive } from '../../app/state/useLive'
import { AttemptNote } from '../../settings/AttemptNote'
import { useAttempt } from '../../settings/useAttempt'
import { askFirst } from '../../ui/overlays/askFirst'
import { Banner } from '../../ui/Banner'
import { Button } from '../../ui/buttons/Button'
import { LoadingLine } from '../../ui/signs/Loading'
import { PrefGroup } from '../../ui/fields/PrefGroup'
import { Select } from '../../ui/fields/Select'
import { SearchField } from '../../ui/fields/TextField'
import { addFromLibrary, mayJoin } from './addFromLibrary'
import { LibraryRow } from './LibraryRow'

type LibraryProps = {
  readonly teamId: string
  /** All of the app's: an agent can be added to any. */
  readonly projects: readonly Project[]
}

/** The agents that a team shares. */
export const Library = ({ teamId, projects }: LibraryProps) => {
  const { value: agents, error, refresh } = useLive(api.library, teamId)
  // While an attempt runs, `running` holds its progress text, otherwise it is undefined; the rows
  // test for undefined and not for an empty text. The note is also compared with the list's error,
  // so that the same text isn't shown twice.
  const { running, note, attempt } = useAttempt()
  const [search, setSearch] = useState('')
  const wanted = search.toLowerCase()
  // Stays undefined until the agents are there, which keeps "No agent matches" away while loading.
  // Name and role are joined by a space before the search, so "ada rev" finds an Ada whose role is
  // Reviewer.
  const found = agents?.filter(({ name, role }) => `${name} ${role}`.toLowerCase().includes(wanted))

  // The picked value is a project's id. One that matches no project ends here, before the person
  // is asked anything.
  const add = async (agent: LibraryAgent, projectId: string): Promise<void> => {
    const project = projects.find(({ id }) => id === projectId)
    if (!project || !(await mayJoin(agent))) return
    // The text that the work returns becomes the note of success. A failure in addFromLibrary
    // skips it, and isAdded is then false.
    const isAdded = await attempt(`Adding ${agent.name}…`, async () => {
      await addFromLibrary(project.id, agent)
      return `Added ${agent.name} → ${project.name}.`
    })
    // The agent was asked for with the updatedAt of the row, so after a failure the list is read
    // again in case that row is out of date.
    if (!isAdded) await refresh()
  }
  const remove = async ({ id, name }: LibraryAgent): Promise<void> => {
    const isSure = await askFirst({
      question: `Remove ${name} from the library?`,
      text: 'Projects that added it keep their copy.',
      deed: 'Remove',
      danger: true,
    })
    if (!isSure) return
    await attempt(`Removing ${name}…`, () => api.removeLibraryAgent(id))
    // Runs after a failure too: the row goes if the agent was removed, and otherwise the list
    // shows how things stand.
    await refresh()
  }
  return (
    <PrefGroup
      title="Agent library"
      hint="Agents your team shares. Add one to any project; share one from an agent's ⋯ menu → Share to library."
    >
      {error && error !== note?.text && (
        <Banner
          tone="danger"
          actions={
            <Button size="small" onClick={() => void refresh()}>
              Retry
            </Button>
          }
        >
          {error}
        </Banner>
      )}
      {!agents && !error && <LoadingLine />}
      {agents?.length === 0 && (
        <p className="muted">
          Nothing here yet. Share an agent from a project: its ⋯ menu → Share to library.
        </p>
      )}
      {found && agents && agents.length > 0 && (
        <>
          <SearchField
            aria-label="Search the library"
            placeholder="Search the library"
            value={search}
            onChange={setSearch}
          />
          {found.length === 0 && <p className="muted">No agent matches.</p>}
          <ul className="library-list">
            {found.map(agent => (
              <LibraryRow
                key={agent.id}
                agent={agent}
                size={32}
                line={dotted(agent.createdByName, agent.model)}
              >
                <Select
                  acts
                  className="library-add"
                  aria-label={`Add ${agent.name} to a project`}
                  disabled={running !== undefined}
                  value=""
                  options={[
                    { value: '', label: 'Add to project…' },
                    ...projects.map(({ id, name }) => ({ value: id, label: name })),
                  ]}
                  onChange={projectId => void add(agent, projectId)}
                />
                {agent.canEdit && (
                  <Button
                    icon="close"
                    label={`Remove ${agent.name} from the library`}
                    tip="Remove from the library"
                    disabled={running !== undefined}
                    onClick={() => void remove(agent)}
                  />
                )}
              </LibraryRow>
            ))}
          </ul>
        </>
      )}
      <AttemptNote running={running} note={note} />
    </PrefGroup>
  )
}
