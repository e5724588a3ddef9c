/** A record with some fields changed; one given without a value is removed. It is the same record when none differs. */
export const withFields = <Fields extends object>(
  record: Fields,
  patch: NoInfer<Partial<Fields>>,
): Fields => {
  const changes = Object.entries(patch).filter(([name, value]) => Reflect.get(record, name) !== value)
  if (!changes.length) return record
  const changed = { ...record, ...patch }
  for (const [name, value] of Object.entries(patch)) {
    if (value === undefined) Reflect.deleteProperty(changed, name)
  }
  return changed
}
