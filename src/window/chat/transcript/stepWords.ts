/** The pieces that step labels are made of. */
import { shorten } from '../../../shared/basics/cutText'

/** One tool call as a plain line. */
export type StepLabel = {
  /** While it runs; ends in "…". */
  readonly active: string
  readonly done: string
  /** A short outcome, such as "317 passed". */
  readonly result?: string
}

export const pair = (active: string, done: string, result?: string): StepLabel => ({
  active: `${active}…`,
  done,
  ...(result && { result }),
})

/** A path's last part. */
export const base = (path: string | undefined): string => {
  if (!path) return 'a file'
  return path.replace(/\/+$/, '').split('/').at(-1) || path
}

const LONGEST_QUOTE = 40

export const quote = (text: string): string => `“${shorten(text, LONGEST_QUOTE)}”`
