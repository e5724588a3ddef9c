/** The setups that the manager offers, as the cards to pick from. */
import type { Proposal, ProposedArea, ProposedHire } from '../../../shared/agents/proposals'

export type SetupChoice = {
  readonly key: 'manager' | 'suggested' | 'full'
  readonly title: string
  readonly lines: readonly [string, string]
  /** The teams that it makes. */
  readonly areas: readonly ProposedArea[]
  /** What the engine is told: the teams without hires, or one of the setups on offer. */
  readonly option: number | undefined
  readonly suggested?: true
}

const WITHOUT_HIRES = -1

const MANAGER_ONLY = [
  'Your manager does everything and tells you when a hire would help.',
  'No hires to start.',
] as const

type Staffed = ProposedArea & { readonly hire: ProposedHire }

const withHire = (areas: readonly ProposedArea[]): readonly Staffed[] =>
  areas.flatMap(area => (area.hire ? [{ ...area, hire: area.hire }] : []))

/** "Iris for Bookings.", "Maya for Bookings, and 2 more." */
export const hireLine = (areas: readonly ProposedArea[]): string => {
  const [first, ...others] = withHire(areas)
  if (!first) return ''
  return `${first.hire.name} for ${first.name}${others.length ? `, and ${others.length} more` : ''}.`
}

/** At most three: the manager alone, what the manager suggests, and the setup with the most hires beyond that. */
export const setupChoices = ({ options, areas = [] }: Proposal): readonly SetupChoice[] => {
  const [suggestion = { label: '', areas }, ...others] = options ?? []
  const hires = withHire(suggestion.areas).length
  const suggested = {
    key: 'suggested',
    areas: suggestion.areas,
    option: options?.length ? 0 : undefined,
    suggested: true,
  } as const
  if (!hires) {
    return [{ ...suggested, title: 'Just a manager', lines: MANAGER_ONLY }, ...fullTeam(others, hires)]
  }
  const named = suggestion.label === 'Suggested' ? '' : suggestion.label
  const counted = hires === 1 ? 'Manager and one hire' : `Manager and ${hires} hires`
  return [
    {
      key: 'manager',
      title: 'Just a manager',
      lines: MANAGER_ONLY,
      areas: suggestion.areas.map(area => ({ ...area, hire: undefined })),
      option: WITHOUT_HIRES,
    },
    {
      ...suggested,
      title: named || counted,
      lines: [
        hireLine(suggestion.areas),
        suggestion.line || 'Your manager handles the rest and checks the work.',
      ],
    },
    ...fullTeam(others, hires),
  ]
}

const fullTeam = (others: NonNullable<Proposal['options']>, hires: number): readonly SetupChoice[] => {
  const counts = others.map(({ areas }) => withHire(areas).length)
  const most = Math.max(...counts)
  const at = counts.indexOf(most)
  const full = others[at]
  if (!full || most <= hires) return []
  const everyTeam = most === full.areas.length
  return [
    {
      key: 'full',
      title: everyTeam ? 'A full team' : full.label,
      lines: [
        everyTeam ? 'One hire for each team.' : hireLine(full.areas),
        full.line || 'Your manager hands out the work and checks it.',
      ],
      areas: full.areas,
      option: at + 1,
    },
  ]
}
