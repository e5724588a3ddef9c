import { expect, it } from 'vitest'
import type { DriveEvent } from '../../../shared/server/teamServer'
import { agent, message } from '../../../../test/kit/window'
import { applyDriveEvent, left, UNKNOWN } from './driven'

it.each([
  [65, '1h 5m left'],
  [60, '1h 0m left'],
  [12.4, '12m left'],
  [0.5, '1m left'],
  [-3, '0m left'],
])('says of %d minutes: %s', (minutes, said) => {
  expect(left(minutes * 60_000, 0)).toBe(said)
})

it('follows an agent through a reply, a new start and the end', () => {
  const ada = agent({ id: 'ada', name: 'Ada', role: '' })
  const [asked, answer] = [
    message({ kind: 'user', text: 'Go' }),
    message({ kind: 'assistant', text: 'Done' }),
  ]
  const after = (...events: readonly DriveEvent[]) => events.reduce(applyDriveEvent, UNKNOWN)
  const begun: readonly DriveEvent[] = [
    { type: 'snapshot', agent: ada, messages: [asked] },
    { type: 'delta', text: 'Do' },
    { type: 'delta', text: 'ne' },
  ]
  expect(after(...begun)).toEqual({ agent: ada, messages: [asked], writing: 'Done' })
  const said: readonly DriveEvent[] = [{ type: 'delta_clear' }, { type: 'message', message: answer }]
  expect(after(...begun, ...said, ...said)).toEqual({ agent: ada, messages: [asked, answer], writing: '' })
  const changed = { ...asked, kind: 'user', text: 'Stop' } as const
  expect(after(...begun, { type: 'message_update', message: changed }).messages).toEqual([changed])

  const ended = after(...begun, { type: 'ended', reason: 'Signed out.' })
  expect(ended.ended).toBe('Signed out.')
  const again = applyDriveEvent(ended, { type: 'snapshot', agent: ada, messages: [asked, answer] })
  expect(again).toEqual({ agent: ada, messages: [asked, answer], writing: '' })
})
