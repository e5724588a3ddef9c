import { createContext } from 'react'
import type { OfficeAction } from '../../shared/channels/actions'
import type { OfficeState } from './state/officeState'

/** The project on screen. Every field is absent while none is open. */
type OpenOffice = {
  readonly projectId?: string
  /** The project's folder, as an absolute path. */
  readonly folder?: string
  /** The team that it is shared with. */
  readonly teamId?: string | undefined
  readonly teamName?: string | undefined
  readonly office?: OfficeState
  /** Asks the engine to change this project's office. */
  readonly act?: (action: OfficeAction) => void
}

/** The open project, for every screen inside the app. */
export const OfficeContext = createContext<OpenOffice>({})
