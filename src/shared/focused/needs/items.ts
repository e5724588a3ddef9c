/** One thing that waits on the owner, and the buttons that answer it. */
import type { ProposedArea, ProposedHire } from '../../agents/proposals'
import { suggestedHire } from '../../agents/roleOf'
import { dotted, quoted } from '../../basics/words'
import type { OfficeAction } from '../../channels/actions'
import type { PermissionRequest } from '../../permissions/permissions'
import type { Story } from '../jobs/stuckStory'

/** Most pressing first. */
export const NEED_KINDS = [
  'account',
  'budget',
  'setup',
  'plan',
  'checkin',
  'nobody',
  'question',
  'start',
  'permission',
  'review',
  'failed',
  'team',
] as const

export type NeedsYouItem = {
  /** The same for as long as the thing waits, and for one card always "card:<id>". */
  readonly id: string
  /** Changes when the same thing needs the owner anew, so that an earlier answer counts no longer. */
  readonly cause?: string | undefined
  readonly kind: (typeof NEED_KINDS)[number]
  readonly title: string
  /** The quiet second line; it may be empty. */
  readonly sentence: string
  /** The first is the main one. */
  readonly buttons: readonly NeedButton[]
  readonly cardId?: string | undefined
  /** Whose chat it is about. */
  readonly agentId?: string
  /** Whose face it has; the manager's when absent. */
  readonly from?: string | undefined
  readonly stopped?: 'warn' | 'danger'

  readonly question?: string
  /** The first sentence of the job's brief. */
  readonly doing?: string | undefined
  /** The label of the answer that the manager would pick. */
  readonly suggest?: string | undefined
  /** No answer may look like the usual one. */
  readonly impartial?: true
  /** The whole of a step that the question names only in part. */
  readonly exact?: string

  /** Questions of a turn that still runs. */
  readonly ask?: PermissionRequest
  /** A step that waits for Allow or Don't allow. */
  readonly step?: PermissionRequest
  /** Shown in place of the buttons. */
  readonly story?: Story
  readonly setup?: readonly ProposedArea[]
  /** What a suggested team would cover. */
  readonly covers?: string
  /** Whom the manager would hire. What they would do stands below the sentence. */
  readonly hire?: ProposedHire | undefined
  readonly firstJob?: true
}

export type NeedPlace = 'card' | 'plan' | 'board' | 'read' | 'agent' | 'connection' | 'settings'

/** It has exactly one of these beside its label. */
export type NeedButton = {
  readonly label: string
  readonly action?: OfficeAction
  readonly open?: NeedPlace
  /** Opens the manager's chat, to ask for a change in words. */
  readonly talk?: true
  /** Opens a box for an answer. */
  readonly answer?: true
  /** Opens a box for what should change. */
  readonly sendBack?: true
}

export const line = dotted

export const fromLine = (name?: string): string | undefined => (name ? `From ${name}` : undefined)

export const forJob = (title = ''): string | undefined =>
  title.trim() ? `For ${quoted(title.trim())}` : undefined

export const addTitle = (hire: ProposedHire): string => `Add ${suggestedHire(hire)}?`

export const questionTitle = (name = 'The team'): string => `${name} has a question`

/** How the owner's words to the manager begin when they ask for a change of something that needs them. */
export const aboutNeed = (title: string): string => `About ${quoted(title)}: `

/** What such words are about. */
export const namedNeed = (said: string): string | undefined => /^About “(.+?)”: /.exec(said)?.[1]

export const ASK_FOR_CHANGE: NeedButton = { label: 'Ask for a change', talk: true }
export const LOOK_FIRST: NeedButton = { label: 'Look first', open: 'card' }
/** What the owner reads of finished work to approve, and the way to it, unless its changes are only `elsewhere`. */
export const toLookAt = (elsewhere?: string): readonly [words: string, ways: readonly NeedButton[]] =>
  elsewhere ? [`The work is ${elsewhere}`, []] : ['Ready to look at', [LOOK_FIRST]]
export const SEND_BACK: NeedButton = { label: 'Send back', sendBack: true }
export const SIGN_IN: NeedButton = { label: 'Sign in', open: 'connection' }

export const approveButton = (id: string, label = 'Approve'): NeedButton => ({
  label,
  action: { type: 'card_review', id, decision: 'approve' },
})

export const sendButtons = (cardId: string): readonly NeedButton[] => [approveButton(cardId), SEND_BACK]

const MOST_OPTIONS = 4

/** A button for each of a question's first options, and one for the owner's own words. */
export const answerButtons = (
  options: readonly string[] | undefined,
  actionFor: (answer: string) => OfficeAction,
): readonly NeedButton[] => [
  ...(options ?? []).slice(0, MOST_OPTIONS).map(label => ({ label, action: actionFor(label) })),
  { label: 'Send answer', answer: true },
]
