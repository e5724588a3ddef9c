/** What a reviewer is asked. It gets the brief and the result, and never the worker's chat or report. */
import { cutText } from '../basics/cutText'
import type { BoardCard } from '../board/board'
import { STALE_FLAG } from '../board/cardEdits'

/**
 * The title becomes a heading in the prompt, and the body follows as it is unless it is too long.
 */
export type JobDoc = { readonly title: string; readonly body: string }

/**
 * Everything here may be left out. A missing or blank text produces no section, so the reviewer
 * isn't shown an empty heading. `plain` changes the wording and also swaps the closing rules.
 */
type ReviewOptions = {
  /** The documents that the job made. */
  readonly docs?: readonly JobDoc[]
  /** In the Focused view's words, and with its idea of good enough. */
  readonly plain?: boolean
  /** What the owner told the hire before this job. */
  readonly known?: string | undefined
  /** What the business knows, as blocks with their own headings. */
  readonly context?: string | undefined
  /**
   * What the worker doubted, phrased to stand before a full stop, since the prompt adds one and
   * then asks for a close look at that part.
   */
  readonly unsure?: string | undefined
  /** What the owner told whoever did the work while it went on. It may take back one of their answers. */
  readonly added?: readonly string[] | undefined
}

/** The request to review a finished card that changed these files. */
export const reviewPrompt = (
  { title, description, doneWhen, ownerAnswers = [] }: BoardCard,
  files: readonly string[],
  { docs = [], plain = false, known, context, unsure, added = [] }: ReviewOptions = {},
): string =>
  [
    `Review this finished ${plain ? 'job' : 'card'}. You didn't do the work; check it. You don't get the chat or the summary of whoever did it, on purpose: judge the result.`,
    section(title, description.trim() || '(no brief)'),
    section(
      plain ? 'What done looks like' : 'Done when',
      doneWhen?.trim() || '(not given: judge it against the brief)',
    ),
    section(
      'What the owner decided while it ran',
      ownerAnswers
        .map(({ question, answer }) => `- Asked: ${question}\n  Owner's answer: ${answer}`)
        .join('\n'),
    ),
    section(
      'What the owner said while it ran',
      added.length > 0 &&
        [
          'This counts over the brief and over earlier answers, and the last of it counts most. Only a follow-up or review notes in the brief may be newer: where those differ from this, accept either.',
          ...added.map(said => `> ${said.replaceAll('\n', '\n> ')}`),
        ].join('\n\n'),
    ),
    section('What the owner told the hire before this job', known?.trim()),
    context?.trim(),
    section(
      "What the hire wasn't sure about",
      unsure?.trim() && `${unsure.trim()}. Look at that part closely.`,
    ),
    section('Documents it made', docs.map(docBlock).join('\n\n')),
    section(
      'Files changed',
      files.map(file => `- ${file}`).join('\n') || (docs.length ? '' : '(none recorded)'),
    ),
    `${howToCheck(files, docs)} Don't change, create or delete anything yourself.`,
    ...(plain ? PLAIN_RULES : RULES),
  ]
    .filter(Boolean)
    .join('\n\n')

/**
 * Gives an empty string when there is no text, which the final filter removes together with the
 * heading. Callers can therefore pass the result of `&&` or `?.` directly. The sections that must
 * appear bring their own fallback, such as `(no brief)`.
 */
const section = (heading: string, text: string | false | undefined): string =>
  text ? `## ${heading}\n\n${text}` : ''

/**
 * Counted in string length and for each document by itself, so the prompt still grows with the
 * number of documents.
 */
const LONGEST_DOC = 12_000

/**
 * A body of exactly 12,000 goes in whole, and one of 12,001 is cut. The closing note matters then:
 * without it the reviewer could take the cut for an unfinished document.
 */
const docBlock = ({ title, body }: JobDoc): string =>
  body.length > LONGEST_DOC
    ? `### ${title}\n\n${cutText(body, LONGEST_DOC)}\n\n(…cut here; the rest is in the document)`
    : `### ${title}\n\n${body}`

/**
 * Changed files decide first. A job with one file and two documents gets the instruction about
 * files, though its documents are still printed in their own section.
 */
const howToCheck = (files: readonly string[], docs: readonly JobDoc[]): string => {
  if (files.length) {
    return 'Check the work itself: read the changed files, and run the tests or checks if the project has them.'
  }
  // The last case is reached with neither files nor documents, the same condition under which the
  // list of files reads `(none recorded)`.
  return docs.length
    ? 'Check the documents themselves: read them in full against the brief. Facts, names, numbers and anything a customer would see have to be right.'
    : "Nothing was recorded as changed: look for the result yourself, and fail it if there's nothing to show."
}

/**
 * Takes the place of `RULES` when `plain` is set; the two are not combined. Each entry becomes a
 * paragraph at the very end of the prompt, after the instruction on how to check. The reasons
 * belong just above the verdict, so that the verdict stays the last line of the reply.
 */
const PLAIN_RULES = [
  "Send it back only if it would embarrass or harm the owner, or plainly misses the brief: a wrong fact; a claim, name or number that was made up; a part that the brief asks for and that isn't there; the wrong client or audience; something that isn't safe to send. Style, wording, another approach and whatever the brief didn't ask for are no reasons, unless they go against how the owner likes things (where that is listed above). What the owner said is true and needs no proof. An assumption is fine when it is marked as one. When in doubt, pass.",
  "Don't call any tool that finishes, changes or asks anything: your reply is your verdict.",
  'End your reply with exactly one line: `VERDICT: PASS` if it\'s good to go, or `VERDICT: FAIL` to send it back. On a fail, put at most three reasons just above that line, each one short plain line that starts with "- " and says what has to change. On a pass, put nothing there, or at most two short suggestions, each a line that starts with "- Suggestion: ".',
]

/**
 * The flag is inserted from its constant, so the prompt follows when that text changes. Both sets
 * of rules ask for the same two verdict lines; keep them alike when editing either.
 */
const RULES = [
  `If the work is right but the card's Done when is stale, because it names something that the work rightly no longer has or says it in other words, pass it. Just above the verdict, write a line that begins with "${STALE_FLAG}" and goes on with the Done when as it should read. That may only remove or reword, never add requirements.`,
  'End your reply with exactly one line, `VERDICT: PASS` or `VERDICT: FAIL`. On a fail, put what has to change above it, as a short list the agent can act on.',
]
