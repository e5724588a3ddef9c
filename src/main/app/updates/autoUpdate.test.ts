/*
 * Pins down that a packaged app alone looks for releases, and that '1' in either variable stops
 * it, while '0' doesn't.
 */
import { expect, test } from 'vitest'
import { shouldCheckForUpdates } from './autoUpdate'

test.each([
  [true, {}, true],
  [false, {}, false],
  [true, { NO_AUTO_UPDATE: '1' }, false],
  [true, { HIDDEN_WINDOW: '1' }, false],
  [true, { NO_AUTO_UPDATE: '0', HIDDEN_WINDOW: '' }, true],
])('installed: %s, with %o, it looks for releases: %s', (packaged, environment, looks) =>
  expect(shouldCheckForUpdates({ packaged, environment })).toBe(looks),
)
