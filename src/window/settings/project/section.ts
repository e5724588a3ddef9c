import type { Project } from '../../../shared/app/projects'
import type { AgentFile } from '../../../shared/channels/agents'
import type { OfficeState } from '../../app/state/officeState'
import type { Leave } from '../form/useDialogDraft'
import type { KnownSettings } from '../useProjectSettings'
import type { EditSettings, Review } from './useSettingsDraft'

/** What every section of a project's settings works with. */
export type SectionProps = {
  readonly project: Project
  readonly office: OfficeState
  /** The settings with the edits that wait for Save. */
  readonly draft: KnownSettings
  readonly edit: EditSettings
  /** Stores at once who reviews, and leaves the other edits waiting. */
  readonly saveReview: (review: Review) => Promise<void>
  readonly files: readonly AgentFile[]
  /** Reads the agents' files again. */
  readonly readFiles: () => Promise<void>
  readonly leave: Leave
  /** Absent while there is no such dialog. */
  readonly onEditAgent: ((agentId: string) => void) | undefined
}
