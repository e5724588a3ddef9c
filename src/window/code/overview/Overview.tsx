/*
 * Puts together the overview pane from its sections and fetches the project's environment for
 * them. A live query polls api.getEnv, faster while an agent works, and its git value goes down to
 * both the environment and the changes sections. The other sections draw on the office state and
 * the chosen agent that come in as props. Clicks lead out again: to an agent's chat, to another
 * pane, or to a file, which opens in the editor or in another program.
 */
import { useContext } from 'react'
import { runtimeLabel } from '../../../shared/accounts/runtimeLabel'
import type { AgentInfo, Connector } from '../../../shared/agents/agents'
import { comboText } from '../../../shared/app/keyActions'
import { countTasks } from '../../../shared/tasks/countTasks'
import { Avatar } from '../../agents/Avatar'
import { StatusDot } from '../../agents/StatusBadge'
import { api } from '../../app/state/api'
import { raise, useAppEvent } from '../../app/appEvents'
import { useLive } from '../../app/state/useLive'
import { visibleText } from '../../markdown/visibleText'
import type { DotTone } from '../../ui/signs/Dot'
import { Dot } from '../../ui/signs/Dot'
import { errorText, tildify, timeAgo } from '../../ui/format'
import { IMAGE_FILE } from '../../ui/images'
import { Path } from '../../ui/Path'
import { Section } from '../../ui/Section'
import { FileLinkContext } from '../files/fileLinks'
import { isBelow, within } from '../files/fileRef'
import { noteTitle } from '../files/noteTitle'
import type { PaneProps } from '../panes/bodies'
import { Row } from '../panes/Row'
import { Changes } from './Changes'
import { ContextView } from './ContextView'
import { Environment } from './Environment'
import './Overview.css'

/**
 * The pace while at least one agent has the status "working"; otherwise the slower one below
 * applies.
 */
const BUSY_MS = 3000
const QUIET_MS = 10_000

/** What the project is and what is going on in it, at a glance. */
export const Overview = (props: PaneProps) => {
  const { project, office, agent, onOpenAgent, onShowPane } = props
  const isBusy = office.agents.some(({ status }) => status === 'working')
  // The number of outputs goes along as the renewal, so a newly listed file changes the query's
  // options between two ticks.
  const { value, error, refresh } = useLive(api.getEnv, project.id, {
    everyMs: isBusy ? BUSY_MS : QUIET_MS,
    renewal: office.outputs.length,
  })
  // A change to the repository asks for fresh values at once and doesn't wait up to ten seconds
  // for the next tick.
  useAppEvent('app:repo-changed', () => void refresh())
  // Three states go down from here: undefined until the first answer, which the sections draw as a
  // placeholder row, null for no repository, and the values themselves. An error counts as null,
  // even if an earlier answer is still at hand.
  const git = error === undefined ? value?.git : null
  return (
    <div className="overview">
      <Environment {...props} git={git} />
      <Section title="Context" right={agent && <span className="clip">{agent.name}</span>}>
        {agent?.context ? (
          <ContextView key={agent.id} context={agent.context} />
        ) : (
          <p className="overview-none">{withoutContext(agent)}</p>
        )}
      </Section>
      <Connectors connectors={agent?.connectors ?? []} />
      <Outputs {...{ project, office }} />
      <Changes projectId={project.id} git={git} onOpen={() => onShowPane('changes')} />
      <Activity {...{ office, onOpenAgent }} />
    </div>
  )
}

/** Only Claude Code tells how full its context is. */
const withoutContext = (agent: AgentInfo | undefined): string =>
  agent?.runtime
    ? `${runtimeLabel(agent.runtime)} doesn't tell what fills ${agent.name}'s context.`
    : `Shows up after ${agent?.name ?? 'this agent'}'s first turn.`

/**
 * Typed over every status, so a status added to the shared type won't compile until it has a tone
 * here. Waiting for a login and still connecting look alike; the row's hint tells them apart.
 */
const CONNECTOR_TONES: Readonly<Record<Connector['status'], DotTone>> = {
  connected: 'ready',
  failed: 'error',
  'needs-auth': 'needs',
  pending: 'needs',
  disabled: 'free',
}

/**
 * The list is optional on an agent, and Required makes the caller settle that: it passes an empty
 * one, which shows the advice on adding servers. The heading counts connected servers alone, so
 * with one failed out of three it says 2 while the section still lists all three.
 */
const Connectors = ({ connectors }: Required<Pick<AgentInfo, 'connectors'>>) => (
  <Section
    title="Connectors"
    right={`${connectors.filter(({ status }) => status === 'connected').length} connected`}
    defaultOpen={false}
  >
    {connectors.map(({ name, status, error }) => (
      <Row key={name} mark={<Dot tone={CONNECTOR_TONES[status]} />} label={name} hint={status} tip={error} />
    ))}
    {connectors.length === 0 && (
      <p className="overview-none">
        No MCP servers for this agent. Add them to <code>.mcp.json</code> in the project folder.
      </p>
    )}
  </Section>
)

/**
 * Limits the rows, not the number in the heading, which counts all outputs.
 */
const OUTPUTS_SHOWN = 12

/**
 * Shows the end of the list in reverse: of 15 outputs, slice keeps the 4th to the 15th, and the
 * 15th comes first. toReversed makes a new array, so the office state keeps its order. A note's
 * file is labelled by the note's title, another file by its path, shortened to the project's
 * folder where it lies below that.
 */
const Outputs = ({
  project: { id: projectId, folder },
  office: { outputs, agents, notes },
}: Pick<PaneProps, 'project' | 'office'>) => {
  const { open } = useContext(FileLinkContext)
  // The question to the api is asked only if the editor could take the file: there must be a way
  // to open it, the click must not ask to reveal, and the file must not be a picture. In all other
  // cases the path goes straight to api.openPath. Failures reach the caller, which turns them into
  // a message.
  const openOutput = async (path: string, reveal: boolean): Promise<void> => {
    // The editor says where the agent's version is; another program would show the person's own.
    const isElsewhere =
      open && !reveal && !IMAGE_FILE.test(path) && (await api.fileElsewhere(projectId, path))
    // This can be true only where open exists, so it is called without another check.
    if (isElsewhere) open(path)
    else await api.openPath(path, reveal)
  }
  return (
    <Section title="Outputs" right={outputs.length}>
      {outputs
        .slice(-OUTPUTS_SHOWN)
        .toReversed()
        .map(({ path, agentId }) => {
          // The writer may not be among the agents; the row then goes without an avatar.
          const writer = agents.find(({ id }) => id === agentId)
          const tip = `${path}\nClick to open, ${comboText('Alt')}-click to reveal`
          return (
            <Row
              key={path}
              icon="file"
              label={
                noteTitle(path, folder, notes) ?? (
                  <Path path={isBelow(path, folder) ? within(path, folder) : tildify(path)} tip={tip} />
                )
              }
              hint={writer && <Avatar agent={writer} size={16} />}
              tip={tip}
              onClick={({ altKey }) =>
                void openOutput(path, altKey).catch((error: unknown) =>
                  raise('app:refused', errorText(error)),
                )
              }
            />
          )
        })}
      {outputs.length === 0 && <p className="overview-none">Files agents write or edit appear here.</p>}
    </Section>
  )
}

/**
 * Lists the agents that aren't idle, then the running tasks, and sums up the finished ones in a
 * number. An agent and its running task can both have a row, and both lead to the same agent.
 */
const Activity = ({ office, onOpenAgent }: Pick<PaneProps, 'office' | 'onOpenAgent'>) => {
  const { agents, tasks, olderTasks } = office
  const active = agents.filter(({ status }) => status !== 'idle')
  const running = tasks.filter(({ status }) => status === 'running')
  // Failed tasks count as finished too. The older tasks are handed over along with the listed
  // ones, so that the sum can go beyond the list.
  const finished = countTasks(tasks, olderTasks, ['done', 'failed'])
  return (
    <Section title="Activity">
      {active.map(({ id, name, status }) => (
        <Row
          key={id}
          mark={<StatusDot status={status} />}
          label={name}
          hint={status === 'needs_you' ? 'needs you' : 'working'}
          onClick={() => onOpenAgent(id)}
        />
      ))}
      {running.map(({ id, title, agentId, updatedAt }) => (
        <Row
          key={id}
          icon="play"
          label={visibleText(title)}
          hint={timeAgo(updatedAt)}
          onClick={() => onOpenAgent(agentId)}
        />
      ))}
      {!active.length && !running.length && <p className="overview-none">Nothing running.</p>}
      {finished > 0 && <Row icon="check" label={`${finished} finished`} />}
    </Section>
  )
}
