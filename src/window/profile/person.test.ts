/*
 * Pins down how a person's name, initials and account line come out of a team account and a git
 * name.
 */
import { expect, test } from 'vitest'
import type { TeamState } from '../../shared/server/teamServer'
import { accountLine, initials, nameOf, ownName } from './person'

/**
 * Has an address but no name, so labels fall back to the address.
 */
const signedIn: TeamState = { server: '', signedIn: true, teams: [], email: 'ana@example.com' }

test.each([
  [undefined, undefined, 'You', 'Y'],
  [undefined, 'me', 'You', 'Y'],
  [undefined, 'ana.lopez', 'ana.lopez', 'AL'],
  [{ ...signedIn, signedIn: false }, 'Sam Lee Park', 'Sam Lee Park', 'SL'],
  [signedIn, 'Sam', 'ana@example.com', 'AE'],
  [{ ...signedIn, name: '🚀 launch' }, 'Sam', '🚀 launch', '🚀L'],
  [undefined, '._-', '._-', '?'],
])('someone with the team account %o and the git name %s is %s, %s', (team, me, name, letters) => {
  expect([nameOf(team, me), initials(nameOf(team, me))]).toEqual([name, letters])
})

test('the home greets somebody by the name that their menu shows, but never by an address', () => {
  expect(ownName({ ...signedIn, name: 'Ana Sommer' }, 'robin')).toBe('Ana Sommer')
  expect(ownName(signedIn, 'robin')).toBe('robin')
  expect(ownName(undefined, 'me')).toBeUndefined()
})

test('an account is its plan, who pays and what is left', () => {
  expect(accountLine({ plan: 'solo', creditsUsd: 7.5 })).toBe('Solo plan · $7.50 in credits')
  expect(accountLine({ plan: 'team', creditsUsd: 0, teamName: 'Shop' })).toBe(
    'Team plan · Shop · $0.00 in credits',
  )
})
