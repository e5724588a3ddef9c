/** One of the values a person can pick from. */
export type Option<Value extends string> = {
  readonly value: Value
  readonly label: string
  readonly disabled?: boolean
  /** It may be in force, but can't be picked. */
  readonly hidden?: boolean
}
