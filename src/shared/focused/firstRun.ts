/** How a new business begins: its manager, the owner's first message, and the questions that the app answers itself. */
import type { FirstRunStep } from '../app/settings'
import { FIRST_RUN_STEPS } from '../app/settings'
import { cutText } from '../basics/cutText'
import { asSentence, paragraphs, singleSpaced } from '../basics/words'

export const MANAGER = { name: 'Avery', role: 'General manager' } as const

export const LONGEST_MANAGER_NAME = 20

/** The kinds of business that the owner may pick from, as they say it themselves. */
export const BUSINESS_KINDS = [
  'A shop or service I run',
  'Client work or an agency',
  "A new idea I'm testing",
] as const

export type BusinessKind = (typeof BUSINESS_KINDS)[number]

/** The last step stays, and one that is no longer known begins again. */
export const nextStep = (step: string | undefined): FirstRunStep =>
  FIRST_RUN_STEPS[FIRST_RUN_STEPS.findIndex(known => known === step) + 1] ?? 'brief'

export const managerNameOf = (typed = ''): string =>
  cutText(typed.trim(), LONGEST_MANAGER_NAME).trimEnd() || MANAGER.name

/** The owner's words as one tidy sentence. */
const said = (text: string): string => asSentence(singleSpaced(text))

type FirstAnswers = {
  readonly business: string
  /** What it does. */
  readonly about?: string | undefined
  readonly kind?: string | undefined
  /** The owner has a business here already, and these are the names. */
  readonly another?: boolean
  readonly others?: readonly string[]
  /** Where they most need help. */
  readonly need: string
}

/** The owner's first message to the manager. */
export const firstBrief = ({ business, another, others = [], need, ...told }: FirstAnswers): string => {
  const [about, kind] = [told.about?.trim(), told.kind?.trim()]
  const opening = another ? 'is another business of mine' : 'is what takes most of my time right now'
  return paragraphs(
    `${business} ${opening}.${about ? ` ${about}` : ''}`,
    kind && `What kind of business it is: ${kind.replace(/^A /, 'a ')}.`,
    another &&
      `This is an additional business${apartFrom(others)}. Don't ask who I am or explain how the team works.`,
    `Where I most need help: ${need.trim()}`,
    about &&
      `Please don't ask me again about what I already told you: ${said(about)} Three short questions at most.`,
  )
}

const apartFrom = (others: readonly string[]): string =>
  others.length
    ? `; my ${others.length === 1 ? 'other one is' : 'others are'} ${others.join(', ')}, and this one is separate from them, so don't mix them up`
    : ''

type FirstRunQuestion = {
  /** The manager's whole message. */
  readonly text: string
  /** 1 for the first question after the brief. */
  readonly n: number
}

/** Why the owner isn't asked: they have had enough questions, or have told it already. */
type Dropped = 'cap' | 'known'

const MOST_QUESTIONS = 3

/** What the business sells, what it does, and for whom. */
const ABOUT_THE_BUSINESS = [
  /\bwhat do(?:es)? (?:\S+\s+){0,4}(?:sell|offer)\b/i,
  /\bwhat does (?:\S+\s+){1,4}do\s*\?/i,
  /\bwho are (?:your|its|their) (?:main )?(?:customers|clients)\b(?!['’])/i,
]

export const dropFirstRunQuestion = ({ text, n }: FirstRunQuestion, about = ''): Dropped | undefined => {
  if (n > MOST_QUESTIONS) return 'cap'
  const asked = text.split('\n').findLast(line => line.includes('?')) ?? text
  return about.trim() && ABOUT_THE_BUSINESS.some(pattern => pattern.test(asked)) ? 'known' : undefined
}

/** What the manager is sent in place of the owner's answer. */
export const droppedReply = (why: Dropped, about = ''): string =>
  why === 'cap'
    ? "That's enough questions for now. Go with your best guess on that one and carry on with the setups."
    : `You already know that from what I told you: ${said(about)} Go with that.`
