/** The role to show beside a name; nothing when there is none, or when it only says the name again. */
export const roleOf = ({
  name,
  role,
}: {
  readonly name: string
  readonly role: string
}): string | undefined => {
  const shown = role.trim()
  return shown.toLowerCase() === name.trim().toLowerCase() ? undefined : shown || undefined
}
