/*
 * Checks two pure parts of the card dialog: which patches typed text turns into, and how the stack
 * of open cards changes. Neither needs a rendered dialog. Patches are compared strictly, so a key
 * set to undefined differs from a missing one.
 */
import { expect, test } from 'vitest'
import { card } from '../../../../test/kit/card'
import { opened, stepped } from './openCards'
import type { Typed } from './typedEdits'
import { savesFor } from './typedEdits'

const menu = card('menu', { description: 'Old', doneWhen: 'Hot', estimate: { usd: 2, minutes: 30 } })

// An unreadable figure such as "1e3" keeps the saved 30, while an empty box clears its figure. An
// unchanged "Hot" is sent again after a new description.
test.each<[Typed, readonly object[]]>([
  [{}, []],
  [{ title: '  ', description: 'Old', doneWhen: ' Hot ', usd: '2.0' }, []],
  [{ usd: '25e', minutes: '-5' }, []],
  [{ usd: '', minutes: '1e3' }, [{ estimate: { usd: undefined, minutes: 30 } }]],
  [{ minutes: '.5' }, [{ estimate: { usd: 2, minutes: 0.5 } }]],
  [{ doneWhen: ' ' }, [{ doneWhen: undefined }]],
  [
    { title: ' Soup ', description: 'New', doneWhen: 'Hot' },
    [{ title: ' Soup ', description: 'New' }, { doneWhen: 'Hot' }],
  ],
])('what %j saves', (typed, saves) => expect(savesFor(menu, typed)).toStrictEqual(saves))

test('a card opened from a card lies on top; the same card or another project begins anew', () => {
  const first = opened(undefined, { projectId: 'p', cardId: 'b', sequence: ['a', 'b', 'c'] })
  const second = opened(first, { projectId: 'p', cardId: 'x' })
  expect(second).toEqual({ projectId: 'p', stack: ['b', 'x'], sequence: ['a', 'b', 'c'] })
  expect(opened(second, { projectId: 'p', cardId: 'x' })).toEqual({ projectId: 'p', stack: ['x'] })
  expect(opened(second, { projectId: 'q', cardId: 'y' })).toEqual({ projectId: 'q', stack: ['y'] })

  expect(stepped(stepped(first, 1), 1).stack).toEqual(['c'])
  // x isn't in the list, so its index is -1: forward gives 0, the first card, and back gives -2,
  // which changes nothing.
  expect([stepped(second, 1).stack, stepped(second, -1).stack]).toEqual([['a'], ['b', 'x']])
})
