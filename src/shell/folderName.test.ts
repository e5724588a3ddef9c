/*
 * Checks the folder name made from a project's name, once for Linux and once for Windows.
 */
import { expect, test } from 'vitest'
import { folderNameOf } from './folderName'

// A name of 61 characters loses its last one to the limit of 60; an emoji that straddles the limit
// goes whole, not by half.
test.each([
  ['Mango Tuesday', 'Mango Tuesday', 'Mango Tuesday'],
  [' A/B: C ', 'A-B- C', 'A-B- C'],
  ['Why Not?', 'Why Not?', 'Why Not-'],
  ['Acme Inc.', 'Acme Inc.', 'Acme Inc'],
  ['a\\b', 'a\\b', 'a-b'],
  ['Aux', 'Aux', 'Aux-'],
  ['nul.shop', 'nul.shop', 'nul-.shop'],
  ['Auxiliary', 'Auxiliary', 'Auxiliary'],
  ['..', 'Untitled', 'Untitled'],
  ['', 'Untitled', 'Untitled'],
  ['.config', '.config', '.config'],
  [`${'a'.repeat(58)} bc`, `${'a'.repeat(58)} b`, `${'a'.repeat(58)} b`],
  [`${'a'.repeat(59)}🙂`, 'a'.repeat(59), 'a'.repeat(59)],
])('a folder for %j is %j, and %j on Windows', (name, elsewhere, onWindows) =>
  expect([folderNameOf(name, 'linux'), folderNameOf(name, 'win32')]).toEqual([elsewhere, onWindows]),
)
