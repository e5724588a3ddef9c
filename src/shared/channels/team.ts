/**
 * The channels of working together: the person's account on the team server, their teams, sharing projects,
 * lending agents, and the team's chat. A project's own agents are added here too.
 */
import type { Runner } from '../app/projects'
import type { PermissionMode } from '../permissions/permissions'
import type {
  Channel,
  ChatAttachment,
  DriveEvent,
  DriveGrant,
  InboxMessage,
  SharedProject,
  TeamMember,
  TeamMessage,
  TeamState,
} from '../server/teamServer'

export type NewAgent = {
  readonly name: string
  readonly role: string
  readonly instructions: string
  readonly permissionMode?: PermissionMode
}

/** The message that a clicked notification was about. */
type ChatPlace = { readonly teamId: string; readonly channelId: string; readonly messageId: string }

export type TeamRequests = {
  'team:state': () => TeamState
  /** Still signed out afterwards when the address must be confirmed first. */
  'team:signUp': (email: string, password: string, name: string) => TeamState
  'team:signIn': (email: string, password: string) => TeamState
  /** Answers once the person has signed in in their browser, or given up. */
  'team:google': () => TeamState
  'team:providers': () => { readonly google: boolean }
  /** What went wrong with the last sign-in link. It is told once. */
  'team:takeAuthError': () => string | undefined
  'team:signOut': () => TeamState

  'team:create': (name: string) => TeamState
  /** Answers with the invite code. */
  'team:invite': (teamId: string) => string
  'team:accept': (code: string) => TeamState
  'team:members': (teamId: string) => readonly TeamMember[]
  'team:projects': (teamId: string) => readonly SharedProject[]
  /** Joins a project that the team shares already, when its id is given. */
  'team:share': (projectId: string, teamId: string, sharedProjectId?: string) => void
  'team:unshare': (projectId: string) => void

  'drive:grants': () => readonly DriveGrant[]
  /** Lets a teammate drive an agent for so many minutes. */
  'drive:grant': (projectId: string, userId: string, agentId: string, minutes: number) => DriveGrant
  'drive:revoke': (grantId: string) => void
  'drive:join': (grantId: string) => void
  'drive:leave': (grantId: string) => void
  'drive:send': (grantId: string, text: string) => void

  'chat:channels': (teamId: string) => readonly Channel[]
  /** The latest, oldest first. */
  'chat:messages': (channelId: string) => readonly TeamMessage[]
  'chat:send': (channelId: string, body: string, attachments?: readonly ChatAttachment[]) => void
  /** The id of the conversation with one member, made when it is first asked for. */
  'chat:dm': (teamId: string, userId: string) => string
  /** The messages that link something, such as "ref:card:<id>", newest first. */
  'chat:mentions': (link: string) => readonly InboxMessage[]
  'chat:watch': (channelId: string) => void
  'chat:unwatch': (channelId: string) => void
  /** The channel on screen, whose messages don't notify. */
  'chat:viewing': (channelId: string | null) => void
  /** What others wrote that the person hasn't seen on this computer, oldest first. */
  'chat:unseen': () => readonly InboxMessage[]

  /** Answers with the version of Claude Code found there. */
  'ssh:test': (runner: Runner) => string
  /** Opens a terminal with the command for a session in the cloud. */
  'cloud:launch': (projectId: string, prompt: string) => void
  'team:add': (projectId: string, agent: NewAgent) => void
  /** Reads the project's agent files again. */
  'team:reload': (projectId: string) => void
}

export type TeamEvents = {
  'team:changed': (state: TeamState) => void
  /** A sign-in link failed, with this message. */
  'team:authError': (message: string) => void
  /** A message may come twice: from its channel, and from the inbox with where it stands. */
  'chat:message': (message: TeamMessage | InboxMessage) => void
  /** Every new message of this watched channel comes from now on. Earlier ones may have been missed. */
  'chat:live': (channelId: string) => void
  'chat:open': (place: ChatPlace) => void
  'drive:grants': (grants: readonly DriveGrant[]) => void
  'drive:event': (grantId: string, event: DriveEvent) => void
}
