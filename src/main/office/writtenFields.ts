/**
 * Writes a record as JSON again and again, and each time only the fields that changed: those that are another
 * value, or a list or record with other values in it. Deeper down nothing is looked at, since a value that
 * changes there is a new one.
 */
export class WrittenFields {
  private readonly fields = new Map<string, { readonly value: unknown; readonly json: string }>()

  write(record: object): string {
    const written = Object.entries(record).flatMap(([key, value]: [string, unknown]) => {
      if (value === undefined) return []
      const before = this.fields.get(key)
      const json = before && isSame(before.value, value) ? before.json : JSON.stringify(value)
      this.fields.set(key, { value, json })
      return `${JSON.stringify(key)}:${json}`
    })
    return `{${written.join()}}`
  }
}

const isSame = (before: unknown, value: unknown): boolean => {
  if (Object.is(before, value)) return true
  if (typeof before !== 'object' || typeof value !== 'object' || !before || !value) return false
  const known: readonly [string, unknown][] = Object.entries(before)
  const now: readonly [string, unknown][] = Object.entries(value)
  return (
    known.length === now.length &&
    Array.isArray(before) === Array.isArray(value) &&
    now.every(([key, part], at) => known[at]?.[0] === key && Object.is(known[at]?.[1], part))
  )
}
