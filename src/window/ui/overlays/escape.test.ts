/*
 * Checks the order, removal and claiming of Esc presses on the shared stack. A bare `EventTarget`
 * takes the place of the window, so no DOM is needed; overlays are opened by name, and `closed`
 * records which ones a press closed.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { closeOnEscape, escapeStack } from './escape'

let closed: string[] = []

beforeEach(() => {
  closed = []
  vi.stubGlobal('window', new EventTarget())
})

afterEach(() => {
  // The listener is added only when the stack grows to one entry, so a leftover would leave the
  // next test's new window deaf.
  escapeStack.length = 0
  vi.unstubAllGlobals()
})

/** An overlay that leaves the stack as it closes, as a component does. */
const open = (name: string): (() => void) => {
  const leave = closeOnEscape(() => {
    closed.push(name)
    leave()
  })
  return leave
}

const press = (key: string, claimed = false): Event => {
  const event = Object.assign(new Event('keydown', { cancelable: true }), { key })
  if (claimed) event.preventDefault()
  window.dispatchEvent(event)
  return event
}

it('closes one overlay for each press, the latest first', () => {
  open('dialog')
  open('menu')
  press('Escape')
  expect(closed).toEqual(['menu'])
  press('Escape')
  // The stack is empty by now, so this third press closes nothing.
  press('Escape')
  expect(closed).toEqual(['menu', 'dialog'])
})

it('passes over an overlay that left from under another', () => {
  open('dialog')
  const leavePanel = open('panel')
  open('menu')
  leavePanel()
  press('Escape')
  press('Escape')
  expect(closed).toEqual(['menu', 'dialog'])
})

it('claims only the presses it uses', () => {
  expect(press('Escape').defaultPrevented).toBe(false)
  open('dialog')
  press('Escape', true)
  press('Enter')
  expect(closed).toEqual([])
  expect(press('Escape').defaultPrevented).toBe(true)
})
