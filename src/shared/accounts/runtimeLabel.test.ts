/*
 * Checks the label for blank, known, unknown and custom runtimes.
 */
import { expect, test } from 'vitest'
import { runtimeLabel } from './runtimeLabel'

// "constructor" must come back unchanged: looked up directly on a plain object, it would find an
// inherited function.
test.each([
  [undefined, undefined, 'Claude'],
  [' ', undefined, 'Claude'],
  ['gemini', undefined, 'Gemini CLI'],
  ['later', undefined, 'later'],
  ['constructor', undefined, 'constructor'],
  ['ACP', '"/opt/my tools/agent one" --acp', 'agent one'],
  ['custom', "'/opt/a b' -x", 'a b'],
  ['custom', '/usr/bin/agent --acp', 'agent'],
  ['custom', '', 'Custom runtime'],
])('the runtime %s with the command %s reads "%s"', (runtime, command, label) => {
  expect(runtimeLabel(runtime, command)).toBe(label)
})
