/*
 * Checks that composing a prompt and stripping it again are opposites: what the app adds around an
 * agent's own text must come out whole, and the person's words must stay. Most expectations are
 * built from the exported texts themselves, so rewording one seldom breaks a test.
 */
import { expect, test } from 'vitest'
import {
  composePrompt,
  guarded,
  LEAD_BUILTIN,
  NO_REVEAL,
  ownText,
  SPECIALIST_BUILTIN,
  stripBuiltIns,
  SUB_LEAD_BUILTIN,
} from './builtInPrompts'

const own = 'Speak *plainly*.'
/**
 * The blank own text drops out, leaving only the lead's text. As a plain replacement string, `$&`
 * would insert the matched placeholder; the name must arrive literally.
 */
const named = composePrompt('orchestrator', ' ', 'Cash $& Carry')

test.each([
  ['each kind of built-in text', [LEAD_BUILTIN, own, SPECIALIST_BUILTIN, SUB_LEAD_BUILTIN].join('\n\n'), own],
  ['with the project’s name', `${named}\n\n${own}`, own],
  ['only built-in text', `\n${named}\n`, ''],
  ['nothing', ' \n', ''],
  [
    'a list with one item changed',
    SPECIALIST_BUILTIN.replace('Save what you deliver', 'Always save what you deliver'),
    "- Always save what you deliver as files. Don't only paste it into the chat.",
  ],
  ['Windows line ends and several blank lines', '\r\n\r\nOne\r\n\r\n \r\n\r\nTwo\r\n', 'One\n\nTwo'],
  ['indentation', '- One\n\n  More of one\n\n      code', '- One\n\n  More of one\n\n      code'],
])('the person’s own text remains: %s', (_, text, expected) => {
  expect(stripBuiltIns(text, 'Cash $& Carry')).toBe(expected)
})

test('a text with a project’s name in it is only known by that name', () => {
  // Only the first paragraph names the project, so it alone matches no known block and stays.
  expect(stripBuiltIns(`${named}\n\n${own}`)).toBe(`${named.split('\n')[0]}\n\n${own}`)
})

test('a text that holds nothing of the app’s keeps its blank lines', () => {
  const code = '```\none\n\n\ntwo\n```'
  expect(ownText(`\n${code}\n`)).toBe(code)
  // The heading directly follows the closing fence, so both share a block and the heading goes by
  // line. Once something is taken out, blocks are rejoined with one blank line, even inside code.
  expect(ownText(`${code}\n${SUB_LEAD_BUILTIN}`)).toBe('```\none\n\ntwo\n```')
})

test.each([
  ['orchestrator', [LEAD_BUILTIN.replace('{{project}}', 'Shop'), 'Be kind to Shop.']],
  ['lead', ['Be kind to Shop.', SUB_LEAD_BUILTIN]],
  ['specialist', ['Be kind to Shop.', SPECIALIST_BUILTIN]],
] as const)('the whole instructions of the kind "%s"', (kind, parts) => {
  expect(composePrompt(kind, '\nBe kind to {{project}}.\n', 'Shop')).toBe(parts.join('\n\n'))
})

test('a guarded prompt ends in the rule', () => {
  expect(guarded('You answer briefly.\n\n \n')).toBe(`You answer briefly.\n\n${NO_REVEAL}`)
})
