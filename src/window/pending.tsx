/**
 * Neutral stand-ins for screens and widgets that others show already and nobody has built yet, each under its true
 * name and type. Whoever builds the real one deletes the entry here. Where nothing can be done yet, the entry is
 * undefined and its callers offer nothing.
 */
import type { FunctionComponent, ReactNode } from 'react'
import { createContext } from 'react'
import type { Account } from '../shared/accounts'
import type { OfficeAction } from '../shared/actions'
import type { AgentInfo } from '../shared/agents'
import { permissionWhat } from '../shared/askWords'
import type { ChatMessage, TaskMessage } from '../shared/chat'
import type { PermissionRequest } from '../shared/permissions'
import type { ProjectProfile } from '../shared/projectProfile'
import type { Timestamp } from '../shared/timestamp'
import type { DayTokens } from '../shared/work'
import type { OfficeState } from './app/officeState'
import type { DotTone } from './ui/Dot'

// Files and code in texts

/** What opens files and their changes from texts and cards. */
export type FileLinks = {
  readonly projectId?: string
  readonly open?: (path: string, line?: number) => void
  readonly openDiff?: (path: string, staged: boolean) => void
}
export const FileLinkContext = createContext<FileLinks>({})

/** Whether code within a line names a file that someone would open. */
export const looksLikePath = (_text: string): boolean => false
export const MaybeFileCode = ({ text }: { readonly text: string }) => <code>{text}</code>

/** A link to a web page. One to a file of the project is only its words, as long as nothing opens files. */
export const MaybeFileLink = ({ href, children }: { readonly href: string; readonly children: ReactNode }) =>
  /^(?:https?|mailto):/i.test(href) ? (
    <a href={href} target="_blank" rel="noreferrer" data-tip={href}>
      {children}
    </a>
  ) : (
    children
  )

export const CodeBlock = ({ children }: { readonly children: ReactNode }) => <pre>{children}</pre>

// Cards

/** Shows a card over the current page. */
export const openCard: ((cardId: string) => void) | undefined = undefined

// Around a chat

type Act = (action: OfficeAction) => void
type Open = (id: string) => void

/** Whether the code blocks around it show raw commands only. */
export const DevViewContext = createContext(false)

export type StartScreenProps = {
  readonly agent: AgentInfo
  readonly office: OfficeState
  readonly projectId: string
  readonly act: Act
  readonly onOpenAgent: Open
  readonly onOpenCard: Open
  /** The person picked a line to begin with. */
  readonly onSuggest: (line: string) => void
  readonly expanded?: boolean
}
/** What a new chat shows: suggestions, and how the project runs. */
export const StartScreen = ({ expanded = false }: StartScreenProps) =>
  expanded ? null : <h2 className="start-title">What should we work on?</h2>

export type KickoffProps = {
  readonly projectId: string
  readonly onKickoff: (goal: string, profile: ProjectProfile, writeAgentsMd: boolean) => void
  readonly onTemplate: Open
}
/** Asks what a new project is for, or offers a ready-made team. */
export const Kickoff = (_: KickoffProps): ReactNode => null

export type ComposerControlsProps = {
  readonly agent: AgentInfo
  readonly account: Account | undefined
  readonly act: Act
  /** In dollars. */
  readonly spend: { readonly today: number; readonly cap: number | undefined }
  readonly tokens: DayTokens
}
/** Under the composer: the agent's model and permissions, and what is left of the plan. */
export const ComposerControls = (_: ComposerControlsProps): ReactNode => null

export type DocBesideProps = {
  readonly office: OfficeState
  readonly act: Act
  readonly projectId: string
  readonly docId: string
  readonly onClose: () => void
  readonly onPopOut: () => void
  readonly onOpenCard: Open
}
export const DocBeside: FunctionComponent<DocBesideProps> | undefined = undefined

export type PlanDialogProps = {
  readonly onClose: () => void
  readonly onPlan: (goal?: string) => void
}
export const PlanDialog: FunctionComponent<PlanDialogProps> | undefined = undefined

/** An agent's record of sprints and cards, in a line. */
export const TeamHistory = (_: { readonly agentId: string; readonly office: OfficeState }): ReactNode => null

// The Focused view

/** The manager that a new business begins with. */
export const MANAGER = { name: 'Avery', role: 'General manager' } as const

export type StatusLook = {
  readonly dot: DotTone
  readonly word: string
  /** The whole sentence. */
  readonly title: string
}
/** How an agent stands, in the words of the Focused view. */
export const statusLook = ({ status }: AgentInfo, _office: OfficeState): StatusLook => {
  if (status === 'needs_you') return { dot: 'needs', word: 'Needs you', title: 'Needs you' }
  return status === 'working'
    ? { dot: 'busy', word: 'Working', title: 'Working' }
    : { dot: 'free', word: 'Available', title: 'Available' }
}

/** A chat in which each job has one row only: that of its latest run. */
export const onceEachJob = (
  messages: readonly ChatMessage[],
  _jobOf: (row: TaskMessage) => string | undefined,
): readonly ChatMessage[] => messages

/** What an agent asks leave for, as a statement. */
export const permissionTitle = (request: PermissionRequest, name: string): string =>
  `${name} wants to ${permissionWhat(request).what}`

export type StepWhyProps = {
  readonly request: PermissionRequest
  readonly name: string
  readonly lead?: string
}
/** Explains a step to its owner, and shows it. */
export const StepWhy = ({ lead }: StepWhyProps) => lead && <p className="muted">{lead}</p>

export type AskCardProps = {
  readonly request: PermissionRequest
  readonly act: Act
  readonly managerName?: string
}
/** An agent's questions, with answers to click. */
export const AskCard: FunctionComponent<AskCardProps> | undefined = undefined

export type NeedsYouItem = { readonly id: string; readonly title: string }
export type DoneItem = { readonly key: string; readonly title: string; readonly at: Timestamp }
export type ChatSideContent = {
  readonly needs: readonly NeedsYouItem[]
  readonly ready: readonly DoneItem[]
}
/** What needs the owner, and what is ready to read, beside an agent's chat. */
export const chatSideContent = (_office: OfficeState, _agent: AgentInfo): ChatSideContent => NOTHING_BESIDE
const NOTHING_BESIDE: ChatSideContent = { needs: [], ready: [] }

export type ChatSideProps = ChatSideContent & {
  readonly office: OfficeState
  readonly onOpenHome: () => void
  readonly onOpenDoc: Open
  readonly onOpenCard: Open
  readonly onCheck: Open
  readonly popover?: boolean
}
export const ChatSide = (_: ChatSideProps): ReactNode => null

export type GettingStartedProps = {
  readonly agent: AgentInfo
  readonly office: OfficeState
  readonly act: Act
  readonly onOpenAgent: Open
  readonly onOpenDoc: Open
}
/** What a new hire still needs before it can start. */
export const GettingStarted: FunctionComponent<GettingStartedProps> | undefined = undefined

/** Shows what a hire knows. */
export const openKnows: ((target: { readonly kind: 'hire'; readonly id: string }) => void) | undefined =
  undefined

export type TrustItemProps = { readonly agent: AgentInfo; readonly act: Act; readonly onDone?: () => void }
/** How far the owner trusts a hire's work, as entries of a menu. */
export const TrustItem: FunctionComponent<TrustItemProps> | undefined = undefined

/** Lets a hire go, if the owner means it; gives whether they did. The step runs just before the hire leaves. */
export const letGo:
  | ((projectId: string, office: OfficeState, hire: AgentInfo, before?: () => void) => Promise<boolean>)
  | undefined = undefined

/** The part of a host that its owner controls. */
export const registrableDomain = (host: string): string => host
