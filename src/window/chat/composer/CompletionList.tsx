/*
 * Draws the menu of completions while the keyboard focus stays in the text box. Which entry is
 * highlighted lives in the box they share: arrow keys there and pointer moves here both set it,
 * and both sides read it back through `indexIn`. Picking is left to the caller.
 */
import { useEffect, useRef } from 'react'
import { classes } from '../../ui/classes'
import type { IconName } from '../../ui/signs/Icon'
import { Icon } from '../../ui/signs/Icon'
import type { CompletedBox } from './CompletedBox'
import './CompletionList.css'

/** How an entry of the menu looks. */
export type ListedCompletion = {
  readonly key: string
  readonly label: string
  readonly detail?: string
  readonly icon?: IconName
}

type CompletionListProps<Entry extends ListedCompletion> = {
  readonly box: CompletedBox
  readonly entries: readonly Entry[]
  readonly onPick: (entry: Entry) => void
}

/**
 * The text box names the highlighted option to screen readers by this id, so both have to build it
 * here.
 */
export const optionId = (listId: string, index: number): string => `${listId}-${index}`

/** What could complete the word at the caret. The text box keeps the focus. */
export const CompletionList = <Entry extends ListedCompletion>({
  box: { listId, indexIn, highlight },
  entries,
  onPick,
}: CompletionListProps<Entry>) => {
  const ref = useRef<HTMLDivElement>(null)
  const index = indexIn(entries)
  // Options are direct children in the order of the entries, so the index finds the element. At
  // -1, after a lone slash, there is none and nothing scrolls.
  useEffect(() => {
    ref.current?.children[index]?.scrollIntoView({ block: 'nearest' })
  }, [index])
  return (
    // oxlint-disable-next-line jsx-a11y/prefer-tag-over-role -- a select would take the focus from the text box
    <div ref={ref} id={listId} className="completions" role="listbox" aria-label="Suggestions">
      {entries.map((entry, at) => (
        <div
          key={entry.key}
          id={optionId(listId, at)}
          className={classes('completion', at === index && 'completion-current')}
          // oxlint-disable-next-line jsx-a11y/prefer-tag-over-role -- as above
          role="option"
          aria-selected={at === index}
          tabIndex={-1}
          onPointerMove={() => at !== index && highlight(at)}
          onMouseDown={press => {
            // Keeps the press from taking the focus: leaving the text box would close the menu.
            press.preventDefault()
            if (press.button === 0) onPick(entry)
          }}
        >
          {entry.icon && <Icon name={entry.icon} />}
          <span className="completion-label">{entry.label}</span>
          {entry.detail && <span className="completion-detail clip">{entry.detail}</span>}
        </div>
      ))}
    </div>
  )
}
