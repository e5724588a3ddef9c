/** What the window remembers of cards in chats until it closes: which are open, and choices made on them. */
import { useCallback, useEffect, useState } from 'react'
import { windowMap } from '../app/state/windowMap'
import { readDrafts } from './brief/drafts'

/** The ids of the cards that are open now. */
const openCards = new Set<string>()

type CardOpen = { readonly open: boolean; readonly toggle: () => void }

/**
 * A card folds to one row unless it can't. With the key of what may be typed in it, an edit that a reload cut off
 * opens it.
 */
export const useCardOpen = (id: string, collapsible = true, draftKey?: string): CardOpen => {
  const [, redraw] = useState(() => {
    if (draftKey !== undefined && draftKey in readDrafts()) openCards.add(id)
    return 0
  })
  const toggle = useCallback(() => {
    if (!openCards.delete(id)) openCards.add(id)
    redraw(count => count + 1)
  }, [id])
  return { open: !collapsible || openCards.has(id), toggle }
}

/** Whether each task card's body shows. */
const taskBodies = new Map<string, boolean>()

type SetBody = (value: boolean | ((open: boolean) => boolean)) => void

/**
 * Whether a card's body shows. The chat may draw a card anew at any time, and then the body comes back as the reader
 * left it.
 */
export const useTaskBody = (key: string, initial: boolean, shown: boolean): readonly [boolean, SetBody] => {
  const [open, setOpen] = useState(() => taskBodies.get(key) ?? initial)
  useEffect(() => {
    if (shown && !taskBodies.has(key)) taskBodies.set(key, open)
  }, [key, shown, open])
  const set: SetBody = value => {
    const next = typeof value === 'function' ? value(taskBodies.get(key) ?? open) : value
    taskBodies.set(key, next)
    setOpen(next)
  }
  return [open, set]
}

const choices = windowMap<boolean | undefined>(undefined)

type TaskChoice = readonly [
  value: boolean,
  set: (value: boolean) => void,
  /** The value at this moment. Buttons ask for it when they are pressed. */
  read: () => boolean,
]

/** A choice that every copy of a card shows. */
export const useTaskChoice = (key: string, initial: boolean): TaskChoice => {
  const value = choices.useValue(key) ?? initial
  const set = (next: boolean): void => choices.change(key, () => next)
  return [value, set, () => choices.get(key) ?? initial]
}
