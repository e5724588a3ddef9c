/** The sections of the app's settings, and which of them there are to show. */
import { PRODUCT_NAME } from '../../../shared/app/brand'
import type { View } from '../../../shared/app/view'
import { SIMPLE_SETTINGS } from '../../../shared/app/view'
import type { IconName } from '../../ui/signs/Icon'

/**
 * The texts a view may word differently. An entry in `SIMPLE_WORDS` has to give all three, so a
 * section never mixes the words of two views.
 */
type Words = { readonly label: string; readonly title: string; readonly hint: string }

/**
 * `id` is a plain string here because `SectionId` is itself derived from the list that this type
 * checks; using it would make the two refer to each other.
 */
type SettingsSection = Words & {
  readonly id: string
  readonly icon: IconName
}

/** In the order of the Advanced view. */
const SECTIONS = [
  {
    id: 'general',
    label: 'General',
    icon: 'layers',
    title: 'General',
    hint: 'How you use projects.',
  },
  {
    id: 'appearance',
    label: 'Appearance',
    icon: 'sun',
    title: 'Appearance',
    hint: `How ${PRODUCT_NAME} looks.`,
  },
  {
    id: 'chat',
    label: 'Chat',
    icon: 'chat',
    title: 'Chat',
    hint: 'What you see while an agent works.',
  },
  {
    id: 'notifications',
    label: 'Notifications',
    icon: 'bell',
    title: 'Notifications',
    hint: 'What happens when an agent wants your attention.',
  },
  {
    id: 'keyboard',
    label: 'Keyboard',
    icon: 'keyboard',
    title: 'Keyboard',
    hint: 'Shortcuts. Click one to change it.',
  },
  {
    id: 'connection',
    label: 'Connection',
    icon: 'plug',
    title: 'Connection',
    hint: `How ${PRODUCT_NAME} reaches Claude.`,
  },
  {
    id: 'integrations',
    label: 'Integrations',
    icon: 'puzzle',
    title: 'Integrations',
    hint: `Other tools ${PRODUCT_NAME} can pull work from.`,
  },
  {
    id: 'workspace',
    label: 'Workspace',
    icon: 'layers',
    title: 'Workspace',
    hint: 'What your team shares: an agent library, rules every project follows, and usage.',
  },
  {
    id: 'team',
    label: 'Account',
    icon: 'people',
    title: 'Account and team',
    hint: 'Your plan, credits, teams and invites.',
  },
  {
    id: 'me',
    label: 'About me',
    icon: 'people',
    title: 'About me',
    hint: 'Who you are and how you like answers. Private to you; agents use it in every project.',
  },
  {
    id: 'about',
    label: 'About',
    icon: 'layers',
    title: `About ${PRODUCT_NAME}`,
    hint: "The version, and the open-source software and themes it's built with.",
  },
  {
    id: 'developer',
    label: 'Developer',
    icon: 'plug',
    title: 'Developer',
    hint: "What running the app really costs, from each turn's tokens.",
  },
] as const satisfies readonly SettingsSection[]

/**
 * Taken from the list, where `as const` keeps each id as a literal. Adding a section there widens
 * this union, and with it the cases that code switching over it must handle.
 */
export type SectionId = (typeof SECTIONS)[number]['id']

/** How the Focused view words its sections. */
const SIMPLE_WORDS: Readonly<Partial<Record<SectionId, Words>>> = {
  me: { label: 'You', title: 'You', hint: 'Who you are and how you like answers. Only you see this.' },
  notifications: {
    label: 'Notifications',
    title: 'Notifications',
    hint: 'What happens when someone on your team wants your attention.',
  },
  connection: {
    label: 'Your AI plans',
    title: 'Your AI plans',
    hint: 'The plans your team runs on, and how much of each is left.',
  },
  about: {
    label: 'About',
    title: `About ${PRODUCT_NAME}`,
    hint: "The open-source software and color themes it's built with, and the advanced tools.",
  },
}

/** Only builds that meter costs have these. */
const DEV_SECTIONS: readonly string[] = ['developer']

/**
 * With `dev` every section passes. Without it 'developer' is dropped, while 'chat' still passes.
 */
const showsSection = (id: string, dev: boolean): boolean => dev || !DEV_SECTIONS.includes(id)

/** What a view lists, in its order and its words. */
export const sectionsOf = (
  view: View,
  dev: boolean,
): readonly (SettingsSection & { readonly id: SectionId })[] => {
  // Filtered before the views part ways, so a section for dev builds can't come back through the
  // list of the simple view.
  const built = SECTIONS.filter(({ id }) => showsSection(id, dev))
  if (view === 'developer') return built
  // `SIMPLE_SETTINGS` sets both the choice and the order. An id that was filtered out above finds
  // no match and adds nothing. The simple words are spread last, so they win: 'me' keeps its id
  // and its 'people' icon but gets the label 'You'. A section without an entry, such as 'chat',
  // keeps its own words, since spreading undefined adds nothing.
  return SIMPLE_SETTINGS.flatMap(id =>
    built.filter(section => section.id === id).map(section => ({ ...section, ...SIMPLE_WORDS[section.id] })),
  )
}
