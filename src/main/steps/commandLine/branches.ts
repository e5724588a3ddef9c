/** A part of a line that runs or doesn't as a whole, such as what stands behind "then", or a function's body. */
export type Branch = {
  readonly outer: Branch | undefined
  /** How many branches it is in, itself included. */
  readonly depth: number
  /** The function that it belongs to. */
  readonly of?: string | undefined
  /** It began with "||", so it may be passed over and the line still go on. */
  readonly isElse?: boolean
  /** It may run more than once: the whole of a loop. */
  readonly isLoop?: boolean
}

export const branchIn = (outer: Branch | undefined, of = outer?.of): Branch => ({
  outer,
  depth: (outer?.depth ?? 0) + 1,
  of,
})

/** The branch of a command behind "&&" or "||", when the statement began in `start` and the command before ran in `last`. */
export const branchBehind = (sign: string, last: Branch | undefined, start: Branch | undefined): Branch => {
  const isElse = sign === '||' || last?.isElse === true
  return { ...branchIn(isElse ? start : last), isElse }
}

/** The loops and functions around a branch, itself included: what stands behind it there may run before it, too. */
export const repeatsAround = (branch: Branch | undefined): readonly Branch[] => {
  const repeats: Branch[] = []
  for (let at = branch; at; at = at.outer) if (at.isLoop || at.of !== at.outer?.of) repeats.push(at)
  return repeats
}

/** Whether all of `outer` up to there has run when a command of `branch` does. */
export const isWithin = (branch: Branch | undefined, outer: Branch | undefined): boolean => {
  let at = branch
  while (at && at.depth > (outer?.depth ?? 0)) at = at.outer
  return at === outer
}
