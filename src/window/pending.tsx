/**
 * Neutral stand-ins for screens and widgets that others show already and nobody has built yet, each under its true
 * name and type. Whoever builds the real one deletes the entry here. Where nothing can be done yet, the entry is
 * undefined and its callers offer nothing.
 */
import type { FunctionComponent } from 'react'
import type { Project } from '../shared/app/projects'
import type { DriveGrant, TeamMember } from '../shared/server/teamServer'
import type { OfficeState } from './app/officeState'

type OnOffice = { readonly office: OfficeState }

// People and teams

export type CodriveListProps = OnOffice & {
  readonly projectId: string
  /** The shared project's id on the server. */
  readonly remoteId: string
  /** The person among them. */
  readonly members: readonly TeamMember[]
  readonly userId: string | undefined
  /** The grant that the person drives with now. */
  readonly drivingId: string | undefined
  readonly onDrive: (grantId: string) => void
}
/** Whom the person lends an agent to, and who lends them one. */
export const CodriveList: FunctionComponent<CodriveListProps> | undefined = undefined
export type DriveViewProps = { readonly grant: DriveGrant; readonly onClose: () => void }
/** A teammate's agent at work, in place of a channel. */
export const DriveView: FunctionComponent<DriveViewProps> | undefined = undefined
export const useGrants = (): readonly DriveGrant[] => NO_GRANTS
const NO_GRANTS: readonly DriveGrant[] = []

/** A section of the app's settings: what a team shares. */
export const WorkspaceSettings: FunctionComponent<{ readonly projects: readonly Project[] }> | undefined =
  undefined

// The settings of a project

/** Says which rules of the team's workspace the project's settings have to keep to. */
export const WorkspaceRulesNote: FunctionComponent<{ readonly projectId: string }> | undefined = undefined
