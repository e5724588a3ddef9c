import { type RefObject, useLayoutEffect, useMemo, useState } from 'react'
import { settingMatches } from '../../../shared/app/view'

/** What a section says, and under which group's label. */
type Searchable = { readonly id: string; readonly text: string; readonly group: string }

/**
 * The ids of the sections that a search finds; nothing while nothing is sought. Sections are elements with
 * `data-section` and `data-group`. What they say is read when a search begins and when it changes, not for every letter.
 */
export const useSectionSearch = (
  body: RefObject<HTMLElement | null>,
  query: string,
): ReadonlySet<string> | undefined => {
  const isSearching = query.trim() !== ''
  const [sections, setSections] = useState<readonly Searchable[]>()
  useLayoutEffect(() => {
    const root = body.current
    if (!isSearching || !root) return
    const read = (): void => setSections(sectionsIn(root))
    read()
    const watcher = new MutationObserver(changes => changes.some(isShownText) && read())
    watcher.observe(root, { childList: true, characterData: true, subtree: true })
    return () => watcher.disconnect()
  }, [body, isSearching])
  return useMemo(() => {
    if (!isSearching || !sections) return undefined
    const found = sections.filter(
      ({ text, group }) => settingMatches(text, query) || settingMatches(group, query),
    )
    return new Set(found.map(({ id }) => id))
  }, [isSearching, query, sections])
}

const sectionsIn = (root: HTMLElement): readonly Searchable[] =>
  Array.from(root.querySelectorAll<HTMLElement>('[data-section]'), section => ({
    id: section.dataset.section ?? '',
    group: section.dataset.group ?? '',
    text: sectionText(section),
  }))

/** All that a section says, with the names and examples of its fields. What is typed into them doesn't count. */
const sectionText = (section: HTMLElement): string => {
  const texts: string[] = []
  const walker = document.createTreeWalker(section, NodeFilter.SHOW_TEXT)
  while (walker.nextNode()) {
    const { parentElement, data } = walker.currentNode as Text
    if (!parentElement?.closest('textarea')) texts.push(data)
  }
  for (const element of section.querySelectorAll('[aria-label], [placeholder]')) {
    texts.push(element.getAttribute('aria-label') ?? '', element.getAttribute('placeholder') ?? '')
  }
  return texts.join(' ')
}

/** The text of a text area is its first value, and changes with what is typed. */
const isShownText = ({ target }: MutationRecord): boolean =>
  !(target instanceof Element ? target : target.parentElement)?.closest('textarea')
