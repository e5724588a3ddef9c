/** What the benches print: how much longer something takes than the least it could take. */

export const median = (values: readonly number[]): number =>
  values.toSorted((one, other) => one - other)[Math.floor(values.length / 2)] ?? NaN

/** Prints one result beside what it aims for. */
export const print = (what: string, result: string, aim: string): void =>
  console.log(`${what.padEnd(58)} ${result.padStart(8)}   (aim: ${aim})`)

export const ratio = (measured: readonly number[], least: readonly number[]): string =>
  (median(measured) / median(least)).toFixed(2)
