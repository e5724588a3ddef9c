/** Puts an entry last in a map that keeps only its latest ones, and those that `isInUse` names. */
export const putLatest = <Value>(
  map: Map<string, Value>,
  key: string,
  value: Value,
  most: number,
  isInUse: (key: string) => boolean = () => false,
): void => {
  map.delete(key)
  map.set(key, value)
  for (const oldest of map.keys()) {
    if (map.size <= most) return
    if (oldest !== key && !isInUse(oldest)) map.delete(oldest)
  }
}
