import { beforeAll, expect, it, vi } from 'vitest'
import type { Office } from '../../../src/main/office/office'
import { atEnd, setEnvironment } from '../../kit/cleanup'
import { hasKeyring, startKeyring } from '../../kit/keyring'
import { openOffice } from '../../kit/office'
import { temporaryFolder, temporaryProject } from '../../kit/project'
import { done, newPerson, newTeam, type Person, teamServer } from '../../kit/teamServer'

beforeAll(async () => {
  if (hasKeyring) setEnvironment({ ...(await teamServer()).env, ...(await startKeyring()) })
})

/** The app's side of the server on a computer of its own, where someone is signed in. */
const computerOf = async ({ email, password }: Person) => {
  vi.resetModules()
  const { setUserDataFolder } = await import('../../../src/shell/folders')
  setUserDataFolder(await temporaryFolder())
  const { signIn } = await import('../../../src/main/server/signIn')
  const { db } = await import('../../../src/main/server/client')
  const { startSync } = await import('../../../src/main/server/liveSync')
  await signIn(email, password)
  atEnd(async () => (await db()).removeAllChannels())
  return {
    /** Has an office follow a project on the server. */
    follow: async (office: Office, remoteId: string): Promise<void> =>
      office.setSync(await startSync(remoteId, office.syncTarget())),
    db,
  }
}

const shared = async (owner: Person, team: string): Promise<string> =>
  done(await owner.db.from('projects').insert({ team_id: team, name: 'Bakery' }).select().single()).id

it.runIf(hasKeyring)('keeps the boards of two computers the same', async () => {
  const [ana, ben] = [await newPerson('Ana'), await newPerson('Ben')]
  const remoteId = await shared(ana, await newTeam(ana, ben))
  const { office: hers } = await openOffice(await temporaryProject())
  const { office: his } = await openOffice(await temporaryProject())
  const card = hers.saveCard({ title: 'Bread', estimate: { usd: 1 }, doneWhen: 'It is baked' })
  hers.saveNote({ title: 'Private', individual: true })
  hers.saveNote({ title: 'Recipe', body: 'Flour' })
  his.saveCard({ title: 'Cake' })

  await (await computerOf(ana)).follow(hers, remoteId)
  await (await computerOf(ben)).follow(his, remoteId)
  expect(his.board.get(card.id)).toMatchObject({
    title: 'Bread',
    estimate: { usd: 1 },
    doneWhen: 'It is baked',
  })
  expect(his.notes).toMatchObject([{ title: 'Recipe', body: 'Flour', updatedBy: `teammate:${ana.id}` }])
  await expect.poll(() => hers.board.list.map(({ title }) => title)).toEqual(['Bread', 'Cake'])

  his.saveCard({ id: card.id, title: 'Rye bread' })
  await expect.poll(() => hers.board.get(card.id)?.title).toBe('Rye bread')
  hers.deleteCard(card.id)
  await expect.poll(() => his.board.get(card.id)).toBeUndefined()
})
