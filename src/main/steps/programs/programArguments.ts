/** A program's arguments, taken apart. */
export type ProgramArguments = {
  /** Each option in its place, without its dashes. */
  readonly options: readonly { readonly name: string; readonly value: string }[]
  readonly plain: readonly string[]
}

/**
 * Takes arguments apart as programs do, however their options are written: `-sXPOST`, `-X POST`, `--request=POST`.
 * `short` lists the letters that take a value, as getopt knows them: "X:" for one, "i::" when only the same word can
 * hold it. `long` lists the whole names whose value may be the next word.
 */
export const programArguments = (
  args: readonly string[],
  short: string,
  long: readonly string[] = [],
): ProgramArguments => {
  const options: { name: string; value: string }[] = []
  const plain: string[] = []
  for (let at = 0; at < args.length; at += 1) {
    const arg = args[at] ?? ''
    if (arg === '--') return { options, plain: [...plain, ...args.slice(at + 1)] }
    if (arg.startsWith('--')) {
      const [name = ''] = arg.slice(2).split('=', 1)
      const takesNext = !arg.includes('=') && long.includes(name)
      if (takesNext) at += 1
      options.push({ name, value: takesNext ? (args[at] ?? '') : arg.slice(`--${name}=`.length) })
    } else if (arg.startsWith('-') && arg !== '-') {
      const letters = Math.min(arg.length, MOST_LETTERS)
      let end = 1
      while (end < letters && !short.includes(`${arg.charAt(end)}:`)) end += 1
      for (const name of arg.slice(1, end)) options.push({ name, value: '' })
      if (end === letters) continue
      const name = arg.charAt(end)
      const takesNext = end === arg.length - 1 && !short.includes(`${name}::`)
      if (takesNext) at += 1
      options.push({ name, value: takesNext ? (args[at] ?? '') : arg.slice(end + 1) })
    } else plain.push(arg)
  }
  return { options, plain }
}

/** How many options in one word are looked at. Nobody writes as many. */
const MOST_LETTERS = 40

/**
 * Where the first argument stands that is no option, for programs that start another one with all that follows. These
 * letters take a value.
 */
export const firstPlain = (args: readonly string[], withValue: string): number => {
  for (let at = 0; at < args.length; at += 1) {
    const arg = args[at] ?? ''
    if (arg === '--') return at + 1
    if (!arg.startsWith('-')) return at
    if (!arg.startsWith('--') && withValue.includes(arg.slice(-1)) && !hasValue(arg, withValue)) at += 1
  }
  return args.length
}

/** Whether the value of an option stands in the same word, as in "-p22". */
const hasValue = (option: string, withValue: string) =>
  withValue.split('').some(letter => option.slice(1, -1).includes(letter))

/** The values given for an option, by any of its names. */
export const valuesOf = ({ options }: ProgramArguments, ...names: readonly string[]): readonly string[] =>
  options.filter(({ name }) => names.includes(name)).map(({ value }) => value)

/** The arguments that aren't options, for programs whose options take no values. */
export const plainOf = (args: readonly string[]): readonly string[] =>
  args.filter(arg => !arg.startsWith('-'))
