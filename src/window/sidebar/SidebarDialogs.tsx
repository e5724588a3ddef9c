/*
 * Keeps which dialog the sidebar has open and draws it. useSidebarDialog holds a single value, set
 * by the sidebar's parts through openDialog or by two app events, and SidebarDialogs picks the
 * component by its kind. As there is one value, opening a dialog replaces the one before, and
 * undefined closes it.
 */
import { useState } from 'react'
import { AddAgentDialog } from '../agents/AddAgentDialog'
import { HandoffDialog } from '../agents/HandoffDialog'
import { useAppEvent } from '../app/appEvents'
import { atFirstUse } from '../app/atFirstUse'
import type { SidebarParts } from './Sidebar'

/**
 * The import stands inside a function, so the dialog's module is loaded when that function is
 * called, not together with the sidebar.
 */
const AgentSettingsDialog = atFirstUse(
  async () => (await import('../agents/settings/AgentSettingsDialog')).AgentSettingsDialog,
)
const ProjectSettingsDialog = atFirstUse(
  async () => (await import('../settings/project/ProjectSettingsDialog')).ProjectSettingsDialog,
)

/** The dialog that the sidebar shows, and on what. */
type SidebarDialog =
  | { readonly kind: 'project'; readonly section?: string | undefined }
  | { readonly kind: 'add' }
  | { readonly kind: 'agent' | 'handoff'; readonly agentId: string }

export type OpenSidebarDialog = (dialog: SidebarDialog | undefined) => void

export const useSidebarDialog = (): readonly [SidebarDialog | undefined, OpenSidebarDialog] => {
  const [dialog, openDialog] = useState<SidebarDialog>()
  useAppEvent('app:add-specialist', () => openDialog({ kind: 'add' }))
  // The event may come without details; section is then undefined and the dialog opens on no
  // particular one.
  useAppEvent('app:project-settings', at => openDialog({ kind: 'project', section: at?.section }))
  return [dialog, openDialog]
}

type SidebarDialogsProps = SidebarParts & { readonly dialog: SidebarDialog | undefined }

export const SidebarDialogs = ({ dialog, openDialog, project, office, ...parts }: SidebarDialogsProps) => {
  const close = (): void => openDialog(undefined)
  switch (dialog?.kind) {
    case 'add':
      return <AddAgentDialog project={project} onClose={close} />
    case 'project':
      // Editing an agent from here swaps this dialog for the agent's, and closing that one doesn't
      // bring this one back.
      return (
        <ProjectSettingsDialog
          project={project}
          office={office}
          section={dialog.section}
          onClose={close}
          onRemoved={parts.onHome}
          onEditAgent={agentId => openDialog({ kind: 'agent', agentId })}
        />
      )
    case 'agent':
      return (
        <AgentSettingsDialog
          projectId={project.id}
          agentId={dialog.agentId}
          trusted={!office.folderTrust}
          onClose={close}
        />
      )
    case 'handoff': {
      // Only the id is kept in the state, so the agent is looked up on each render and is up to
      // date. If it is no longer in the office, nothing is drawn.
      const agent = office.agents.find(({ id }) => id === dialog.agentId)
      return (
        agent && (
          <HandoffDialog
            agent={agent}
            onClose={close}
            onSubmit={handoff => {
              // The dialog closes first; then the handoff is sent for this agent and its chat is
              // opened, so the owner lands where the work was given.
              close()
              parts.act({ type: 'handoff_create', agentId: agent.id, ...handoff })
              parts.onSelectAgent(agent.id)
            }}
          />
        )
      )
    }
    case undefined:
      return null
    default:
      // Every kind has its case above, so dialog is never here. A kind added to SidebarDialog
      // without a case fails type checking at this line.
      return dialog satisfies never
  }
}
