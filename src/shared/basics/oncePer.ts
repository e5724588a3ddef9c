/** Work on a value that never changes in place, done once for each. The result goes when the value does. */
export const oncePer = <Value extends object, Result extends object>(
  work: (value: Value) => Result,
): ((value: Value) => Result) => {
  const results = new WeakMap<Value, Result>()
  return value => {
    const result = results.get(value) ?? work(value)
    results.set(value, result)
    return result
  }
}
