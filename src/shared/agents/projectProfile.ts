/** What one project is made of. It decides which specialists and which goals the project is offered first. */
import { unique } from '../basics/lists'
import { isRecord, isText, listOf, own } from '../basics/shapes'
import { paragraphs } from '../basics/words'
import { EXTRAS, partInfo, type ProjectExtra, type ProjectPart, QA, type Starter } from './projectParts'

/** The parts in the order the person ticked them, and the extra roles. */
export type ProjectProfile = {
  readonly parts: readonly ProjectPart[]
  readonly extras: readonly ProjectExtra[]
}

/** One part that a folder seems to hold, such as a website. */
export type DetectedPart = {
  readonly id: ProjectPart
  /** The folder it is in, relative to the project's; empty for the project's own. */
  readonly where: string
  /** What gave it away, shown to the person. */
  readonly why: string
}

/** "Express, in server/". */
export const evidence = ({ why, where }: DetectedPart): string => (where ? `${why}, in ${where}/` : why)

/** A saved profile in today's shape. Older versions saved one kind of project, and packs of roles. */
export const normalizeProfile = (saved: unknown): ProjectProfile | undefined => {
  if (!isRecord(saved)) return undefined
  if (Array.isArray(saved.parts)) {
    return { parts: saved.parts.filter(isPart), extras: listOf(saved.extras).filter(isExtra) }
  }
  const packs = listOf(saved.packs).filter(isText)
  const ofKind = own(LEGACY_KIND, String(saved.kind)) ?? []
  return {
    parts: unique(packs.includes('research') ? [...ofKind, 'research'] : ofKind),
    extras: unique(packs.flatMap(pack => own(LEGACY_PACK, pack) ?? [])),
  }
}

/** The ids of a newer version stay, so that a save doesn't lose them. Whatever reads a profile passes over them. */
const isPart = (id: unknown): id is ProjectPart => isText(id)
const isExtra = (id: unknown): id is ProjectExtra => isText(id)

const LEGACY_KIND: Readonly<Record<string, readonly ProjectPart[]>> = {
  web: ['webapp'],
  backend: ['backend'],
  mobile: ['mobile'],
  data: ['data'],
  infra: ['infra'],
  design: ['brand', 'visuals'],
  research: ['research', 'analysis'],
  business: ['operations', 'campaigns', 'finance'],
}

const LEGACY_PACK: Readonly<Record<string, readonly ProjectExtra[]>> = {
  pm: ['pm'],
  design: ['designer', 'copywriter'],
}

/** The roles that a team for the profile begins with. Of two with one name, the later takes the earlier's place. */
export const rosterFor = ({ parts, extras }: ProjectProfile): readonly Starter[] => {
  const known = parts.flatMap(id => partInfo(id) ?? [])
  const starters = [
    ...known.flatMap(({ roster }) => roster),
    ...(known.some(({ category }) => category === 'software') ? [QA] : []),
    ...extras.flatMap<Starter>(id => EXTRAS.find(extra => extra.id === id)?.roster ?? []),
  ]
  return [...new Map(starters.map(starter => [starter.name, starter])).values()]
}

/** What the lead is told of a project before it looks through the folder. */
export const profileBrief = (profile: ProjectProfile, detected: readonly DetectedPart[] = []): string => {
  const parts = profile.parts.flatMap(id => partInfo(id) ?? [])
  const madeOf = parts.map(({ id, label }) => {
    const found = detected.find(part => part.id === id)
    return `- ${label} (${found ? evidence(found) : 'the user ticked it'})`
  })
  return paragraphs(
    parts.length > 0 && ['The project is made of:', ...madeOf].join('\n'),
    [
      'A starting roster for those parts (merge, drop or rename roles to fit; keep it small):',
      ...rosterFor(profile).map(({ name, role }) => `- ${name}: ${role}`),
    ].join('\n'),
    parts.length > 0 && `While exploring, look for ${parts.map(({ lookFor }) => lookFor).join('; ')}.`,
  )
}

/** First goals that suit a project of these parts. */
export const goalSuggestions = (parts: readonly ProjectPart[]): readonly string[] => {
  const goals = GOALS.filter(([, suits]) => suits.some(id => parts.includes(id))).map(([goal]) => goal)
  return goals.length ? goals.slice(0, MOST_GOALS) : ["Tell me what this project is and where it's headed"]
}

const MOST_GOALS = 4

const BUILT: readonly ProjectPart[] = ['webapp', 'desktop', 'mobile', 'backend', 'library']

const GOALS: readonly (readonly [goal: string, suits: readonly ProjectPart[]])[] = [
  ['Get it building with the tests passing', BUILT],
  ['Fix the most visible bug', BUILT],
  ['Get a release build ready to share', ['desktop', 'mobile']],
  ['Improve the landing page', ['website']],
  ["Draft this month's campaign", ['copy', 'campaigns', 'social']],
  ['Audit the site and list the top fixes', ['seo']],
  ['Answer the main question, with sources', ['research', 'analysis']],
  ['Tidy up the main screens', ['brand', 'ui', 'visuals']],
  ['Write down how things run today', ['operations', 'finance']],
]
