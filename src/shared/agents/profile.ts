/** What the person tells their agents about themselves. */
import type { Timestamp } from '../basics/timestamp'
import type { ProfileField } from '../chat/chat'

/** Private to the person: agents are given it only in turns that the person starts. */
export type Profile = {
  readonly role?: string
  /** What they know. */
  readonly expertise?: readonly string[]
  /** How they like answers. */
  readonly preferences?: readonly string[]
  /** Anything else that lasts, one line each. */
  readonly facts?: readonly string[]
  readonly updatedAt?: Timestamp
}

/** A profile as agents read it, a line for each thing; empty when it says nothing. */
export const profileLines = ({
  role = '',
  expertise = [],
  preferences = [],
  facts = [],
}: Profile): string => {
  const lines = [
    ['Role: ', role.trim()],
    ['Knows: ', listed(expertise).join(', ')],
    ['Prefers: ', listed(preferences).join('; ')],
    ...listed(facts).map(fact => ['- ', fact]),
  ]
  return lines.flatMap(([label, text]) => (text ? `${label}${text}` : [])).join('\n')
}

/** A profile with one more thing in it; the same one when it says that already. */
export const addToProfile = (profile: Profile, field: ProfileField, value: string): Profile => {
  const text = value.trim()
  if (!text) return profile
  const updatedAt = Date.now()
  const says = (item = ''): boolean => item.trim().toLowerCase() === text.toLowerCase()
  if (field === 'role') return says(profile.role) ? profile : { ...profile, role: text, updatedAt }
  const known = profile[field] ?? []
  return known.some(item => says(item)) ? profile : { ...profile, [field]: [...known, text], updatedAt }
}

const listed = (items: readonly string[]): readonly string[] => items.map(item => item.trim()).filter(Boolean)
