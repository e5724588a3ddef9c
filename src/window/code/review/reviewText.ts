/** The comments of a review, and the one message that they become. */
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

export const reviewMessage = (comments: readonly ReviewComment[]): string =>
  [
    'Review comments on your changes. Address each one, then say what you changed.',
    '',
    ...comments.map(
      ({ path, line, code, text }) =>
        `- ${path}:${line} (\`${code.trim().slice(0, LONGEST_CODE)}\`): ${text}`,
    ),
  ].join('\n')

/** Who wrote one of the files last. Paths are absolute. */
export const lastAuthor = (outputs: readonly OutputEntry[], files: ReadonlySet<string>): string | undefined =>
  outputs
    .filter(({ path }) => files.has(path))
    .reduce<OutputEntry | undefined>(
      (last, output) => (last && last.at > output.at ? last : output),
      undefined,
    )?.agentId
