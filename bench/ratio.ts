/** What the benches print: how much longer something takes than the least it could take. */

export const median = (values: readonly number[]): number =>
  values.toSorted((one, other) => one - other)[Math.floor(values.length / 2)] ?? NaN

/** Prints one result beside what it aims for. It is a line of the table that a run of all measures ends with. */
export const print = (what: string, result: string, aim: string): void =>
  console.log(`${what.padEnd(58)} ${result.padStart(8)}   (aim: ${aim})`)

/** Prints a result that only says more than another line. It shows when its measure is named. */
export const detail: typeof print = (...line) => {
  if (process.env.BENCH_DETAILS) print(...line)
}

export const ratio = (measured: readonly number[], least: readonly number[]): string =>
  (median(measured) / median(least)).toFixed(2)

/** How often something is tried: the first number when its measure is named, the second when all measures run. */
export const thorough = (named: number, amongAll: number): number =>
  process.env.BENCH_DETAILS ? named : amongAll
