import type { RootContent } from 'mdast'
import { fromMarkdown } from 'mdast-util-from-markdown'
import { gfmFromMarkdown } from 'mdast-util-gfm'
import { gfm } from 'micromark-extension-gfm'
import { GITHUB_MARKS } from '../../shared/documents/markdown'
import { tooHard } from './tooHard'

/** Parses a text, however long that takes; nothing when it is known to be too hard. */
export const blocksOf = (text: string): readonly RootContent[] | undefined =>
  tooHard(text) ? undefined : fromMarkdown(text, OPTIONS).children

const OPTIONS = {
  extensions: [gfm(GITHUB_MARKS)],
  // Without the second search for addresses, which costs more than all the rest and finds hardly any.
  mdastExtensions: gfmFromMarkdown().map(extension => ({ ...extension, transforms: [] })),
}
