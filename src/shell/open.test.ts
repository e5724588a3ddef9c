/*
 * Checks on which systems opening a file would run it, judged by its ending alone.
 */
import { expect, test } from 'vitest'
import { runsWhenOpened } from './open'

// "bat" has no dot before it, so it counts as no ending.
test.each<[file: string, runsOn: readonly NodeJS.Platform[]]>([
  ['build.js', ['win32']],
  ['Report.pdf.COMMAND', ['darwin']],
  ['tools/Setup.jar', ['win32', 'darwin', 'linux']],
  ['shop.desktop', ['linux']],
  ['report.pdf', []],
  ['bat', []],
])('opening %s runs it on %j', (file, runsOn) => {
  const systems = ['win32', 'darwin', 'linux'] as const
  expect(systems.filter(system => runsWhenOpened(file, system))).toEqual(runsOn)
})
