/*
 * Draws one agent in the sidebar: its row, a card on hover, a menu, and its tasks underneath. All
 * it shows is worked out anew at each render from `parts`, `agent`, `tasks` and the app's
 * settings, and no state is kept here. `parts` goes on whole to the row, the marks and the menu,
 * which take from it what they need. What the person does leaves through the callbacks in it,
 * apart from sharing and deleting, which have their own helpers.
 */
import type { ReactNode } from 'react'
import { runtimeLabel } from '../../shared/accounts/runtimeLabel'
import type { AgentInfo } from '../../shared/agents/agents'
import { useSettings } from '../settings/useSettings'
import { Chip } from '../ui/signs/Chip'
import { Count } from '../ui/signs/Count'
import { MenuItem, MenuLine } from '../ui/overlays/Menu'
import { AgentCard } from '../agents/AgentCard'
import { agentState } from '../agents/agentState'
import { asksFor } from '../agents/asksFor'
import { deleteAgent } from './deleteAgent'
import { HoverCard } from './HoverCard'
import { shareToLibrary } from '../agents/shareToLibrary'
import type { SidebarParts } from './Sidebar'
import { RenameItem, SidebarRow } from './SidebarRow'
import { StatusBadge } from '../agents/StatusBadge'
import { subtitle } from '../agents/subtitle'
import { AgentTaskList } from './trays/AgentTaskList'
import type { AgentTasks } from './trays/useAgentTasks'

type AgentRowProps = {
  readonly parts: SidebarParts
  readonly agent: AgentInfo
  /** The whole team's; without them it has no tray. */
  readonly tasks?: AgentTasks
  /**
   * Only handed on to the task list; the agent's own row looks the same either way.
   */
  readonly nested?: boolean
  /** The lead, as the first of the project's places. */
  readonly asPlace?: boolean
}

/** An agent in the Advanced view: what it does or waits for, and its tasks under it. */
export const AgentRow = ({ parts, agent, tasks, nested = false, asPlace = false }: AgentRowProps) => {
  const { project, office, current, view, act } = parts
  const settings = useSettings()
  // Having the key is what counts, whatever its value. An inherited name such as `toString`
  // doesn't pass for an agent's id.
  const typing = Object.hasOwn(parts.typing, agent.id)
  const messages = office.messages[agent.id] ?? []
  // Empty both without `tasks` and for an agent that has none, and then no list is drawn.
  const rows = tasks?.rowsFor(agent.id) ?? []
  // Until the settings have arrived, the line is made as for 'role'. A place has no second line at
  // all.
  const line = asPlace ? undefined : subtitle(settings?.view.agentSubtitle ?? 'role', agent, messages, typing)
  // A function, so that the card is only built when it shows, not with each render of the row.
  const card = (): ReactNode => (
    <AgentCard {...{ agent, messages, typing }} tasks={office.tasks} olderTasks={office.olderTasks} />
  )
  return (
    <>
      <HoverCard side="right" card={card}>
        <SidebarRow
          {...parts}
          agent={agent}
          size={asPlace ? 20 : 26}
          current={agent.id === current && view === 'chat'}
          tour={asPlace ? 'lead' : undefined}
          tags={agent.runtime && agent.runtime !== 'claude' && <RuntimeTag runtime={agent.runtime} />}
          line={line}
          marks={<Marks parts={parts} agent={agent} typing={typing} />}
          menu={<AgentMenu parts={parts} agent={agent} />}
          onOpen={() => parts.onSelectAgent(agent.id)}
        />
      </HoverCard>
      {tasks && rows.length > 0 && (
        <AgentTaskList
          {...{ rows, nested, act }}
          fresh={tasks.fresh}
          projectId={project.id}
          agentId={agent.id}
        />
      )}
    </>
  )
}

const RuntimeTag = ({ runtime }: { readonly runtime: string }) => {
  const label = runtimeLabel(runtime)
  return (
    <span data-tip={`Runs on ${label}`}>
      <Chip small>{label}</Chip>
    </span>
  )
}

type MarksProps = Pick<AgentRowProps, 'parts' | 'agent'> & { readonly typing: boolean }

/** How many answers the agent waits for, or else whether something is wrong. */
const Marks = ({ parts, agent, typing }: MarksProps) => {
  // Answers come before the state: with 2 asks and the tone 'error', the row shows the count 2 and
  // no badge.
  const asks = asksFor(parts.office, agent.id)
  const { tone } = agentState(agent, typing)
  if (asks > 0) return <Count wants="an answer">{asks}</Count>
  // With another tone this is `false`, for which React draws nothing.
  return (tone === 'error' || tone === 'needs') && <StatusBadge agent={agent} typing={typing} compact />
}

/**
 * An agent with `orchestrator` set gets neither the dividing line nor Delete.
 */
const AgentMenu = ({ parts, agent }: Pick<AgentRowProps, 'parts' | 'agent'>) => {
  const { openDialog, project } = parts
  const agentId = agent.id
  return (
    <>
      <MenuItem onClick={() => openDialog({ kind: 'agent', agentId })}>Settings…</MenuItem>
      <RenameItem />
      <MenuItem onClick={() => openDialog({ kind: 'handoff', agentId })}>Hand off to a teammate…</MenuItem>
      <MenuItem
        onClick={() => {
          // Said before the work starts, so that the click is answered at once; what
          // `shareToLibrary` resolves to is said after it.
          parts.say(`Sharing ${agent.name}…`)
          void shareToLibrary(project, agent).then(parts.say)
        }}
      >
        Share to library
      </MenuItem>
      {!agent.orchestrator && (
        <>
          <MenuLine />
          <MenuItem danger onClick={() => void deleteAgent(parts, agent)}>
            Delete
          </MenuItem>
        </>
      )}
    </>
  )
}
