/** What all parts of the App work with: what is open, and what opens something else. */
import { useRef, useState } from 'react'
import type { ConnectionStatus } from '../../shared/accounts/connection'
import type { View } from '../../shared/app/view'
import type { TeamState } from '../../shared/server/teamServer'
import { Drafts } from '../chat/composer/drafts'
import { useTeam } from '../server/useTeam'
import { useConnection } from '../settings/useConnection'
import type { AppState } from './state/officeState'
import type { Opened } from './places/opened'
import { openedOf } from './places/opened'
import type { Panes } from './places/panes'
import { usePanes } from './places/panes'
import { useStable } from './state/stable'
import { useApp } from './state/useApp'
import type { DialogSet } from './useDialogs'
import { useDialogs } from './useDialogs'
import type { Navigation } from './places/useNavigation'
import { useNavigation } from './places/useNavigation'
import type { Openers } from './places/useOpeners'
import { useOpeners } from './places/useOpeners'
import { useView } from './view'

export type Frame = Navigation &
  Opened &
  Panes &
  DialogSet &
  Openers & {
    readonly state: AppState
    readonly act: ReturnType<typeof useApp>['act']
    readonly view: View
    /** Nothing until they are known. */
    readonly connection: ConnectionStatus | undefined
    readonly team: TeamState | undefined
    /** What is written and not sent, and where each chat was left. */
    readonly drafts: Drafts
    readonly scrolls: Map<string, number>
    /** Whether the open chat holds something that wasn't sent, and what notes it. */
    readonly hasUnsent: () => boolean
    readonly noteUnsent: (has: boolean) => void
  }

export const useFrame = (): Frame => {
  const navigation = useNavigation()
  const { state, act } = useApp(navigation.projectId)
  const view = useView()
  const connection = useConnection()
  const [team] = useTeam()
  const [drafts] = useState(() => new Drafts())
  const [scrolls] = useState(() => new Map<string, number>())
  const unsent = useRef(false)
  const hasUnsent = useStable(() => unsent.current)
  const noteUnsent = useStable((has: boolean) => {
    unsent.current = has
  })

  const opened = openedOf(state, navigation, view, team)
  const panes = usePanes({ chatKey: opened.chatKey, projectId: opened.project?.id, view })
  const dialogs = useDialogs({ view, connection, hasProjects: state.projects.length > 0 })
  const base = { state, act, view, connection, team, drafts, scrolls, hasUnsent, noteUnsent }
  const frame = { ...base, ...navigation, ...opened, ...panes, ...dialogs }
  return { ...frame, ...useOpeners(frame) }
}
