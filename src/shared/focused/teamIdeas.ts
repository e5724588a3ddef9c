/** Noticing that a business's teams no longer fit its work, from the titles of its jobs. */
import { shorten } from '../basics/cutText'
import { DAY } from '../basics/durations'
import { own } from '../basics/shapes'
import type { Timestamp } from '../basics/timestamp'
import { quoted, sameName } from '../basics/words'

type By<Value> = Readonly<Record<string, Value>>

/** The counts only grow. Kinds stand in the order in which they were first counted. */
export type TeamIdeas = {
  /** By kind: the jobs that went to no team, and the last of their titles. */
  readonly noTeam?: By<{ readonly n: number; readonly titles: readonly string[] }>
  /** By a team's lead, then by kind: the jobs it was given. */
  readonly byLead?: By<By<number>>
  /** By a hint's key: when it was last given. */
  readonly hinted?: By<Timestamp>
  /** By a team's name in lower case: until when the owner put it off. */
  readonly notNow?: By<Timestamp>
}

/** How long Not now holds a team off, and how long a hint isn't given again. */
const NOT_NOW_MS = 14 * DAY

/** So many jobs make a pattern. */
const ENOUGH = 3

const anyOf = (keywords: string): RegExp => new RegExp(String.raw`\b(?:${keywords})\b`, 'i')

/** Tried in this order. */
const KINDS = {
  Marketing: anyOf(
    'marketing|campaigns?|ads?|advert\\w*|newsletters?|seo|brand\\w*|promo\\w*|social media|instagram|facebook|tiktok|linkedin|posts?|landing page|email blast',
  ),
  Sales: anyOf(
    'sales|leads?|prospects?|outreach|pipeline|proposals?|quotes?|deals?|follow[- ]?ups?|cold emails?|cold calls?|demos?',
  ),
  Finance: anyOf(
    'invoices?|invoicing|bookkeeping|books|expenses?|budgets?|tax|taxes|payroll|cash ?flow|receipts?|accounts? payable|accounts? receivable|reconcil\\w*|pricing',
  ),
  'Customer care': anyOf(
    'customer support|customer service|customer questions?|customer replies|support tickets?|complaints?|refunds?|returns?|reviews?|faqs?|inbox',
  ),
  Operations: anyOf(
    'schedul\\w*|inventory|stock|suppliers?|vendors?|orders?|shipping|deliver\\w*|logistics|bookings?|appointments?|rota|shifts?',
  ),
  Hiring: anyOf(
    'hiring|recruit\\w*|job posts?|job ads?|job descriptions?|candidates?|interviews?|onboarding new staff',
  ),
  Research: anyOf(
    'research|competitors?|market scan|market study|market research|survey|analysis|benchmark\\w*',
  ),
  Content: anyOf(
    'blog|articles?|case study|case studies|copy|copywriting|scripts?|videos?|podcasts?|guides?|ebooks?',
  ),
}

/** The kind of work that a title names, if any. */
const jobKind = (title: string): string | undefined =>
  Object.entries(KINDS).find(([, keywords]) => keywords.test(title))?.[0]

type NewJob = {
  readonly title: string
  readonly agentId: string
  /** The agent's team, and whether it leads that. */
  readonly areaId?: string
  readonly isLead?: boolean
}

export const countJob = (ideas: TeamIdeas, { title, agentId, areaId, isLead }: NewJob): TeamIdeas => {
  const kind = jobKind(title)
  if (!kind || (areaId && !isLead)) return ideas
  if (areaId) {
    const counts = own(ideas.byLead, agentId)
    const counted = { ...counts, [kind]: (own(counts, kind) ?? 0) + 1 }
    return { ...ideas, byLead: { ...ideas.byLead, [agentId]: counted } }
  }
  const { n = 0, titles = [] } = own(ideas.noTeam, kind) ?? {}
  const counted = { n: n + 1, titles: [...titles, shorten(title, 80)].slice(-3) }
  return { ...ideas, noTeam: { ...ideas.noTeam, [kind]: counted } }
}

const keyOf = (teamName: string): string => teamName.trim().toLowerCase()

/** The owner said Not now to a team. */
export const putOff = (ideas: TeamIdeas, name: string, now: Timestamp): TeamIdeas => ({
  ...ideas,
  notNow: { ...ideas.notNow, [keyOf(name)]: now + NOT_NOW_MS },
})

/** Until when a team is put off; nothing when it isn't any more. */
export const notNowFor = (ideas: TeamIdeas, name: string, now: Timestamp): Timestamp | undefined => {
  const until = own(ideas.notNow, keyOf(name)) ?? 0
  return until > now ? until : undefined
}

type BusinessNow = {
  readonly now: Timestamp
  readonly teams: readonly {
    readonly name: string
    readonly lead?: { readonly id: string; readonly name: string }
  }[]
  /** By agent: its jobs that wait. */
  readonly backlog: ReadonlyMap<string, number>
}

type TeamHint = { readonly key: string; readonly line: string }

/** The first thing worth pointing out to the manager that wasn't pointed out lately. */
export const teamHint = (ideas: TeamIdeas, business: BusinessNow): TeamHint | undefined => {
  const { now, teams, backlog } = business
  const couldBeTeam = (kind: string): boolean =>
    !teams.some(({ name }) => sameName(name, kind)) && !notNowFor(ideas, kind, now)
  const led = teams.flatMap(({ name, lead }) => (lead ? { team: name, ...lead } : []))

  const noTeam = Object.entries(ideas.noTeam ?? {})
    .filter(([kind, { n }]) => n >= ENOUGH && couldBeTeam(kind))
    .map(([kind, { n, titles }]) => ({
      key: `noteam:${kind}`,
      line: `${n} ${kind.toLowerCase()} jobs have gone to no team lately (${titles.map(quoted).join(', ')}). If a ${kind} team would help the owner, suggest it with \`suggest_team\` (one plain sentence why; a first hire only if one has earned its place).`,
    }))
  const twoKinds = led.flatMap(({ team, id, name }) => {
    const counts = Object.entries(own(ideas.byLead, id) ?? {})
    const kinds = counts.flatMap(([kind, n]) => (n >= ENOUGH ? kind : []))
    const other = kinds.find(couldBeTeam)
    if (kinds.length < 2 || !other) return []
    return {
      key: `twokinds:${id}:${other}`,
      line: `${name || 'A team lead'} (${team}) has been doing two different kinds of work: ${kinds.join(' and ').toLowerCase()}. If ${other.toLowerCase()} deserves its own team, suggest it with \`suggest_team\`.`,
    }
  })
  const behind = led.flatMap(({ team, id, name }) => {
    const waiting = backlog.get(id) ?? 0
    if (waiting < ENOUGH) return []
    return {
      key: `backlog:${id}`,
      line: `${name || 'The team lead'} has ${waiting} jobs waiting on the ${team} team. If a second hire there would help, suggest one with \`recommend_team\` (area "${team}").`,
    }
  })

  const isFresh = ({ key }: TeamHint): boolean => now - (own(ideas.hinted, key) ?? -Infinity) >= NOT_NOW_MS
  const hint = [...noTeam, ...twoKinds, ...behind].find(isFresh)
  return hint && { ...hint, line: `[Team idea] ${hint.line} If not, carry on and don't mention this.` }
}
