/**
 * Neutral stand-ins for screens and widgets that others show already and nobody has built yet, each under its true
 * name and type. Whoever builds the real one deletes the entry here. Where nothing can be done yet, the entry is
 * undefined and its callers offer nothing.
 */
import type { FunctionComponent } from 'react'
import type { Project } from '../shared/app/projects'
import type { Timestamp } from '../shared/basics/timestamp'
import type { LiveRoom } from './documents/editor/liveRoom'
import type { OfficeState } from './app/officeState'

// The places of a project

type Open = (id: string) => void
type OnOffice = { readonly office: OfficeState }

export type TeamChatViewProps = OnOffice & {
  readonly project: Project
  readonly onOpenCard: Open
  readonly onOpenNote: Open
  readonly onOpenAgent: Open
  /** A new nonce asks for the same message again. */
  readonly focusChannel:
    { readonly channelId?: string; readonly messageId?: string; readonly nonce: Timestamp } | undefined
}
export const TeamChatView: FunctionComponent<TeamChatViewProps> | undefined = undefined
/** Puts a text into the message box of the team's chat. */
export const shareToChat = (_text: string): void => {}

// People and teams

/** Sections of the app's settings: what a team shares, and the person's account with its teams. */
export const WorkspaceSettings: FunctionComponent | undefined = undefined
export const TeamSettings: FunctionComponent | undefined = undefined

/** Counts what others write in the teams' chats; gives what ends it. */
export const trackUnread =
  (_userId: () => string | undefined): (() => void) =>
  () => {}
type Unread = { readonly count: number; readonly mentioned: boolean }
export const useUnread = (): { readonly team: (teamId: string) => Unread } => NO_UNREAD
const NO_UNREAD = { team: () => ({ count: 0, mentioned: false }) }
/** A note's live room, once it is known who else is there; nothing for an individual note. */
export const useNoteCollab = (
  _projectId: string | undefined,
  _noteId: string,
  _individual: boolean,
): LiveRoom | undefined => undefined

// The settings of a project

/** Shares a project with a team, or ends that. */
export const ShareSettings: FunctionComponent<{ readonly project: Project }> | undefined = undefined
/** Says which rules of the team's workspace the project's settings have to keep to. */
export const WorkspaceRulesNote: FunctionComponent<{ readonly projectId: string }> | undefined = undefined

// The sidebar

export type LibraryPickerProps = {
  readonly projectId: string
  readonly teamId: string
  readonly onAdded: () => void
}
/** The agents that a team shares. */
export const LibraryPicker: FunctionComponent<LibraryPickerProps> | undefined = undefined
export const LibraryUpdates: FunctionComponent<{ readonly project: Project }> | undefined = undefined
