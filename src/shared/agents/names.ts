/** The first names that hires go by in the Focused view, where the team is made of people. */
import { sameName } from '../basics/words'
import type { ProposedHire } from './proposals'

/** Tried in this order. */
// prettier-ignore
export const FIRST_NAMES: readonly string[] = [
  'Maya', 'Theo', 'Priya', 'Jonah', 'Nadia', 'Omar', 'Lena', 'Marcus', 'Iris', 'Felix', 'Rosa', 'Kenji', 'Amara',
  'Elliot', 'Sana', 'Diego', 'Hazel', 'Malik', 'Wren', 'Tomas', 'Leila', 'Owen', 'Zara', 'Ruth', 'Ines', 'Caleb',
  'Noor', 'Pablo', 'Greta', 'Idris', 'June', 'Soren',
]

/** The business's checker: its name while that is free, and its role as the owner reads it. */
export const CHECKER_NAME = 'Priya'
export const CHECKER_ROLE = 'Quality check'

/** A first name that nobody has. Once all are in use they get numbers: "Maya 2". */
export const pickName = (
  taken: readonly string[],
  avoid: readonly string[] = [],
  preferred?: string,
): string => {
  const names = [...taken, ...avoid]
  const free = [...(preferred ? [preferred] : []), ...FIRST_NAMES].find(name => !clashes(name, names))
  if (free) return free
  for (let number = 2; ; number++) {
    const numbered = FIRST_NAMES.map(name => `${name} ${number}`)
    const unused = numbered.find(name => !names.some(other => sameName(other, name)))
    if (unused) return unused
  }
}

/** Whether a name is one that a person could have, and not a job. */
const looksLikeFirstName = (name: string, role = ''): boolean => {
  const trimmed = name.trim()
  if (!trimmed || trimmed.length > LONGEST_NAME || trimmed.split(/\s+/).length > 2) return false
  return !sameName(trimmed, role) && !JOB_WORD.test(trimmed)
}

/**
 * The hire under a first name of its own. A name that was really a job becomes the role, where there is none. Those
 * `onOffer` may join too, so none of their names is picked; the lead may give one of them again.
 */
export const withFirstName = (
  hire: ProposedHire,
  taken: readonly string[],
  avoid: readonly string[],
  onOffer: readonly string[] = [],
): ProposedHire => {
  const name = hire.name.trim()
  const role = hire.role.trim() || !name ? hire.role : name
  const isUsable = looksLikeFirstName(name, role) && !clashes(name, [...taken, ...avoid])
  return { ...hire, name: isUsable ? name : pickName([...taken, ...onOffer], avoid), role }
}

const LONGEST_NAME = 20

const JOB_WORD =
  /\b(writer|analyst|manager|coordinator|assistant|specialist|lead|designer|researcher|editor|marketer|planner|strategist|agent|bot|helper|developer|engineer)\b/i

const firstWord = (name: string): string => name.trim().toLowerCase().split(/\s+/)[0] ?? ''

const clashes = (name: string, others: readonly string[]): boolean =>
  others.some(other => firstWord(other) === firstWord(name))
