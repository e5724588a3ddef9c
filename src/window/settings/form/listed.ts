import type { Option } from '../../ui/fields/option'

/** The options of a list, with one more for a value in force that none of them has. */
export const listed = (
  options: readonly Option<string>[],
  value: string,
  label = value,
): readonly Option<string>[] =>
  options.some(option => option.value === value) ? options : [...options, { value, label }]
