/** Cards as a list in a prompt. */
import { cutText } from '../basics/cutText'
import type { BoardCard } from '../board/board'
import { doneWhenItems } from '../board/briefs'

/** One card of such a list: its id and title, then a line for each field that says something. */
export const cardBlock = (
  { id, title }: Pick<BoardCard, 'id' | 'title'>,
  fields: Readonly<Record<string, string | undefined>>,
): string =>
  [
    `- id: ${id}`,
    ...Object.entries({ title, ...fields }).flatMap(([name, text]) =>
      text ? `  ${name}:${text.startsWith('\n') ? '' : ' '}${text}` : [],
    ),
  ].join('\n')

/** A text on one line, cut to a length. */
export const oneLine = (text = '', longest = Infinity): string =>
  cutText(text.trim().replaceAll(/[\r\n]+/g, ' '), longest)

/** A card's Done when as a field: one numbered item a line. */
export const numberedItems = ({ doneWhen }: Pick<BoardCard, 'doneWhen'>): string =>
  doneWhenItems(doneWhen)
    .map((item, index) => `\n    ${index + 1}. ${item}`)
    .join('')
