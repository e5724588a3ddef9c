import { expect, test } from 'vitest'
import type { Project } from '../../shared/app/projects'
import type { View } from '../../shared/app/view'
import { isText } from '../../shared/basics/shapes'
import type { NavigateOptions } from '../../shared/channels/app'
import { routeNavigation } from './places/navigate'
import { panesShown } from './places/panes'
import { placeShown } from './places/places'
import { readMap } from './state/storedMap'
import { teamChatProject } from './places/teamChat'
import { pictureAt } from './useFileLinks'

test.each<[saved: string | undefined, view: View, isNew: boolean, place: string]>([
  [undefined, 'simple', true, 'home'],
  [undefined, 'simple', false, 'chat'],
  [undefined, 'developer', true, 'chat'],
  ['home', 'developer', false, 'chat'],
  ['autopilot', 'simple', false, 'home'],
  ['autopilot', 'developer', false, 'autopilot'],
  ['board', 'simple', false, 'board'],
  ['team', 'developer', false, 'chat'],
  ['of a later version', 'developer', false, 'chat'],
])('a project left at "%s" shows in the %s view (new: %s) its %s', (saved, view, isNew, place) => {
  const screens = view === 'simple' ? ['home', 'chat', 'board'] : ['chat', 'board', 'autopilot']
  expect(placeShown(saved, { view, isNew, hasScreen: wanted => screens.includes(wanted) })).toBe(place)
})

test.each<[options: NavigateOptions, unsent: boolean, since: number, kind: string]>([
  [{ force: false }, false, 20_000, 'chat'],
  [{ force: false }, false, 19_999, 'hold'],
  [{ force: false, view: 'autopilot' }, true, 60_000, 'hold'],
  [{ force: true }, true, 1000, 'chat'],
  [{ force: true, cardId: 'c' }, true, 1000, 'card'],
  [{ force: true, cardId: 'c', view: 'autopilot' }, false, 0, 'autopilot'],
])('%o with unsent text %s, %d ms after a move, leads to "%s"', (options, unsent, sinceManualNavMs, kind) => {
  const request = { ...options, projectId: 'p', agentId: 'a' }
  expect(routeNavigation(request, { unsent, sinceManualNavMs, graceMs: 20_000 }).kind).toBe(kind)
})

test('what is stored counts only as far as it is what it should be', () => {
  for (const stored of [undefined, null, 7, 'text', ['a']]) expect(readMap(stored, isText)).toEqual({})
  expect(readMap({ constructor: 'a', b: null, c: 3 }, isText)).toEqual({ constructor: 'a' })
  expect(readMap({}, isText).constructor).toBeUndefined()
})

test('the Advanced view has the panes that exist, the Focused view none', () => {
  const saved = ['tasks', 'gone', 'overview']
  expect(panesShown(saved, 'developer')).toEqual(['tasks', 'overview'])
  expect(panesShown(saved, 'simple')).toEqual([])
})

const project = (id: string, teamId?: string): Project => ({
  id,
  name: id,
  folder: `/${id}`,
  ...(teamId && { share: { teamId, remoteId: id, teamName: teamId } }),
})

test.each([
  [undefined, 'b', 'b'],
  ['one', 'b', 'a'],
  ['two', 'b', 'b'],
  ['gone', 'b', 'a'],
  [undefined, 'own', 'a'],
  ['two', undefined, 'b'],
])('a message of team "%s" opens, from project "%s", in %s', (teamId, open, shown) => {
  const projects = [project('own'), project('a', 'one'), project('b', 'two')]
  const from = projects.find(({ id }) => id === open)
  expect(teamChatProject({ teamId }, from, projects)?.id).toBe(shown)
})

test.each([
  ['./img/a.png', '/p/img/a.png'],
  ['img/a.png', '/p/img/a.png'],
  ['/abs/a.PNG', '/abs/a.PNG'],
])('the picture %s of a project at /p lies at %s', (path, whole) => {
  expect(pictureAt(path, '/p')).toMatchObject({ path: whole, name: whole.split('/').at(-1) })
})
