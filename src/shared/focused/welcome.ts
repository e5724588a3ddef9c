import { andList } from '../basics/words'

/**
 * The manager's first words once the business is set up: what it did, and what the owner does next. A business that was
 * run in the Advanced view before has people already.
 */
export const welcomeLine = (
  teams: readonly string[],
  hired: readonly string[],
  hasPeople = hired.length > 0,
): string => {
  const setUp = teams.length === 1 ? `set up the ${teams[0]} team` : `set up ${countWord(teams.length)} teams`
  const done = [teams.length && setUp, hired.length && `hired ${andList(hired)}`].filter(Boolean)
  const first = done.length ? `I ${done.join(' and ')}.` : 'Your business is set up.'
  return hasPeople
    ? `${first} Press Start on my plan when it shows up above, and I'll have something for you to read in a couple of minutes.`
    : `${first} Until you hire for ${teams.length === 1 ? 'it' : 'them'}, I'll do the work myself: press Start on my plan when it shows up above, or tell me below what you need first.`
}

const COUNTS = ['no', 'one', 'two', 'three', 'four', 'five', 'six', 'seven', 'eight', 'nine', 'ten']

/** A count as a sentence says it: in letters up to ten. */
const countWord = (count: number): string => COUNTS[count] ?? String(count)
