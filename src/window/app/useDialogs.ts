/** The dialogs that the App shows over the window, and what opens them. */
import { useState } from 'react'
import type { ConnectionStatus } from '../../shared/accounts/connection'
import { readyToRun } from '../../shared/accounts/connection'
import type { View } from '../../shared/app/view'
import { dropDrafts } from '../board/brief/drafts'
import type { ReviewSource } from '../code/review/useReviewFiles'
import { api } from './state/api'
import { useStable } from './state/stable'

/** Those that are open. Each stays until it is closed, a project's own also while another page shows. */
type Dialogs = {
  readonly settings?: { readonly section?: string }
  readonly connection?: true
  readonly connectAI?: true
  readonly newProject?: true
  readonly search?: true
  readonly commandLog?: true
  readonly quickOpen?: true
  /** A file of the project, or its changes, to look at. */
  readonly peek?:
    | { readonly kind: 'file'; readonly path: string }
    | { readonly kind: 'changes'; readonly source: ReviewSource; readonly path?: string | undefined }
}

export type DialogSet = {
  readonly dialogs: Dialogs
  readonly openDialogs: (dialogs: Dialogs) => void
  readonly closeDialog: (name: keyof Dialogs) => void
  readonly openSettings: (section?: string) => void
  /** Opens where the connection to the AI is set up. */
  readonly openConnection: () => void
  /** Begins a new project, in the Focused view a business of a kind. */
  readonly newProject: (kind?: string) => void
}

type DialogsOf = {
  readonly view: View
  readonly connection: ConnectionStatus | undefined
  readonly hasProjects: boolean
}

export const useDialogs = ({ view, connection, hasProjects }: DialogsOf): DialogSet => {
  const [dialogs, setDialogs] = useState<Dialogs>({})
  const openDialogs = useStable((more: Dialogs) => setDialogs(open => ({ ...open, ...more })))
  const closeDialog = useStable((name: keyof Dialogs) => setDialogs(open => ({ ...open, [name]: undefined })))
  return {
    dialogs,
    openDialogs,
    closeDialog,
    openSettings: useStable((section?: string) => openDialogs({ settings: { section } })),
    openConnection: useStable(() =>
      openDialogs(view === 'simple' ? { settings: { section: 'connection' } } : { connection: true }),
    ),
    newProject: useStable((kind?: string) => {
      if (view === 'developer') return openDialogs({ newProject: true })
      const notReady = connection !== undefined && !readyToRun(connection)
      void beginBusiness({ step: hasProjects && notReady ? 'connect' : 'name', another: hasProjects, kind })
    }),
  }
}

type Business = {
  readonly step: 'connect' | 'name'
  /** The person has one already. */
  readonly another: boolean
  readonly kind: string | undefined
}

/** Takes the person through the first run once more. It shows as soon as the settings have come back. */
const beginBusiness = async ({ step, another, kind }: Business): Promise<void> => {
  // Only now, and not as the one before was left: a restart keeps what was typed.
  dropDrafts('first-run')
  const settings = await api.getSettings()
  const firstRun = { step, adding: true, ...(another && { another }), ...(kind && { kind }) }
  await api.setSettings({ ...settings, firstRun })
}
