import { expect, test } from 'vitest'
import { classifyEnding, endingPrompt, parseEnding } from './unfinished'

const DONE = { status: 'done' }
const needs = (question: string, ...options: readonly string[]) => ({
  status: 'needs_input',
  question,
  ...(options.length && { options }),
})

test.each([
  ['a statement', 'Should it run nightly? It does.\n\nAll tests pass.', undefined, DONE],
  [
    'a question, and the model says done',
    'Done.\n\nAnything else?',
    '{"status":"done","question":"x"}',
    DONE,
  ],
  [
    'a question in emphasis',
    'Done.\n \nOr (**shall I go on?**) ',
    '{"status":"needs_input","question":" Go on? "}',
    needs('Go on?'),
  ],
  [
    'a phrase in the middle',
    'Still to do: the tests.\n\nThe rest works.',
    'So: {"status":"needs_input","question":"Q","options":["a"]}.',
    needs('Q', 'a'),
  ],
  ['a question, and no answer', 'Done.\n\nGo on?', new Error('offline'), needs('Go on?')],
  ['a long question, and no answer', `${'x'.repeat(700)}?`, '', needs('x'.repeat(600))],
  ['a phrase, and no answer', 'Should I?\n\nI did.', new Error('offline'), DONE],
  [
    'a question, and an answer of no use',
    'Go on?',
    '{"status":"needs_input","question":" "}',
    needs('Go on?'),
  ],
])('%s', async (_, report, answer, verdict) => {
  const prompts: string[] = []
  const ask = async (prompt: string) => {
    prompts.push(prompt)
    if (answer instanceof Error) throw answer
    return answer ?? ''
  }
  expect(await classifyEnding('Log in', report, ask)).toEqual(verdict)
  // One call at most: an answer that can't be used is not asked for again.
  expect(prompts).toEqual(answer === undefined ? [] : [endingPrompt('Log in', report)])
})

// In "} {" the last closing brace comes before the first opening one, so the slice is empty and
// parsing fails. Blank and non-text options go before the cut to six, so of a to g only g is lost.
test.each([
  ['{"status":"waiting","question":"Q"}', undefined],
  ['done', undefined],
  ['} {', undefined],
  ['{"status":"needs_input","question":5}', undefined],
  ['{"status":"needs_input","question":"Q","options":"a"}', needs('Q')],
  ['{"status":"needs_input","question":"Q","options":[" "]}', needs('Q')],
  [
    '{"status":"needs_input","question":"Q","options":["a"," ","b ","",5,"c","d","e","f","g"]}',
    needs('Q', 'a', 'b', 'c', 'd', 'e', 'f'),
  ],
])('the answer %s', (answer, verdict) => {
  expect(parseEnding(answer)).toEqual(verdict)
})

test('the model reads the end of a long report', () => {
  // Of 13000 characters the last 6000 stay: 5999 times b and the question mark.
  const prompt = endingPrompt('Log in', `${'a'.repeat(7000)}${'b'.repeat(5999)}?`)
  expect(prompt).toContain(`“Log in”`)
  expect(prompt).toContain(`\n<report>\n${'b'.repeat(5999)}?\n</report>\n`)
})
