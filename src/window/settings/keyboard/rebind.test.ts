/*
 * Checks which entries rebind stores, drops or swaps, given the person's own keys as plain
 * objects.
 */
import { expect, test } from 'vitest'
import { rebind } from './rebind'

/**
 * The usual combinations of viewChat and viewBoard, which the first swap starts from.
 */
const [LEAD, BOARD] = ['Mod+Shift+C', 'Mod+Shift+B']

test('a combination that another action has is swapped, and so it is when one gets its usual one back', () => {
  const swapped = rebind({}, 'viewChat', BOARD)
  expect(swapped.keys).toEqual({ viewChat: BOARD, viewBoard: LEAD })
  expect(swapped.swapped?.label).toBe('Board')
  expect(rebind(swapped.keys, 'viewChat')).toMatchObject({ keys: {}, swapped: { label: 'Board' } })

  // A third action has had the usual one meanwhile.
  const moved = rebind({ viewChat: 'F5', viewBoard: 'F6', viewTeam: BOARD }, 'viewBoard')
  // viewTeam held the usual combination of viewBoard, so it takes over the F6 that viewBoard gives
  // up.
  expect(moved).toMatchObject({ keys: { viewChat: 'F5', viewTeam: 'F6' }, swapped: { label: 'Team chat' } })
})

test('without another action in the way, only its own entry changes', () => {
  expect(rebind({ home: 'F7' }, 'viewChat', 'Mod+J')).toEqual({ keys: { home: 'F7', viewChat: 'Mod+J' } })
  expect(rebind({ home: 'F7' }, 'home')).toEqual({ keys: {} })
  expect(rebind({ home: 'F7' }, 'viewChat')).toEqual({ keys: { home: 'F7' } })
  // The usual combination is stored as an own entry when it is chosen outright.
  expect(rebind({}, 'viewChat', LEAD)).toEqual({ keys: { viewChat: LEAD } })
})
