/** The one place that can hold up leaving a screen: a form with unsaved edits asks the person first. */
import { sameValue } from '../../../shared/basics/sameValue'
import { ASKS_TO_LEAVE } from '../../../shared/channels/updates'

/** Whether a form's edited copy differs from the saved one. Not while either is missing. */
export const hasUnsavedChanges = (saved: unknown, edited: unknown): boolean =>
  [saved, edited].every(copy => copy !== undefined && copy !== null) && !sameValue(saved, edited)

/** Is given the step that leaves, and runs it now, later or never. */
type LeaveGuard = (leave: () => void) => void

let guard: LeaveGuard | undefined

/** Puts a guard in place of any other. Gives back what removes it, unless another has taken its place. */
export const setLeaveGuard = (next: LeaveGuard): (() => void) => {
  guard = next
  document.documentElement.setAttribute(ASKS_TO_LEAVE, '')
  return () => {
    if (guard !== next) return
    guard = undefined
    document.documentElement.removeAttribute(ASKS_TO_LEAVE)
  }
}

/** Whether leaving the screen would ask the person. */
export const asksToLeave = (): boolean => guard !== undefined

/** Runs a step that leaves the screen, once the person agrees. */
export const whenLeft = (leave: () => void): void => (guard ? guard(leave) : leave())
