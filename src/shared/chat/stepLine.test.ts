/*
 * Checks the line that stepLine makes of a tool call or of written text, then the helpers that
 * shorten tool names, tell hidden tools and write inputs and results into the chat.
 */
import { expect, test } from 'vitest'
import { HIDDEN_TOOL, shortTool } from '../permissions/tools'
import { STEP_MAX, stepLine } from './stepLine'
import { prettyInput, resultText, summarizeTool } from './toolSummaries'

// Without a tool the input is the agent's text, of which the first line with words counts. The
// vitest in "my-vitest.md" is part of a longer name, so that command isn't taken for a test run.
test.each([
  [undefined, '\n## **Plan** for `today`\nFirst…', 'Plan for today'],
  [undefined, '---\n\n> - Done', 'Done'],
  [undefined, '```sh\n```\nWrote *two* pages of `sales_report.md`', 'Wrote two pages of sales_report.md'],
  ['Bash', { command: 'cd a && npm test' }, 'Running tests: cd a && npm test'],
  ['Bash', { command: 'cat my-vitest.md\n' }, 'Running cat my-vitest.md'],
  ['Bash', {}, 'Running a command'],
  ['NotebookEdit', { notebook_path: '/a/b.ipynb/' }, 'Editing b.ipynb'],
  ['Glob', {}, 'Finding files'],
  ['WebFetch', { url: 'https://shop.example/a/b' }, 'Reading shop.example'],
  ['Task', undefined, 'Handing off: a subtask'],
  ['mcp__google_drive__list_all-files', {}, 'List all files'],
])('%s with %j is "%s"', (tool, input, line) => {
  expect(stepLine(tool, input)).toBe(line)
})

test('a long line is cut to fit', () => {
  const line = stepLine('Bash', { command: `ls ${'a'.repeat(200)}` })
  expect(line).toHaveLength(STEP_MAX)
  expect(line).toMatch(/a…$/)
})

test('tools in the chat', () => {
  expect(shortTool('mcp__a_b__c__d')).toBe('c__d')
  expect(
    ['mcp__office__x', 'ToolSearch', 'TaskCreate', 'ToolSearcher', 'Task'].map(name =>
      HIDDEN_TOOL.test(name),
    ),
  ).toEqual([true, true, true, false, false])
  // The order of the keys in TELLING decides, not their order in the input.
  expect(summarizeTool({ prompt: 'later', file_path: 'a.ts' })).toBe('a.ts')
  // A command that isn't text is passed over, and the whole input is written as JSON.
  expect(summarizeTool({ command: ['ls'] })).toBe('{"command":["ls"]}')
  expect(summarizeTool({ query: 'x'.repeat(200) })).toBe(`${'x'.repeat(140)}…`)
  expect(prettyInput({ command: 'ls', a: 1 })).toBe('ls')
  expect(prettyInput({ a: 1 })).toBe('{\n  "a": 1\n}')
  // Blocks of another type, or that aren't objects, still take a line each, though an empty one.
  const blocks = [{ type: 'text', text: 'a' }, { type: 'image' }, { type: 'other' }, null]
  expect(resultText(blocks)).toBe('a\n[image]\n\n')
})
