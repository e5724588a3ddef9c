import type { RootContent } from 'mdast'
import { fromMarkdown } from 'mdast-util-from-markdown'
import { gfmFromMarkdown } from 'mdast-util-gfm'
import { gfm } from 'micromark-extension-gfm'
import { hideFormulas, showFormulasIn } from '../../shared/documents/formulas'
import { GITHUB_MARKS } from '../../shared/documents/markdown'
import { tooHard } from './tooHard'

/** Parses a text, however long that takes; nothing when it is known to be too hard. */
export const blocksOf = (text: string): readonly RootContent[] | undefined => {
  if (tooHard(text)) return undefined
  const tree = fromMarkdown(hideFormulas(text), OPTIONS)
  showFormulasIn(tree)
  return tree.children
}

const OPTIONS = {
  extensions: [gfm(GITHUB_MARKS)],
  // Without the second search for addresses, which costs more than all the rest and finds hardly any.
  mdastExtensions: gfmFromMarkdown().map(extension => ({ ...extension, transforms: [] })),
}
