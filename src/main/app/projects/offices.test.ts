/*
 * Checks that projects open lazily, in turn or on demand, and that work set off by an opening
 * waits for settle(). The first two tests use plain objects as offices, with steps that record
 * what was open at their turn. The last one opens a real office through the shared state.
 */
import { setTimeout } from 'node:timers/promises'
import { beforeEach, expect, test, vi } from 'vitest'
import { atEnd } from '../../../../test/kit/cleanup'
import { temporaryFolder, temporaryProject } from '../../../../test/kit/project'
import { setUserDataFolder } from '../../../shell/folders'
import { plans } from '../../accounts/plans'
import * as state from '../state'
import { Offices } from './offices'
import { openOffice } from './openOffice'

type Named = { readonly projectId: string }

let offices: Offices<Named>
/** What each opening found open. */
let found: Record<string, string[]>

const namesOf = (open: Iterable<Named>): string[] => [...open].map(({ projectId }) => projectId)

const later = (...ids: string[]): void => {
  const open = (id: string) => (): void => {
    // values() normally opens all that is due. Called within a step it opens nothing more, so this
    // records just the offices opened before.
    found[id] = namesOf(offices.values())
    // The damaged one registers nothing, like an opening that failed.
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
  // With b open the count is 1, so a opens; then it is 2, and c stays due until values() asks for
  // it.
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

test('no turn starts before all projects are open, nor anything else that an opening sets off', async () => {
  setUserDataFolder(await temporaryFolder())
  const { folder } = await temporaryProject({ git: false })
  const shop = { id: 'shop', name: 'Shop', folder }
  state.app.projects = [shop]
  state.offices.openLater(new Map([[shop.id, () => openOffice(shop)]]))
  // Opens the office at once, after openLater has replaced the resolved promise with a pending
  // one.
  const office = state.offices.get(shop.id) ?? expect.unreachable()
  atEnd(() => office.dispose())
  vi.spyOn(plans, 'refresh').mockResolvedValue()
  // These spies can be set after the opening because its work is still held back.
  const work = [
    vi.spyOn(office, 'refreshCodemap').mockResolvedValue(),
    vi.spyOn(office, 'runItem').mockResolvedValue(undefined),
  ]
  office.act({ type: 'send', agentId: office.leadId, text: 'Hello' })
  await state.offices.openRest()
  // Gives work that wrongly didn't wait the time to show itself.
  await setTimeout(50)
  for (const piece of work) expect(piece).not.toHaveBeenCalled()
  state.offices.settle()
  for (const piece of work) await vi.waitFor(() => expect(piece).toHaveBeenCalledOnce())
})
