/** Whether the list of documents stands beside the open one, or the two take turns. */
import { useState } from 'react'
import { recall, remember } from '../app/state/local'

export type DocsLayout = 'pane' | 'list'

/** Without the product's prefix, as it has always been stored. */
const DOCS_LAYOUT_KEY = 'docs-layout'

const readDocsLayout = (): DocsLayout => (recall(DOCS_LAYOUT_KEY) === 'list' ? 'list' : 'pane')

/** The list beside what is open, or one of the two alone. */
export const docsScreen = (layout: DocsLayout, isOpen: boolean): 'split' | 'list' | 'doc' => {
  if (layout === 'pane') return 'split'
  return isOpen ? 'doc' : 'list'
}

/** The person's choice, which only the Advanced view follows. */
export const useDocsLayout = (isAdvanced: boolean): readonly [DocsLayout, (layout: DocsLayout) => void] => {
  const [chosen, setChosen] = useState(readDocsLayout)
  const choose = (layout: DocsLayout): void => {
    setChosen(layout)
    remember(DOCS_LAYOUT_KEY, layout)
  }
  return [isAdvanced ? chosen : 'list', choose]
}
