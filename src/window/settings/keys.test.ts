/*
 * Checks how presses become combinations, which combinations are in force and how they are
 * written. Where the platform matters it is passed as a flag, so both outcomes are tested on any
 * system.
 */
import { expect, test } from 'vitest'
import { keyCaps } from '../../shared/app/keyActions'
import { bindings, comboOf, usable, withCombo } from './keys'

const press = (code: string, ...held: readonly ('meta' | 'ctrl' | 'alt' | 'shift')[]) => ({
  code,
  metaKey: held.includes('meta'),
  ctrlKey: held.includes('ctrl'),
  altKey: held.includes('alt'),
  shiftKey: held.includes('shift'),
})

// Elsewhere Ctrl is Mod and the meta key counts for nothing, so KeyK with both held gives Mod+K
// there.
test.each([
  [press('BracketRight', 'meta', 'shift'), 'Mod+Shift+]', 'Shift+]'],
  [press('KeyK', 'meta', 'ctrl'), 'Mod+Ctrl+K', 'Mod+K'],
  [press('Tab', 'ctrl'), 'Ctrl+Tab', 'Mod+Tab'],
  [press('Digit1', 'shift'), 'Shift+1', 'Shift+1'],
  [press('F5'), 'F5', 'F5'],
  [press('ShiftLeft', 'shift'), undefined, undefined],
  [press('Escape'), undefined, undefined],
  [press('Numpad1', 'ctrl'), undefined, undefined],
])('%o is %s on a Mac and %s elsewhere', (keys, mac, elsewhere) => {
  expect([comboOf(keys, true), comboOf(keys, false)]).toEqual([mac, elsewhere])
})

test('an action has its own combination, or else the usual one as the system gives it', () => {
  // The empty text for closeTab counts as no choice, and its usual Mod+W stays.
  const own = { closeTab: '', viewBoard: 'Mod+Shift+Up', constructor: 'Mod+X' }
  const elsewhere = bindings(own, false)
  expect(elsewhere.get('closeTab')).toBe('Mod+W')
  expect(elsewhere.get('viewBoard')).toBe('Mod+Shift+Up')
  // It has to be written just as comboOf writes the press of Ctrl and Tab there, or the two would
  // never match.
  expect(elsewhere.get('nextTab')).toBe('Mod+Tab')
  expect(bindings(undefined, true).get('nextTab')).toBe('Ctrl+Tab')
})

test('a combination is written as its keys are', () => {
  expect(withCombo('Board', 'Mod+Shift+B', true)).toBe('Board (⌘⇧B)')
  expect(withCombo('Board', 'Mod+Shift+B', false)).toBe('Board (Ctrl+Shift+B)')
  expect(withCombo('Board', '')).toBe('Board')
  expect(keyCaps('Ctrl+Shift+Tab', false)).toEqual(['Ctrl', 'Shift', '⇥'])
})

test('no combination that types can be bound', () => {
  // Shift alone still types, so Shift+A falls out. Shift+F5 does too, because a function key
  // passes only at the very start.
  const combos = ['Shift+A', 'A', 'F5', 'Shift+F5', 'Alt+Up', 'Mod+Shift+Tab']
  expect(combos.filter(usable)).toEqual(['F5', 'Alt+Up', 'Mod+Shift+Tab'])
})
