import { expect, test } from 'vitest'
import { sharedCode } from './sharedCode'

const lines = ['# one', 'two', 'three', 'four', '```', 'six']
const model = { getLineContent: (line: number) => lines[line - 1] ?? '', getLanguageId: () => 'python' }

test.each([
  [[3, 2, 6, 1], 'src/app.py', '[src/app.py:3-5](src/app.py:3)\n````python\nthree\nfour\n```\n````\n'],
  [[2, 3, 2, 3], 'my (app).py', '[my (app).py:2](my%20%28app%29.py:2)\n```python\ntwo\n```\n'],
  [[1, 1, 2, 2], 'a.py', '[a.py:1-2](a.py:1)\n```python\n# one\ntwo\n```\n'],
] as const)('the lines of %j in %s are shared whole', (bounds, path, text) => {
  const [startLineNumber, startColumn, endLineNumber, endColumn] = bounds
  expect(sharedCode(path, model, { startLineNumber, startColumn, endLineNumber, endColumn })).toBe(text)
})
