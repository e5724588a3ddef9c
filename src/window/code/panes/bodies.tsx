/** What each pane shows. A pane's code is fetched when it first opens. */
import type { FunctionComponent } from 'react'
import type { AgentInfo } from '../../../shared/agents/agents'
import type { Project } from '../../../shared/app/projects'
import type { OfficeAction } from '../../../shared/channels/actions'
import { atFirstUse } from '../../app/atFirstUse'
import type { OfficeState } from '../../app/state/officeState'
import type { PaneId } from '../../app/places/panes'
import { BrowserSlot } from '../browser/BrowserSlot'

/** What every pane is given. Each project gets panes of its own, so none outlives its project. */
export type PaneProps = {
  readonly project: Project
  /** Without the newest messages: a pane isn't redrawn for those. */
  readonly office: OfficeState
  /** The agent whose chat is open, or else the lead. */
  readonly agent: AgentInfo | undefined
  readonly act: (action: OfficeAction) => void
  readonly onOpenAgent: (agentId: string) => void
  readonly onShowPane: (pane: PaneId) => void
}

export const PANE_BODIES: Readonly<Record<PaneId, FunctionComponent<PaneProps>>> = {
  overview: atFirstUse(async () => (await import('../overview/Overview')).Overview),
  tasks: atFirstUse(async () => (await import('../tasks/TaskBoard')).TaskBoard),
  changes: atFirstUse(async () => (await import('../changes/ChangesPane')).ChangesPane),
  editor: atFirstUse(async () => (await import('../editor/EditorPane')).EditorPane),
  browser: BrowserSlot,
  terminal: atFirstUse(async () => (await import('../terminal/TerminalPane')).TerminalPane),
}
