/** The week's plan as the manager sends it, made into the one that the owner sees. */
import { shorten } from '../basics/cutText'
import { sameName } from '../basics/words'
import type { JobSize } from '../board/jobs'
import type { Rhythm, WeekChoice, WeekRow } from './business'
import { tidyRhythm } from './rhythms'

type SentRhythm = Parameters<typeof tidyRhythm>[0]

type SentRow = Pick<WeekRow, 'title' | 'brief' | 'size' | 'repeatAs' | 'better'> & {
  /** An id or a name. */
  readonly hire: string
  /** For the manager's own jobs. */
  readonly team?: string
  readonly rhythm?: SentRhythm
  readonly quick?: boolean
}

type SentChoice = {
  readonly text: string
  readonly options: readonly { readonly label: string; readonly rhythm?: SentRhythm }[]
  readonly recommended: string
  /** The row whose rhythm it sets, counted from 1 in the rows sent. */
  readonly row?: number
}

export type SentPlan = { readonly rows: readonly SentRow[]; readonly choices?: readonly SentChoice[] }

export const LONGEST_JOB_TITLE = 80
export const MOST_CHOICES = 3

/** What the message box begins with when the owner wants the plan changed. */
export const planToChange = (heading: string, lines: readonly string[]): string =>
  [`${heading}:`, ...lines.map(line => `- ${line}`), '', CHANGE].join('\n')

const CHANGE = "I'd like to change: "

/** Whether a message asks for a change of the plan that it repeats. */
export const changesPlan = (text: string): boolean => text.includes(`\n\n${CHANGE.trim()}`)

/** The rows that somebody can do, and their choices. `omitted` names those whom the other rows were for. */
export const tidyPlan = (
  sent: SentPlan,
  whoDoes: (row: SentRow) => Pick<WeekRow, 'hireId' | 'areaId'> | undefined,
): { rows: readonly WeekRow[]; choices: readonly WeekChoice[]; omitted: readonly string[] } => {
  let kept = 0
  const rows = sent.rows.map(row => {
    const who = whoDoes(row)
    return who && { id: `r${++kept}`, ...who, ...tidyRow(row) }
  })
  const choices = (sent.choices ?? []).slice(0, MOST_CHOICES).map((choice, at): WeekChoice => {
    const rowId = rows[(choice.row ?? 0) - 1]?.id
    return { id: `c${at + 1}`, ...tidyChoice(choice), ...(rowId && { rowId }) }
  })
  return {
    rows: rows.flatMap(row => row ?? []),
    choices,
    omitted: sent.rows.flatMap(({ hire }, at) => (rows[at] ? [] : hire)),
  }
}

const tidyRow = (row: SentRow): Omit<WeekRow, 'id' | 'hireId'> => {
  const rhythm = tidyRhythm(row.rhythm)
  const [repeatAs, better] = [row.repeatAs?.trim(), row.better?.trim()]
  return {
    title: shorten(row.title.trim(), LONGEST_JOB_TITLE),
    brief: row.brief.trim(),
    ...(row.size && { size: row.size }),
    ...(row.quick && { quick: true }),
    ...(rhythm && { rhythm }),
    ...(repeatAs && { repeatAs: shorten(repeatAs, 60) }),
    ...(better && { better: shorten(better, 120) }),
  }
}

const tidyChoice = (choice: SentChoice): Omit<WeekChoice, 'id'> => {
  const labelOf = (text: string): string => shorten(text.trim(), 40)
  const options = choice.options.map(option => {
    const rhythm = tidyRhythm(option.rhythm)
    return { label: labelOf(option.label), ...(rhythm && { rhythm }) }
  })
  const picked = options.find(({ label }) => sameName(label, labelOf(choice.recommended))) ?? options[0]
  return { text: choice.text.trim(), options, recommended: picked?.label ?? '' }
}

const SIZE_ORDER: Readonly<Record<JobSize, number>> = { small: 0, routine: 1, hard: 2 }

/** The row that gives the owner something to read soonest. `waiting` counts a hire's questions that the owner has. */
export const pickQuickRow = (
  rows: readonly WeekRow[],
  waiting: (hireId: string) => number,
): WeekRow | undefined =>
  rows.find(({ quick }) => quick) ??
  rows.toSorted(
    (a, b) =>
      SIZE_ORDER[a.size ?? 'routine'] - SIZE_ORDER[b.size ?? 'routine'] ||
      waiting(a.hireId) - waiting(b.hireId) ||
      a.brief.length - b.brief.length,
  )[0]

/** The rows with this one in front, as the only quick one. */
export const withQuickRow = (rows: readonly WeekRow[], quick: WeekRow | undefined): readonly WeekRow[] => [
  ...(quick ? [{ ...quick, quick: true, size: 'small' } as const] : []),
  ...rows.filter(row => row !== quick).map(row => ({ ...row, quick: undefined })),
]

/**
 * How often a job comes back, as the owner picked. A choice in which any option has a rhythm sets how often, so its
 * option without one is "just this once".
 */
export const chosenRhythm = (
  row: WeekRow,
  choices: readonly WeekChoice[],
  pickIn: (choice: WeekChoice) => string | undefined,
): Rhythm | undefined => {
  const picked = choices
    .filter(({ rowId, options }) => rowId === row.id && options.some(({ rhythm }) => rhythm))
    .map(choice => choice.options.find(({ label }) => label === pickIn(choice))?.rhythm)
  if (!picked.length) return row.rhythm
  return picked.every(Boolean) ? picked[0] : undefined
}
