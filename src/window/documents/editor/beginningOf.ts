import type { Parsed } from '../../markdown/parse'
import { parseMarkdown } from '../../markdown/parse'

/** In characters. It fills a window, and is hardly ever too hard to be parsed at once. */
const BEGINNING = 4000

/** The first pages of a long text, to read while the rest is parsed; nothing where even they would take a while. */
export const beginningOf = (text: string): Parsed | undefined => {
  const end = text.lastIndexOf('\n', BEGINNING)
  return end > 0 ? parseMarkdown(text.slice(0, end)) : undefined
}
