import type { BoardCard, CardPatch } from '../../../shared/board/board'
import type { OfficeAction } from '../../../shared/channels/actions'
import type { Task } from '../../../shared/tasks/tasks'
import type { OfficeState } from '../../app/state/officeState'
import type { KnownSettings } from '../../settings/useProjectSettings'
import type { Starter } from '../start/useStarter'
import type { CardEdits } from './useCardEdits'

/** What a card's dialog gets from the board or the sheet that shows it. */
export type CardHost = {
  readonly card: BoardCard
  readonly projectId: string
  /** Not known of another project than the open one. */
  readonly folder: string | undefined
  readonly office: OfficeState
  /** Nothing until they are here. */
  readonly settings: KnownSettings | undefined
  readonly act: (action: OfficeAction) => void
  readonly starter: Starter
  readonly onOpenCard: (cardId: string) => void
  readonly onOpenNote: (noteId: string) => void
  readonly onOpenAgent: (agentId: string) => void
  readonly onCloud: (prompt: string) => void
}

/** What each section of the dialog works with. */
export type CardScene = CardHost & {
  readonly task: Task | undefined
  /** Changes these fields of the card. */
  readonly save: (patch: CardPatch) => void
  readonly edits: CardEdits
}
