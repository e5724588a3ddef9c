type Named = { readonly name: string; readonly role: string }

/** The role to show beside a name; nothing when there is none, or when it only says the name again. */
export const roleOf = ({ name, role }: Named): string | undefined => {
  const shown = role.trim()
  return shown.toLowerCase() === name.trim().toLowerCase() ? undefined : shown || undefined
}

/** "Maya, Content writer", or the name alone. */
export const nameWithRole = (person: Named): string =>
  [person.name, roleOf(person)].filter(Boolean).join(', ')

/** A longer role is a sentence, which a hire's duties say better. */
const LONGEST_ROLE = 40

/** The same of somebody who is only suggested. */
export const suggestedHire = ({ name, role }: Named): string =>
  nameWithRole({ name: name.trim(), role: role.length > LONGEST_ROLE ? '' : role })
