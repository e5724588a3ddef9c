import { expect, test } from 'vitest'
import { checkSignature, isCheckCommand } from './checkRuns'

test.each([
  ['npm run Test', true],
  ['cd app && go  vet ./...', true],
  ['go run main.go', false],
  ['cat latest.log', false],
])('%s', (command, isCheck) => {
  expect(isCheckCommand(command)).toBe(isCheck)
})

const run = (time: string, took: string, folder: string, failing = 'menu.test.ts') =>
  `\x1B[31mFAIL\x1B[0m  ${failing}   (${took})
   at ${folder}/menu.js:1:2 expected 3, commit ${time.replaceAll(/\D/g, '')}ab
started ${time}
 2 failed, 14 passed`

test('the same failures are the same result, whenever and wherever they come', () => {
  const first = checkSignature(run('2026-01-05T09:30:00.5Z', '1.25 s', '/tmp/a1'), true)
  expect(first).toBe(
    'failed\n2 failed, 14 passed\nFAIL menu.test.ts (<dur>)\nat <tmp> expected 3, commit <id>',
  )
  expect(checkSignature(run('2026-02-06 10:31:07', '980ms', '/private/var/folders/x/b2'), true)).toBe(first)
  expect(checkSignature(run('2026-01-05T09:30:00.5Z', '1.25 s', '/tmp/a1', 'list.test.ts'), true)).not.toBe(
    first,
  )
  expect(checkSignature(run('2026-01-05T09:30:00.5Z', '1.25 s', '/tmp/a1'), false)).not.toBe(first)
})

test('a path that only passes through a folder named tmp stays', () => {
  expect(checkSignature('error in src/tmp/menu.ts', true)).toBe('failed\nerror in src/tmp/menu.ts')
})
