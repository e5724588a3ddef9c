/** What matters now in one business, in a few short lines. */
import type { AgentInfo } from '../../../shared/agents/agents'
import { dayOfYear } from '../../../shared/basics/clock'
import { sum, unique } from '../../../shared/basics/lists'
import { daysAgo, localDay } from '../../../shared/basics/localDay'
import type { Timestamp } from '../../../shared/basics/timestamp'
import { dotted, quoted } from '../../../shared/basics/words'
import { MANAGER } from '../../../shared/focused/firstRun'
import type { NeedsYouItem } from '../../../shared/focused/needs/items'
import { officeWaitsFor } from '../../../shared/standing/projectNeeds'
import type { OfficeState } from '../../app/state/officeState'
import { rowOfCard, officeNeeds, teamNeeds } from '../../focused/needs/officeNeeds'
import type { StatusTone } from '../../focused/people/status'
import { statusOf, teamTone } from '../../focused/people/status'

/**
 * The kind tells which fields a line has. An idle line comes only when there is no open plan, no
 * need and nobody busy, so it doesn't stand beside those kinds.
 */
export type BusinessLine =
  /** The week's plan waits for the owner. */
  | { readonly kind: 'week'; readonly text: string }
  | { readonly kind: 'needs'; readonly need: NeedsYouItem }
  /** Further needs than there is room for. */
  | { readonly kind: 'more'; readonly text: string }
  /** Who works, and on what when that is known. */
  | { readonly kind: 'working'; readonly name: string; readonly what: string | undefined }
  | { readonly kind: 'idle'; readonly text: string }
  | { readonly kind: 'finished'; readonly text: string; readonly tip: string }
  | { readonly kind: 'next'; readonly text: string }

export type BusinessTeam = {
  readonly id: string
  readonly name: string
  /**
   * The hires whose area is this team. A hire whose area matches no team still counts in the
   * summary's hires.
   */
  readonly people: readonly AgentInfo[]
  readonly tone: StatusTone
  readonly needs: number
}

export type BusinessSummary = {
  /** The manager. */
  readonly lead: AgentInfo | undefined
  readonly hires: number
  readonly teams: readonly BusinessTeam[]
  readonly needs: readonly NeedsYouItem[]
  /** How many things wait for the owner, the week's plan included. */
  readonly waiting: number
  /** How many people are busy. */
  readonly working: number
  readonly lines: readonly BusinessLine[]
}

/**
 * Shared by all calls without an office. Its lines are empty, without even "All caught up", since
 * nothing is known yet.
 */
const NOTHING: BusinessSummary = {
  lead: undefined,
  hires: 0,
  teams: [],
  needs: [],
  waiting: 0,
  working: 0,
  lines: [],
}

/** Each office's latest, which holds until the office changes or the day ends. */
const latest = new WeakMap<OfficeState, { readonly day: string; readonly summary: BusinessSummary }>()

/**
 * Offices are told apart by identity, so a changed office must be a new object. One that was
 * altered in place would keep its old summary until the next day.
 */
export const businessSummary = (
  office: OfficeState | undefined,
  now: Timestamp = Date.now(),
): BusinessSummary => {
  if (!office) return NOTHING
  const day = localDay(now)
  const known = latest.get(office)
  // The day is enough as a key because the lines that use the time look only at whole days: what
  // finished today and when the next job is due.
  if (known?.day === day) return known.summary
  const summary = summaryOf(office, now)
  latest.set(office, { day, summary })
  return summary
}

/**
 * A plan, three needs and the line for further needs fill this exactly, which then leaves no room
 * for work, finished jobs or the next one.
 */
const MOST_LINES = 5
const MOST_NEEDS = 3
const MOST_BUSY = 2

const summaryOf = (office: OfficeState, now: Timestamp): BusinessSummary => {
  const { agents, areas = [], week } = office
  // People include the manager, so the manager can show as busy, while hires are people without
  // the manager.
  const people = agents.filter(({ builtIn }) => !builtIn)
  const hires = people.filter(({ orchestrator }) => !orchestrator)
  const { items: needs } = officeNeeds(office)
  const busy = people.flatMap(person => {
    const { tone, detail } = statusOf(person, office)
    return tone === 'busy' ? { name: person.name, what: detail } : []
  })
  const lead = agents.find(({ orchestrator }) => orchestrator)
  const isPlanned = week?.status === 'open'
  // The order is the priority, as the list is cut from its end. With an open plan, four needs and
  // one busy person it holds the plan, three needs, "and 1 more that needs you", and the working
  // line is lost.
  const lines: readonly (BusinessLine | undefined)[] = [
    isPlanned ? { kind: 'week', text: `${lead?.name ?? MANAGER.name}'s plan is ready` } : undefined,
    ...needs.slice(0, MOST_NEEDS).map(need => ({ kind: 'needs', need }) as const),
    needs.length > MOST_NEEDS
      ? {
          kind: 'more',
          text: `and ${needs.length - MOST_NEEDS} more that ${needs.length - MOST_NEEDS === 1 ? 'needs' : 'need'} you`,
        }
      : undefined,
    ...busy.slice(0, MOST_BUSY).map(person => ({ kind: 'working', ...person }) as const),
    isPlanned || needs.length || busy.length
      ? undefined
      : { kind: 'idle', text: officeWaitsFor(office) ?? 'All caught up' },
    finishedLine(office, now),
    nextLine(office, now),
  ]
  // The figures come from the full lists, not from the lines that fit: four needs and an open plan
  // make waiting 5, though only three needs are spelled out.
  return {
    lead,
    hires: hires.length,
    teams: areas.map(({ id, name }) => {
      const team = hires.filter(({ area }) => area === id)
      const ids = team.map(person => person.id)
      return { id, name, people: team, tone: teamTone(team, office), needs: teamNeeds(office, ids) }
    }),
    needs,
    waiting: needs.length + Number(isPlanned),
    working: busy.length,
    lines: lines.flatMap(line => line ?? []).slice(0, MOST_LINES),
  }
}

const MOST_FINISHED = 2

/** What waits for the owner's yes isn't finished, and stands among what needs them. */
const finishedLine = (office: OfficeState, now: Timestamp): BusinessLine | undefined => {
  const { changelog = [] } = office
  // A time after now counts as today too. Entries without a card stay in; one whose card still has
  // a row among the needs is left out, so that the same job isn't told twice.
  const today = changelog
    .filter(({ kind, at }) => kind === 'finished' && daysAgo(at, now) <= 0)
    .filter(({ cardId }) => !cardId || !rowOfCard(office, cardId))
    .toSorted((a, b) => b.at - a.at)
  // Duplicates go by title, so two different jobs named alike count once. Entries with no title at
  // all are dropped.
  const titles = unique(today.map(({ cardTitle, title }) => cardTitle || title || '').filter(Boolean)).map(
    quoted,
  )
  if (!titles.length) return undefined
  // Zero or negative when there are at most two titles, and then nothing is added. The titles A, B
  // and C give “A”, “B” and 1 more, with all three in the tip.
  const others = titles.length - MOST_FINISHED
  const text = `Finished today: ${titles.slice(0, MOST_FINISHED).join(', ')}`
  return { kind: 'finished', text: others > 0 ? `${text} and ${others} more` : text, tip: titles.join('\n') }
}

/** The standing job that is due first. */
const nextLine = ({ areas = [] }: OfficeState, now: Timestamp): BusinessLine | undefined => {
  // A job whose time has passed still sorts first and reads as today. Without a job that runs,
  // next is undefined and so is the line.
  const [next] = areas
    .flatMap(({ routines = [] }) => routines)
    .filter(({ paused }) => !paused)
    .toSorted((a, b) => a.nextAt - b.nextAt)
  // "Newsletter (Mondays)" due in one day reads "Next: Newsletter, tomorrow". A title that is
  // nothing but a bracket is kept whole, as the cut would leave it empty.
  return next && { kind: 'next', text: `Next: ${withoutBrackets(next.title)}, ${dayWord(next.nextAt, now)}` }
}

/** "Weekly newsletter (Mondays)" without its end, also when the bracket was cut off. */
const withoutBrackets = (title: string): string => title.replace(/\s*\([^()]*\)?\s*$/, '') || title

const A_WEEK = 7

/** The day of something to come: within a week by its name, later by its date. */
export const dayWord = (at: Timestamp, now: Timestamp): string => {
  // daysAgo is negative for what is to come, so the sign is turned: 6 gives a weekday, while 7
  // gives a date, since that weekday would be today's own name.
  const days = -daysAgo(at, now)
  if (days <= 0) return 'today'
  if (days === 1) return 'tomorrow'
  return days < A_WEEK ? new Date(at).toLocaleDateString([], { weekday: 'long' }) : dayOfYear(at)
}

export const greeting = (hour: number): string =>
  hour < 12 ? 'Good morning' : hour < 18 ? 'Good afternoon' : 'Good evening'

/** How all businesses stand, in a line. */
export const summaryLine = (businesses: readonly Pick<BusinessSummary, 'waiting' | 'working'>[]): string => {
  const needs = sum(businesses.map(({ waiting }) => waiting))
  const working = sum(businesses.map(business => business.working))
  // False when something waits or there is just one business. It is used only when nobody works,
  // so "All quiet" can't stand next to a count of people.
  const quiet = !needs && businesses.length > 1 && 'All quiet'
  return dotted(
    needs ? `${needs} ${needs === 1 ? 'thing needs' : 'things need'} you` : 'Nothing needs you',
    working ? `${working} ${working === 1 ? 'person' : 'people'} working` : quiet,
  )
}
