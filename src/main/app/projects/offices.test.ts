import { beforeEach, expect, test, vi } from 'vitest'
import { openOffice } from '../../../../test/kit/office'
import { temporaryProject } from '../../../../test/kit/project'
import { Offices } from './offices'

type Named = { readonly projectId: string }

let offices: Offices<Named>
/** What each opening found open. */
let found: Record<string, string[]>

const namesOf = (open: Iterable<Named>): string[] => [...open].map(({ projectId }) => projectId)

const later = (...ids: string[]): void => {
  const open = (id: string) => (): void => {
    found[id] = namesOf(offices.values())
    if (id !== 'damaged') offices.set(id, { projectId: id })
  }
  offices.openLater(new Map(ids.map(id => [id, open(id)])))
}

beforeEach(() => {
  offices = new Offices<Named>()
  found = {}
})

test('projects open one after another, and whoever asks for one has it at once', async () => {
  later('a', 'damaged', 'b', 'c')
  expect([offices.get('b')?.projectId, offices.has('damaged'), offices.has('gone')]).toEqual([
    'b',
    false,
    false,
  ])
  expect(namesOf(offices.opened)).toEqual(['b'])
  await offices.openRest(() => namesOf(offices.opened).length < 2)
  expect(namesOf(offices.opened)).toEqual(['b', 'a'])
  // Whoever goes through all misses none.
  expect(namesOf(offices.values())).toEqual(['b', 'a', 'c'])
  expect(found).toEqual({ b: [], damaged: ['b'], a: ['b'], c: ['b', 'a'] })
})

test('an app that ends opens no more', async () => {
  later('a', 'b')
  offices.get('a')
  offices.leaveRest()
  await offices.openRest()
  expect([offices.get('b'), namesOf(offices.values())]).toEqual([undefined, ['a']])
})

test('what an opening sets off waits until all projects are open', async () => {
  later('a')
  const map = vi.fn(async () => undefined)
  const { office } = await openOffice(await temporaryProject({ git: false }), { settled: offices.settled })
  office.refreshCodemap = map
  office.soon(map)
  await offices.openRest()
  await new Promise(resolve => setTimeout(resolve, 50))
  expect(map).not.toHaveBeenCalled()
  offices.settle()
  await vi.waitFor(() => expect(map).toHaveBeenCalledTimes(2))
})
