/** A field over a list: what is typed fills the list, and the arrow keys and Enter pick from it. */
import type { KeyboardEvent, ReactNode } from 'react'
import { useEffect, useEffectEvent, useId, useRef, useState } from 'react'
import { bringIntoView } from '../../ui/bringIntoView'
import { Modal } from '../../ui/overlays/Dialog'
import './FindDialog.css'

/* oxlint-disable jsx-a11y/prefer-tag-over-role -- the browser's own lists can't hold headings, nor follow a field */

type FindDialogProps<Item> = {
  /** Its spoken name. */
  readonly label: string
  readonly placeholder: string
  readonly query: string
  readonly onQuery: (query: string) => void
  /** In the order in which they show. New ones begin with the first picked out. */
  readonly items: readonly Item[]
  /** The items are still those of an earlier query. Enter waits for the new ones. */
  readonly isBehind?: boolean
  readonly onPick: (item: Item) => void
  readonly onClose: () => void
  /** Stands behind the field. */
  readonly tools?: ReactNode
  /** Draws the list, and each item by the function it is given. */
  readonly children: (row: (at: number, face: ReactNode) => ReactNode) => ReactNode
}

export const FindDialog = <Item,>(props: FindDialogProps<Item>) => {
  const {
    label,
    placeholder,
    query,
    onQuery,
    items,
    isBehind = false,
    onPick,
    onClose,
    tools,
    children,
  } = props
  const id = useId()
  const [selected, setSelected] = useState({ at: 0, of: items })
  const at = selected.of === items ? selected.at : 0
  const select = (next: number): void => setSelected({ at: next, of: items })
  const pick = (place: number): void => {
    const item = items[place]
    if (item !== undefined) onPick(item)
  }
  const hasEntered = useRef(false)
  const pickFirst = useEffectEvent(() => pick(0))
  useEffect(() => {
    if (!isBehind && hasEntered.current) pickFirst()
  }, [isBehind])
  const pressKey = (press: KeyboardEvent): void => {
    if (press.nativeEvent.isComposing) return
    if (press.key === 'ArrowDown') select(Math.min(at + 1, Math.max(items.length - 1, 0)))
    else if (press.key === 'ArrowUp') select(Math.max(at - 1, 0))
    else if (press.key === 'Enter' && isBehind) hasEntered.current = true
    else if (press.key === 'Enter') pick(at)
    else return
    press.preventDefault()
  }
  const row = (place: number, face: ReactNode): ReactNode => (
    // oxlint-disable-next-line jsx-a11y/click-events-have-key-events, jsx-a11y/interactive-supports-focus -- the field has the keys
    <div
      key={place}
      id={`${id}${place}`}
      ref={place === at ? bringIntoView : undefined}
      role="option"
      aria-selected={place === at}
      className="find-row"
      onMouseMove={() => place === at || select(place)}
      onClick={() => pick(place)}
    >
      {face}
    </div>
  )
  return (
    <Modal label={label} width={640} className="find" onClose={onClose}>
      <header className="find-bar">
        <input
          type="text"
          role="combobox"
          aria-label={label}
          aria-expanded
          aria-controls={id}
          aria-activedescendant={items.length ? `${id}${at}` : undefined}
          data-autofocus
          spellCheck={false}
          placeholder={placeholder}
          value={query}
          onChange={event => {
            hasEntered.current = false
            onQuery(event.target.value)
          }}
          onKeyDown={pressKey}
        />
        {tools}
      </header>
      <div id={id} role="listbox" aria-label={label} className="find-list">
        {children(row)}
      </div>
    </Modal>
  )
}
