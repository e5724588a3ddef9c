/*
 * Checks how the token at the caret is found, and which commands and mentions are offered for it,
 * in which order and with what text to insert. The functions are called directly with small
 * made-up agents, without a composer.
 */
import { expect, test } from 'vitest'
import { commandCompletions, mentionCompletions, tokenAt } from './completions'

// Each row is text, trigger, query and start; undefined means that no token is expected. The last
// row makes the search cross 50,000 slashes before a space rules the token out.
test.each([
  ['/', '/', '', 0],
  ['/mod', '/', 'mod', 0],
  ['see /mod', undefined],
  [' /mod', undefined],
  ['/model ', undefined],
  ['@', '@', '', 0],
  ['ask @mi', '@', 'mi', 4],
  ['line\n@src/menu/a.ts', '@', 'src/menu/a.ts', 5],
  ['ann@example.com', undefined],
  ['@mika ', undefined],
  [`@${'/'.repeat(50_000)} `, undefined],
])('%.20j is being completed as %s%s', (text, trigger, query?, start?) => {
  const token = trigger === undefined ? undefined : { trigger, query, start, end: text.length }
  expect(tokenAt(text, text.length)).toEqual(token)
  // What stands behind the caret must not change the token.
  expect(tokenAt(`${text}after`, text.length)).toEqual(token)
})

test('commands are the view’s own, then those of the agent that have a use here', () => {
  const agent = {
    name: 'Juno',
    slashCommands: ['vim', 'clear', '_hidden', 'Review', 'pre-review', 'deploy'],
    addedCommands: ['deploy'],
  }
  const labels = (query: string, view?: 'simple'): string =>
    commandCompletions(query, agent, view)
      .map(({ label }) => label)
      .join(' ')
  expect(labels('')).toBe(
    '/clear /stop /model /compact /context /tasks /browser /settings /help /deploy /pre-review /Review',
  )
  expect(labels('', 'simple')).toBe('/clear /stop /compact /settings /help /deploy')
  // Both names contain "re", but the one that begins with it goes first. With an empty query all
  // begin so, and the alphabet decides.
  expect(labels('re')).toBe('/Review /pre-review')
  expect(labels('MO', 'simple')).toBe('')

  const [model] = commandCompletions('mod', agent)
  expect(model).toMatchObject({ insert: '/model ', detail: expect.stringContaining(']  ·  Show or change') })
  // A command that takes arguments must not run on being picked, since the person still has to
  // type them.
  expect(model).not.toHaveProperty('runOnPick')
  expect(commandCompletions('rev', agent)[0]).toMatchObject({ insert: '/Review ', detail: "Juno's command" })
})

test('mentions are agents by the beginning of their name, then files', () => {
  const agents = [
    { id: 'lead', name: 'Juno', role: '', orchestrator: true },
    { id: 'mika-2', name: 'Mika van Dam', role: 'Pages', orchestrator: false },
  ]
  // Spaces leave the inserted name, as a space would end the mention. Files come through in the
  // order given, and one without a folder has no detail.
  expect(mentionCompletions('MIKA', agents, ['src/mika.ts', 'mika.md'])).toMatchObject([
    { label: '@Mika van Dam', detail: 'Pages', insert: '@MikavanDam ' },
    { label: 'mika.ts', detail: 'src', insert: '@src/mika.ts ' },
    { label: 'mika.md', insert: '@mika.md ' },
  ])
  expect(mentionCompletions('ju', agents, [])).toMatchObject([{ detail: 'Lead' }])
})
