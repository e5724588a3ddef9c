import { expect, test } from 'vitest'
import { mangled, PLANTED, randomFrom, shellLine, SIGNS } from '../../../../test/kit/shellLines'
import { allCommands } from './allCommands'

const PLACE = { folder: '/code/shop', home: '/home/ann', user: 'ann' }
const LINES = 5000

test('a command is found wherever it stands', () => {
  const random = randomFrom(1)
  for (let count = 0; count < LINES; count++) {
    const line = shellLine(random)
    const commands = allCommands(line, PLACE)
    const isFound = commands.some(({ words }) => words.join(' ') === PLANTED)
    if (!isFound || commands.some(({ unreadable }) => unreadable)) expect.fail(line)
  }
})

test('no accident makes the reader throw, or give a record without words', () => {
  const random = randomFrom(2)
  for (let count = 0; count < LINES; count++) {
    const line = mangled(shellLine(random), random)
    if (allCommands(line, PLACE).some(({ words }) => words.length === 0)) expect.fail(line)
  }
})

const OPENINGS = [
  'a=(',
  '[[ ',
  'case a in ',
  'if ',
  'for a in ',
  'f() {',
  'a | ',
  'eval ',
  '${a:-',
  '$(cat <<E\n',
  'cd a;',
]

test.each([...SIGNS, ...OPENINGS])('nor does %j, however often it comes', sign => {
  expect(allCommands(sign.repeat(190_000 / sign.length), PLACE).length).toBeLessThan(2000)
})
