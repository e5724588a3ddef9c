import { useEffect, useRef, useState } from 'react'
import { flushSync } from 'react-dom'
import { setLeaveGuard } from '../../app/places/leaveGuard'
import { useStable } from '../../app/state/stable'
import { errorText } from '../../ui/format'
import { storeFocusedField } from '../../ui/fields/storeFocusedField'

/** Closes the dialog and goes on with what follows, if anything does. Unsaved edits hold it up with a question. */
export type Leave = (next?: () => void) => void

type DraftParts = {
  readonly isUnsaved: boolean
  /** Stores the edits, or throws a sentence that says why not. */
  readonly save: () => Promise<void>
  readonly onClose: () => void
}

export type Draft = {
  readonly isUnsaved: boolean
  readonly saving: boolean
  /** Why the last save failed. */
  readonly problem: string | undefined
  readonly leave: Leave
  /** Saves and closes. */
  readonly save: () => void
  /** Closes at once, and the edits are gone. */
  readonly close: Leave
  /** The person is asked about unsaved edits. */
  readonly asks: boolean
  readonly discard: () => void
  readonly keepEditing: () => void
}

/**
 * For a dialog whose edits are stored by its Save: nothing that was typed goes unasked, whichever way the person
 * leaves, and a switch of project waits for the answer. `DraftDialog` draws it.
 */
export const useDialogDraft = ({ isUnsaved, save, onClose }: DraftParts): Draft => {
  const [saving, setSaving] = useState(false)
  const [problem, setProblem] = useState<string>()
  /** The way out that waits for the person's answer. */
  const [held, setHeld] = useState<{ readonly next: (() => void) | undefined }>()
  const removeGuard = useRef<() => void>(undefined)

  const close = useStable((next?: () => void): void => {
    // It may have gone already, with its project or while a save was under way.
    if (removeGuard.current) {
      removeGuard.current() // what follows may itself ask to leave
      onClose()
    }
    next?.()
  })
  const decide = useStable((next?: () => void): void => {
    if (held) return
    setProblem(undefined)
    if (isUnsaved || saving) setHeld({ next })
    else close(next)
  })
  const leave = useStable((next?: () => void): void => {
    flushSync(storeFocusedField)
    decide(next)
  })
  useEffect(() => {
    const remove = setLeaveGuard(leave)
    removeGuard.current = remove
    return () => {
      remove()
      removeGuard.current = undefined
    }
  }, [leave])

  const saveLatest = useStable(() => save())
  const closeHeld = useStable(() => close(held?.next))
  const saveAndClose = async (): Promise<void> => {
    flushSync(storeFocusedField)
    setSaving(true)
    setProblem(undefined)
    try {
      await saveLatest()
      closeHeld()
    } catch (error) {
      setProblem(errorText(error))
      setHeld(undefined)
      setSaving(false)
    }
  }
  return {
    isUnsaved,
    saving,
    problem,
    leave,
    save: () => void (saving || saveAndClose()),
    close,
    asks: held !== undefined,
    discard: closeHeld,
    keepEditing: () => setHeld(undefined),
  }
}
