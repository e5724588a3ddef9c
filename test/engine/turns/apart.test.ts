/** What Claude Code takes over from the folders around a project, and from those with a name like it. */
import { execFileSync } from 'node:child_process'
import { mkdirSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { expect, test } from 'vitest'
import { memoryApart } from '../../../src/main/files/claudeFolders'
import { scriptedModel } from '../../kit/model'
import { type OpenedOffice, openOffice } from '../../kit/office'
import { temporaryFolder } from '../../kit/project'

const write = (file: string, text: string): void => {
  mkdirSync(dirname(file), { recursive: true })
  writeFileSync(file, text)
}

const makeRepository = (folder: string): string => {
  write(join(folder, 'README.md'), 'A shop.')
  execFileSync('git', ['init', '-q', folder])
  return folder
}

/** Gives all that a model is sent when the person says something. */
const listen = async (): Promise<(opened: OpenedOffice) => Promise<string>> => {
  const model = await scriptedModel()
  model.on(() => true, 'Fine.')
  return async ({ office }) => {
    const before = model.requests.length
    office.act({ type: 'send', agentId: office.leadId, text: 'Who is the client?' })
    await expect.poll(() => model.requests.length).toBeGreaterThan(before)
    await expect.poll(() => office.mustGet(office.leadId).info.status).toBe('idle')
    return JSON.stringify(model.requests[before]?.body)
  }
}

const memoryIn = (request: string): string => /file-based memory at `([^`]+)`/.exec(request)?.[1] ?? ''

test('what agents remember of a project is never told in another one, however alike their names', async () => {
  const sent = await listen()
  const clients = await temporaryFolder()
  const [miller, moller] = ['Müller', 'Möller'].map(name => makeRepository(join(clients, name)))
  if (!miller || !moller) return
  const first = await openOffice({ folder: miller })
  write(join(memoryIn(await sent(first)), 'MEMORY.md'), 'Müller pays 40 percent less.')
  expect(await sent(first)).toContain('Müller pays')

  let second = await openOffice({ folder: moller }, { projectId: '9c8d7e6f', knownProjects: () => [miller] })
  const request = await sent(second)
  expect(request).not.toContain('Müller pays')
  write(join(memoryIn(request), 'MEMORY.md'), 'Möller pays at once.')
  // The other one was removed and forgotten.
  second = await second.reopen({ knownProjects: () => [] })
  expect(await sent(second)).toContain('Möller pays at once.')
  expect(await sent(first)).not.toContain('Möller pays')
  // Another drive in the same place brings another project.
  const memories = ['1a2b3c4d', '5e6f7a8b'].map(projectId =>
    memoryApart({ folder: moller, projectId }, () => [moller]),
  )
  expect(new Set([...memories, undefined]).size).toBe(3)
})

test("a project that lies within another one's folder doesn't get the instructions of that one", async () => {
  const sent = await listen()
  const around = makeRepository(join(await temporaryFolder(), 'Bakery (old)'))
  write(join(around, 'CLAUDE.md'), 'The client is the bakery.')
  write(join(around, 'partners/CLAUDE.md'), 'They are partners of the bakery.')
  write(join(around, 'shop/CLAUDE.md'), 'This is the shop.')
  const within = makeRepository(join(around, 'partners/florist'))
  write(join(within, 'CLAUDE.md'), 'The client is the florist.')
  const ofFlorist = await sent(await openOffice({ folder: within }, { otherProjects: () => [around] }))
  expect(ofFlorist).toContain('the florist.')
  expect(ofFlorist).not.toContain('the bakery')
  // Nor do spreadsheets in folders without a repository.
  const [group, branch] = ['Group', 'Group/Branch'].map(name => join(dirname(around), name))
  if (!group || !branch) return
  write(join(group, 'CLAUDE.md'), 'The client is the whole group.')
  write(join(branch, 'CLAUDE.md'), 'The client is the branch.')
  const ofBranch = await sent(await openOffice({ folder: branch }, { otherProjects: () => [group] }))
  expect(ofBranch).toContain('the branch.')
  expect(ofBranch).not.toContain('the whole group.')
  // Folders of one repository belong together.
  const ofShop = await sent(
    await openOffice({ folder: join(around, 'shop') }, { otherProjects: () => [around] }),
  )
  expect(ofShop).toContain('the shop.')
  expect(ofShop).toContain('the bakery.')
  const shop = join(around, 'shop')
  expect(memoryApart({ folder: around, projectId: 'project' }, () => [shop])).toBeUndefined()
  expect(memoryIn(ofShop)).toBe(`${memoryApart({ folder: shop, projectId: 'project' }, () => [around])}/`)
})
