/** The comments of a review, and the one message that they become. */
import { cutText } from '../../../shared/basics/cutText'
import type { OutputEntry } from '../../../shared/chat/work'

export type ReviewComment = {
  /** As the list of changes has it. */
  readonly path: string
  readonly line: number
  /** That line's text. */
  readonly code: string
  readonly text: string
}

const LONGEST_CODE = 80

/** `place` is the branch or commit that has the changes, for an agent that may not work there. */
export const reviewMessage = (comments: readonly ReviewComment[], place?: string): string =>
  [
    `Review comments on your changes${place ? ` ${placeText(place)}` : ''}. Address each one, then say what you changed.`,
    '',
    ...comments.map(
      ({ path, line, code, text }) =>
        `- ${path}:${line} (\`${cutText(code.trim(), LONGEST_CODE)}\`): ${text}`,
    ),
  ].join('\n')

const placeText = (place: string): string =>
  /^[0-9a-f]{40}$/.test(place) ? `in commit ${place.slice(0, 10)}` : `on the branch ${place}`

/** Who wrote one of the files last. Paths are absolute. */
export const lastAuthor = (outputs: readonly OutputEntry[], files: ReadonlySet<string>): string | undefined =>
  outputs
    .filter(({ path }) => files.has(path))
    .reduce<OutputEntry | undefined>(
      (last, output) => (last && last.at > output.at ? last : output),
      undefined,
    )?.agentId
