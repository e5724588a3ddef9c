/*
 * Checks the list of projects against real folders in a temporary root, mostly by the same
 * requests the window makes. Requests change `app.projects` and `offices`, and the tests compare
 * these with the saved list, with the folders on disk and with the channels the window was told
 * on. Calling `loadProjects` again plays a new start of the app, for which open offices are
 * usually disposed and cleared first. Saves may wait, so `flushSaves` has to come before a test
 * reads or copies what an office wrote. Tests that must tell one folder from another at the same
 * path need `folderMark`, and skip where the disk gives none.
 */
import {
  cpSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmdirSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { dirname, join } from 'node:path'
import { beforeEach, describe, expect, test, vi } from 'vitest'
import { atEnd, setEnvironment } from '../../../../test/kit/cleanup'
import { temporaryFolder } from '../../../../test/kit/project'
import { unopenedWindow } from '../../../../test/kit/unopenedWindow'
import type { ProjectsRequests } from '../../../shared/channels/projects'
import { setUserDataFolder } from '../../../shell/folders'
import { projectsFile } from '../../files/dataDir'
import { folderMark } from '../../files/projectPlace'
import { flushSaves } from '../../files/store'
import { handlers } from '../../ipc/channels'
import { registerProjects } from '../../ipc/projects'
import { app, offices } from '../state'
import { getProject, loadProjects, replaceProject, servedFile } from './projects'

// Has to come before the first `ask`, which finds its handlers in the table this fills.
registerProjects()

/** Asks as the window does. */
const ask = async <Name extends keyof ProjectsRequests>(
  channel: Name,
  ...args: Parameters<ProjectsRequests[Name]>
): Promise<Awaited<ReturnType<ProjectsRequests[Name]>>> =>
  (await handlers.request(channel, args)) as Awaited<ReturnType<ProjectsRequests[Name]>>

/**
 * Reads the disk anew at each call, so it shows what was really written and not what `app` holds.
 * It throws as long as no list has been saved.
 */
const saved = (): unknown => JSON.parse(readFileSync(projectsFile(), 'utf8'))

const names = (): readonly string[] => app.projects.map(({ name }) => name)

/**
 * Keeps expected errors out of the test output, and lets a test check that something was logged.
 */
const log = vi.spyOn(console, 'error').mockImplementation(() => {})

let root: string
/**
 * The channels the window was told on, in order. Tests empty it by assigning a new array, which
 * works because the spy looks the variable up at each message.
 */
let events: string[]

beforeEach(async () => {
  root = await temporaryFolder()
  // Home lies inside the root, so default places such as `Documents/Halvo` and `.halvo/worktrees`
  // end up there too, and not in the home of whoever runs the tests.
  setEnvironment({ HOME: join(root, 'home'), XDG_CONFIG_HOME: undefined, WORKSPACE_ROOT: undefined })
  setUserDataFolder(join(root, 'data'))
  for (const name of ['site', 'shop']) mkdirSync(join(root, name))
  // One that stayed open would look for its deleted folder every second, through the next file's leaps in time too.
  atEnd(() => {
    // Disposing comes before clearing, as the map is the only way to reach the offices that a test
    // left open.
    for (const office of offices.values()) office.dispose()
    offices.clear()
  })
  // `app` is shared by all tests here. Loading from the new data folder, which holds no list yet,
  // empties what the last test left in it. The data folder must be set before this.
  loadProjects()
  events = []
  app.win = unopenedWindow()
  // What an open office tells comes whenever it has the time.
  vi.spyOn(app.win, 'send').mockImplementation(channel => {
    // Left out because its timing varies, which would make comparisons of the exact order of
    // `events` fail now and then.
    if (channel !== 'office:event') events.push(channel)
  })
  log.mockClear()
})

/**
 * Adds a folder, given relative to the root, and returns the project's id. Without a name the
 * project is called after its folder. An answer of null becomes an empty id, so a test that goes
 * on with it fails at its next comparison.
 */
const add = async (folder: string, name?: string): Promise<string> => {
  const project = await ask('project:create', { folder: join(root, folder), name })
  return project?.id ?? ''
}

describe('the saved list', () => {
  test('a damaged one is kept beside the new one', async () => {
    // Cut off in the middle of an entry, so that it can't be parsed at all.
    const damaged = '[{"id":"a1b2c3d4","name":"Shop","folder":'
    // The data folder isn't there until something is saved, so a test that writes the list by hand
    // has to make it.
    mkdirSync(dirname(projectsFile()))
    writeFileSync(projectsFile(), damaged)
    loadProjects()
    expect(names()).toEqual([])
    await add('site')
    expect(saved()).toMatchObject([{ name: 'site' }])
    // The dot at the end matters: `projects.json` itself is the new list and must not match, while
    // the copy has something more after its name.
    const copy = readdirSync(dirname(projectsFile())).find(name => name.startsWith('projects.json.'))
    expect(readFileSync(join(dirname(projectsFile()), copy ?? ''), 'utf8')).toBe(damaged)
    expect(log).toHaveBeenCalled()
  })

  test('projects whose folder is missing come back with it, unless it was added anew', async () => {
    // Four ways to be listed: 1 and 3 lie on a drive that is missing, 2 has a folder but no name
    // and is called after it, and 5 has a path that leads through a file, which fails in another
    // way than a path that is merely missing.
    const entries = [
      { id: '1', name: 'Away', folder: join(root, 'drive/away') },
      { id: '2', folder: join(root, 'shop') },
      { id: '3', name: 'Again', folder: join(root, 'drive/again') },
      { id: '5', name: 'Under a file', folder: join(root, 'file/gone'), mark: '1 2' },
    ]
    writeFileSync(join(root, 'file'), 'No folder')
    mkdirSync(dirname(projectsFile()))
    // The first four items lack an id or a folder, or are no objects. They are passed over without
    // a problem being told, and don't keep the others from loading.
    writeFileSync(projectsFile(), JSON.stringify([null, 'shop', { id: '4' }, { folder: root }, ...entries]))
    app.problems = []
    loadProjects()
    // The second load must not tell the same problems again: three are expected, not six.
    loadProjects()
    expect(names()).toEqual(['shop'])
    // Only the first two words are compared. A name with spaces is cut as well, so “Under a file”
    // leaves `“Under a`.
    expect(app.problems.map(problem => problem.split(' ', 2).join(' '))).toEqual([
      "“Away” isn't",
      "“Again” isn't",
      '“Under a',
    ])

    for (const name of ['away', 'again']) mkdirSync(join(root, 'drive', name), { recursive: true })
    symlinkSync(join(root, 'drive'), join(root, 'link'))
    // Added through a link, the folder is still recognised as the one of entry 3. That entry gives
    // way to the new project, so “Again” is no longer saved, while “Away” and “Under a file” go on
    // waiting behind the listed ones.
    await add('link/again', 'New')
    expect(saved()).toMatchObject([
      { name: 'shop' },
      { name: 'New' },
      { name: 'Away' },
      { name: 'Under a file' },
    ])
    loadProjects()
    expect(names()).toEqual(['shop', 'New', 'Away'])
  })

  test('a project on a drive comes back at the start that finds it, and nothing is written in its place before', async ({
    skip,
  }) => {
    skip(!folderMark(root), "This disk doesn't say when a folder was made.")
    const id = await add('site', 'Website')
    // An office left open would look for its folder and could follow it, so it has to be gone
    // before the rename.
    offices.get(id)?.dispose()
    offices.clear()
    // Far enough from its former place that a start doesn't find it by itself, unlike a folder
    // renamed beside where it was.
    renameSync(join(root, 'site'), join(root, 'data/drive'))
    // First nothing is at the project's path, then an empty folder that isn't the project's.
    // Neither may bring the project back, and each has its own reason to tell.
    for (const place of ['gone', 'empty']) {
      if (place === 'empty') mkdirSync(join(root, 'site'))
      app.problems = []
      loadProjects()
      // Somebody who sees an empty list hears why at every start.
      expect([names(), app.problems]).toEqual([
        [],
        [expect.stringContaining(place === 'empty' ? 'another folder is' : "isn't there")],
      ])
    }
    expect(readdirSync(join(root, 'site'))).toEqual([])

    // Removes empty folders only, so it would fail too if anything had been written there.
    rmdirSync(join(root, 'site'))
    renameSync(join(root, 'data/drive'), join(root, 'site'))
    loadProjects()
    expect(app.projects).toMatchObject([{ id, name: 'Website' }])
    expect(saved()).toEqual(app.projects)
  })

  test('one that came back with its folder and was removed then stays away', async () => {
    mkdirSync(dirname(projectsFile()))
    writeFileSync(projectsFile(), JSON.stringify([{ id: '1', name: 'Away', folder: join(root, 'away') }]))
    loadProjects()
    mkdirSync(join(root, 'away'))
    // Adding the folder takes up the waiting entry. Removing the project must then leave neither a
    // listed nor a waiting entry, or it would return at the next start.
    await ask('project:remove', await add('away'))
    expect(saved()).toEqual([])
  })
})

test('a project whose folder was renamed or moved is the same one', async ({ skip }) => {
  skip(!folderMark(root), "This disk doesn't say when a folder was made.")
  const id = await add('site', 'Website')
  renameSync(join(root, 'site'), join(root, 'bakery'))
  // A second new folder beside the old place, so that the search has to pick the right one and
  // can't take whatever is new.
  mkdirSync(join(root, 'another'))
  // Something has written to its former place.
  mkdirSync(join(root, 'site/.halvo'), { recursive: true })
  loadProjects()
  expect(app.projects).toMatchObject([{ id, name: 'Website', folder: join(root, 'bakery') }])
  expect(saved()).toEqual(app.projects)

  mkdirSync(join(root, 'old'))
  renameSync(join(root, 'bakery'), join(root, 'old/bakery'))
  // One level down is out of reach of the search: the project leaves the list, but adding the
  // folder by hand brings back the same id.
  loadProjects()
  expect(names()).toEqual([])
  expect(await add('another')).not.toBe(id)
  expect(await add('old/bakery')).toBe(id)
  renameSync(join(root, 'old/bakery'), join(root, 'old/cafe'))
  expect(await add('old/cafe')).toBe(id)
  loadProjects()
  expect(names()).toEqual(['another', 'Website'])
})

test('a project whose folder is renamed while it is open goes on there, and leaves nothing behind', async ({
  skip,
}) => {
  skip(!folderMark(root), "This disk doesn't say when a folder was made.")
  const id = await add('site', 'Website')
  const office = offices.get(id) ?? expect.fail()
  office.saveCard({ title: 'Before' })
  // Drops what adding the project sent, so that the `projects:changed` checked below comes from
  // the move.
  events = []
  renameSync(join(root, 'site'), join(root, 'bakery'))
  mkdirSync(join(root, 'site'))
  // Saved while an empty folder stands at the old path. The card must turn up in `bakery`, and
  // `site` must stay empty.
  office.saveCard({ title: 'Meanwhile' })
  // The office looks for its folder on its own time, so this waits. Moving puts a new `Office`
  // under the same id, which is why `next` is fetched again and `office` ends up disposed.
  await vi.waitFor(() => expect(offices.get(id)?.folder).toBe(join(root, 'bakery')))
  const next = offices.get(id) ?? expect.fail()
  next.saveCard({ title: 'After' })
  flushSaves()
  const titles = ['Before', 'Meanwhile', 'After']
  expect(next.board.list.map(({ title }) => title)).toEqual(titles)
  const file = readFileSync(join(root, 'bakery/.halvo/board.json'), 'utf8')
  expect(titles.filter(title => file.includes(title))).toEqual(titles)
  expect(readdirSync(join(root, 'site'))).toEqual([])
  expect(office.disposed).toBe(true)
  expect(events).toContain('projects:changed')
  expect(saved()).toMatchObject([{ id, name: 'Website', folder: join(root, 'bakery') }])

  // Nothing has to be saved for that.
  renameSync(join(root, 'bakery'), join(root, 'cafe'))
  await vi.waitFor(() => expect(offices.get(id)?.folder).toBe(join(root, 'cafe')))

  // Moved out of sight, it waits until the person shows it.
  const last = offices.get(id) ?? expect.fail()
  mkdirSync(join(root, 'far'))
  renameSync(join(root, 'cafe'), join(root, 'far/bakery'))
  last.saveCard({ title: 'Away' })
  expect(await add('far/bakery')).toBe(id)
  // Here it is the folder above that changes its name, and the project is still found below it.
  renameSync(join(root, 'far'), join(root, 'near'))
  offices.get(id)?.saveCard({ title: 'Below' })
  await vi.waitFor(() => expect(offices.get(id)?.folder).toBe(join(root, 'near/bakery')))
  titles.push('Away', 'Below')

  // So does another folder in its place, such as a new clone: the person says whether it is the project's.
  rmSync(join(root, 'near/bakery'), { recursive: true })
  mkdirSync(join(root, 'near/bakery'))
  // With the real folder deleted, this card can't reach the disk yet. It has to survive in the
  // office until the person decides.
  offices.get(id)?.saveCard({ title: 'Cloned' })
  const folder = join(root, 'near/bakery')
  expect(await ask('project:former', folder)).toBe('Website')
  await expect(add('near/bakery')).rejects.toThrow('Remove “Website” from the list first.')
  // `goesOn` is the person's yes: the project keeps its id and takes the new folder as its own.
  // That is why `project:former` answers null afterwards, and why the board is complete although
  // its old folder was deleted.
  expect(await ask('project:create', { folder, goesOn: true })).toMatchObject({ id })
  expect(await ask('project:former', folder)).toBeNull()
  expect(offices.get(id)?.hasFolder()).toBe(true)
  expect(offices.get(id)?.board.list.map(({ title }) => title)).toEqual([...titles, 'Cloned'])
})

// The copy is recognised by its place below home: `work/site` is the same there as before, while
// `another/site` shares only the last name. It doesn't return by itself, but only once its folder
// is added.
test('a project goes on where the person has copied their home to, and no other one does', async () => {
  mkdirSync(join(root, 'home/work/site'), { recursive: true })
  const id = await add('home/work/site', 'Website')
  const office = offices.get(id) ?? expect.fail()
  office.saveCard({ id: 'menu', title: 'Menu' })
  const path = join(root, 'home/.halvo/worktrees/site/menu')
  office.keepCheckout('menu', { path, branch: 'halvo/menu-menu', base: 'dev', sessions: {}, setup: '' })
  office.dispose()
  offices.clear()
  // The copy of home must hold the board, so waiting saves go to disk before it is made.
  flushSaves()
  cpSync(join(root, 'home'), join(root, 'new'), { recursive: true })
  rmSync(join(root, 'home'), { recursive: true })
  setEnvironment({ HOME: join(root, 'new') })
  mkdirSync(join(root, 'new/another/site'), { recursive: true })
  loadProjects()
  expect(names()).toEqual([])

  expect(await add('new/another/site')).not.toBe(id)
  expect(await add('new/work/site')).toBe(id)
  const next = offices.get(id) ?? expect.fail()
  // The checkout was kept with a path below the old home, which is deleted by now. It has to point
  // into the new one, or the card would lose its work.
  expect(next.state.worktrees.get('menu')?.path).toBe(join(root, 'new/.halvo/worktrees/site/menu'))
  expect(names()).toEqual(['site', 'Website'])
})

test("another client's folder that comes in a project's place is another project, and gets nothing of it", async ({
  skip,
}) => {
  skip(!folderMark(root), "This disk doesn't say when a folder was made.")
  const id = await add('site', 'Baker')
  const office = offices.get(id) ?? expect.fail()
  office.saveCard({ title: 'Offer to the baker' })
  flushSaves()
  // As when one drive is taken off, and another one comes under the same name.
  const [own, others] = ['far/own', 'far/others'].map(place => join(root, place))
  // Only narrows the types, as both paths are there.
  if (!own || !others) return
  // Also makes `far`, which the rename of the project's own folder needs.
  mkdirSync(join(others, '.halvo'), { recursive: true })
  const theirs = JSON.stringify({ cards: [{ id: 'theirs', title: 'Offer to the florist' }] })
  writeFileSync(join(others, '.halvo/board.json'), theirs)
  renameSync(join(root, 'site'), own)
  renameSync(others, join(root, 'site'))
  office.saveCard({ title: 'Meanwhile' })
  const instructions = 'The baker pays late.'
  // Unlike a card, which the office keeps for later, a change of settings is refused outright
  // while the folder is away.
  expect(() => office.setSettings({ ...office.settings, instructions })).toThrow(
    "the project's folder isn't there",
  )
  flushSaves()
  // A folder does exist at the path, but it isn't the project's, and that is what counts.
  expect(office.hasFolder()).toBe(false)
  expect(office.board.list.map(({ title }) => title)).toEqual(['Offer to the baker', 'Meanwhile'])
  expect(readdirSync(join(root, 'site/.halvo'))).toEqual(['board.json'])
  // Compared as text, so even the same cards written in another form would fail.
  expect(readFileSync(join(root, 'site/.halvo/board.json'), 'utf8')).toBe(theirs)
  await expect(add('site')).rejects.toThrow('Remove “Baker” from the list first.')

  // Plays quitting and starting again. The offices go first, so that none from the former run
  // stays at work beside the newly loaded list.
  const restart = (): void => {
    for (const open of offices.values()) open.dispose()
    offices.clear()
    loadProjects()
  }
  restart()
  expect(names()).toEqual([])
  expect(app.problems.at(-1)).toContain("“Baker” isn't in the list, because another folder is in the place")
  const florist = await add('site', 'Florist')
  expect(florist).not.toBe(id)
  expect(offices.get(florist)?.board.list.map(({ title }) => title)).toEqual(['Offer to the florist'])

  restart()
  expect(names()).toEqual(['Florist'])
  renameSync(join(root, 'site'), others)
  renameSync(own, join(root, 'site'))
  // With the folders swapped back, neither project is listed by itself. Adding `site` finds the
  // baker's old id again, not the florist's, though both had that path.
  restart()
  expect(names()).toEqual([])
  expect(await add('site')).toBe(id)
  expect(names()).toEqual(['Baker'])
})

test.each([
  ['a new project begins there', false],
  ['the person has the same project go on there', true],
])(
  "a yes to a folder's programs is none to those of another folder in its place, when %s",
  async (_, goesOn) => {
    const id = await add('site', 'Shop')
    offices.get(id)?.act({ type: 'trust_folder', trusted: true })
    offices.get(id)?.dispose()
    offices.clear()
    rmSync(join(root, 'site'), { recursive: true })
    // Deleted and made anew at the same path, now with a hook in it that the earlier yes never
    // covered.
    mkdirSync(join(root, 'site/.claude'), { recursive: true })
    const hook = { hooks: [{ type: 'command', command: 'touch hooked' }] }
    const settings = JSON.stringify({ hooks: { SessionStart: [hook] } })
    writeFileSync(join(root, 'site/.claude/settings.json'), settings)
    loadProjects()
    expect(names()).toEqual([])
    const brings = ['A hook that Claude Code runs at SessionStart: touch hooked']
    const next = await ask('project:create', { folder: join(root, 'site'), goesOn })
    expect(next?.id === id).toBe(goesOn)
    // The hook is listed as something to decide on in both cases, even where the project keeps the
    // id under which its former folder was trusted.
    expect(offices.get(next?.id ?? '')?.snapshot().folderTrust?.brings).toEqual(brings)
  },
)

describe('adding', () => {
  test('new folders are named after the project', async () => {
    const created: unknown[] = []
    // `/` and `:` become `-` in the folder's name only, and a taken folder gets a number while a
    // given name stays as it is. Blank and missing names become “Untitled”, numbered in both. `..`
    // would lead out of the parent, so its folder is “Untitled 3”. `createIn` wins over the
    // `folder` passed with it.
    for (const name of ['A/B: C', 'A/B: C', '  ', undefined, '..']) {
      const project = await ask('project:create', { createIn: join(root, 'new'), name, folder: root })
      created.push([project?.name, project?.folder.slice(root.length)])
    }
    expect(created).toEqual([
      ['A/B: C', '/new/A-B- C'],
      ['A/B: C', '/new/A-B- C 2'],
      ['Untitled', '/new/Untitled'],
      ['Untitled 2', '/new/Untitled 2'],
      ['..', '/new/Untitled 3'],
    ])
    expect(readdirSync(join(root, 'new'))).toHaveLength(5)
  })

  test('a new folder where a project was deleted is another project', async () => {
    const created = await ask('project:create', { createIn: root, name: 'Rye' })
    rmSync(created?.folder ?? '', { recursive: true })
    // The first project is still listed at the deleted path, so the new folder is made beside it.
    // Only after a load has dropped that project is the path free again, and then for a new id.
    const beside = await ask('project:create', { createIn: root, name: 'Rye' })
    expect(beside?.folder).toBe(`${created?.folder} 2`)
    await ask('project:remove', beside?.id ?? '')
    loadProjects()
    const again = await ask('project:create', { createIn: root, name: 'Rye' })
    expect(again?.folder).toBe(created?.folder)
    expect(again?.id).not.toBe(created?.id)
    expect(saved()).toEqual([again])
  })

  test('a folder that can’t be made is named, with the reason', async () => {
    writeFileSync(join(root, 'file'), '')
    const folder = join(root, 'file', 'Rye')
    const made = ask('project:create', { createIn: join(root, 'file'), name: 'Rye' })
    await expect(made).rejects.toThrow(`Couldn't make the folder ${folder} (ENOTDIR).`)
  })

  test('a folder is one project, however its path is written', async () => {
    const id = await add('site', ' Our site ')
    expect(saved()).toMatchObject([{ id, name: 'Our site', folder: join(root, 'site'), pinned: true }])
    expect(id).toMatch(/^[0-9a-f]{8}$/)
    const office = offices.get(id)
    expect(events).toEqual(['projects:changed'])

    symlinkSync('site', join(root, 'link'))
    for (const folder of ['site', 'site/', 'shop/../site', 'link']) {
      // Joined by hand, since `join` would tidy up the `..` and the slash at the end. `toBe` asks
      // for the very same object, so adding a known folder changes nothing, tells nothing and
      // opens no second office.
      expect(await ask('project:create', { folder: `${root}/${folder}` })).toBe(app.projects[0])
    }
    expect(events).toHaveLength(1)
    expect([...offices.values()]).toEqual([office])
  })

  test('folders of one name are told apart', async () => {
    for (const client of ['baker', 'florist', 'old/florist'])
      mkdirSync(join(root, client, 'site'), { recursive: true })
    for (const folder of ['site', 'baker/site', 'florist/site']) await add(folder)
    // “site” is taken and so is “florist/site”, so one more folder is put in front:
    // “old/florist/site”.
    await add('old/florist/site', 'site') // As the dialog proposes it.
    expect(names()).toEqual(['site', 'baker/site', 'florist/site', 'old/florist/site'])
  })

  test('what is no folder, or can’t be written in, is refused', async () => {
    writeFileSync(join(root, 'file'), '')
    for (const name of ['file', 'missing']) {
      await expect(add(name)).rejects.toThrow(`There is no folder at ${join(root, name)}.`)
    }
    // A file where the project's own folder would have to be makes writing fail, whatever the
    // rights of the user running the tests.
    writeFileSync(join(root, 'shop/.halvo'), '')
    await expect(add('shop')).rejects.toThrow(`can't write in ${join(root, 'shop')} (`)
    expect(existsSync(projectsFile())).toBe(false)
  })

  test('without a folder the person is asked for one', async () => {
    const pick = vi.spyOn(app.win ?? expect.fail(), 'pickFolder').mockResolvedValueOnce(null)
    expect(await ask('project:create', { name: 'Shop' })).toBeNull()
    pick.mockResolvedValue(join(root, 'shop'))
    expect(await ask('project:create', {})).toMatchObject({ name: 'shop' })
    expect(await ask('project:pickFolder', 'Where?')).toBe(join(root, 'shop'))
    expect(pick.mock.calls).toEqual([['Choose a project folder'], ['Choose a project folder'], ['Where?']])
  })

  test('new projects lie among the documents, unless the environment names a place', async () => {
    const documents = join(root, 'home/Documents/Halvo')
    setEnvironment({ WORKSPACE_ROOT: '' })
    expect(await ask('project:defaultRoot')).toBe(documents)
    setEnvironment({ WORKSPACE_ROOT: root })
    expect(await ask('project:defaultRoot')).toBe(root)

    // `WORKSPACE_ROOT` still names the root here, yet samples go to the documents. Two may share a
    // name, as only their folders are numbered.
    const samples = [await ask('project:sample'), await ask('project:sample')]
    expect(samples.map(({ folder }) => folder)).toEqual([
      join(documents, 'Sample project'),
      join(documents, 'Sample project 2'),
    ])
    expect(names()).toEqual(['Rediv (sample)', 'Rediv (sample)'])
    expect(offices.size).toBe(2)
    const office = offices.get(samples[0]?.id ?? '') ?? expect.unreachable()
    expect(office.settings.budget).toMatchObject({ dailyUsd: 5 })
    expect(office.sprints).toMatchObject([{ status: 'planning', cardIds: ['s-hero', 's-resp', 's-form'] }])
    expect([...office.agents.values()].map(({ info }) => info.name)).toEqual(
      expect.arrayContaining(['Engineer', 'Writer', 'Reviewer']),
    )
  })
})

describe('changing', () => {
  test('pinning moves a project to the end, unpinning leaves it there', async () => {
    const id = await add('site')
    await add('shop')
    await ask('project:pin', id, true)
    expect(names()).toEqual(['shop', 'site'])
    await ask('project:pin', id, false)
    // A new project starts pinned. Unpinning drops the field instead of saving `false`, so the
    // second entry must not have it at all.
    expect(saved()).toEqual([
      expect.objectContaining({ pinned: true }),
      expect.not.objectContaining({ pinned: expect.anything() }),
    ])
  })

  test('a project needs a name, and its lead knows it', async () => {
    const id = await add('site')
    await ask('project:rename', id, ' Website ')
    const office = offices.get(id) ?? expect.fail()
    expect(office.agents.get(office.leadId)?.config.prompt).toContain('the "Website" project')
    await expect(ask('project:rename', id, '  ')).rejects.toThrow('A project needs a name.')
    expect(saved()).toMatchObject([{ name: 'Website', folder: join(root, 'site') }])
  })

  test('agents start afresh when they move to another computer, and only then', async () => {
    const id = await add('site')
    const reset = vi.spyOn(offices.get(id) ?? expect.fail(), 'resetSessions')
    const runner = { host: 'build', folder: '/srv/site' }
    // Of four requests two count: the first null changes nothing, the copy of `runner` is equal in
    // content though another object, and the last null moves the agents back.
    for (const next of [null, runner, { ...runner }, null]) await ask('project:runner', id, next)
    expect(reset.mock.calls).toEqual([
      ['Agents now run on build. Starting a fresh conversation there.'],
      ['Agents now run on this computer. Starting a fresh conversation.'],
    ])
    expect(saved()).toEqual([expect.not.objectContaining({ runner: expect.anything() })])
  })

  test('a removed project stays on disk', async () => {
    const id = await add('site')
    const office = offices.get(id)
    events = []
    await ask('project:remove', id)
    await ask('project:remove', 'unknown')
    expect(office?.disposed).toBe(true)
    expect([saved(), offices.size, existsSync(join(root, 'site'))]).toEqual([[], 0, true])
    const told = ['terminal:exit', 'dev:changed', 'projects:changed']
    // Removing an unknown id is no error and tells the window the same three things, so they
    // appear twice.
    expect(events).toEqual([...told, ...told])
  })

  test('a removed project whose folder is added again is the same one', async () => {
    const id = await add('site')
    await ask('project:rename', id, 'Website')
    await ask('project:remove', id)
    expect(await add('site')).toBe(id)
    expect(names()).toEqual(['Website'])
  })

  test('a new folder where a removed project was deleted gets nothing of it, but one from a backup does', async ({
    skip,
  }) => {
    skip(!folderMark(root), "This disk doesn't say when a folder was made.")
    const id = await add('site', 'Baker')
    offices.get(id)?.saveCard({ title: 'Offer to the baker' })
    await ask('project:remove', id)
    // The backup has to contain the project's saved data. A copied folder gets a mark of its own,
    // so what lies in it is what ties it to the removed project.
    flushSaves()
    cpSync(join(root, 'site'), join(root, 'backup'), { recursive: true })
    rmSync(join(root, 'site'), { recursive: true })
    mkdirSync(join(root, 'site'))
    const next = await add('site')
    expect([next === id, names()]).toEqual([false, ['site']])

    await ask('project:remove', next)
    rmSync(join(root, 'site'), { recursive: true })
    cpSync(join(root, 'backup'), join(root, 'site'), { recursive: true })
    expect(await add('site')).toBe(id)
  })

  test('a removed project comes back to its team, unless another folder is linked there by then', async () => {
    const share = { teamId: 'team', remoteId: 'shared', teamName: 'Bakery' }
    const [site, shop] = [await add('site'), await add('shop')]
    replaceProject({ ...getProject(site), share })
    await ask('project:remove', site)
    await add('site')
    expect(getProject(site).share).toEqual(share)
    await ask('project:remove', site)
    // The other folder takes the link while `site` is off the list. Giving it back to `site` as
    // well would link two folders to one shared project.
    replaceProject({ ...getProject(shop), share })
    await add('site')
    expect(getProject(site).share).toBeUndefined()
  })

  test.each(['project:rename', 'project:pin', 'project:runner'])('%s names an unknown project', channel => {
    // The handler throws at once instead of returning a promise that rejects, so the call is
    // wrapped in a function.
    expect(() => handlers.request(channel, ['x', 'y'])).toThrow('Unknown project: x')
  })

  test('a list that cannot be written is shown all the same, and written once it can be', async () => {
    const id = await add('site')
    rmSync(projectsFile())
    // A folder under the list's name makes each write fail. The rename rejects, but the list in
    // memory has changed and the window was told.
    mkdirSync(projectsFile())
    events = []
    await expect(ask('project:rename', id, 'Website')).rejects.toThrow()
    expect([names(), events]).toEqual([['Website'], ['projects:changed']])
    rmSync(projectsFile(), { recursive: true })
    // The failed save is still waiting, so flushing writes it without another change.
    flushSaves()
    expect(saved()).toMatchObject([{ name: 'Website' }])
  })
})

test('the page sees the files that really lie in a project or a card’s checkout', async () => {
  await add('site')
  const checkout = 'home/.halvo/worktrees/site/card'
  mkdirSync(join(root, checkout), { recursive: true })
  mkdirSync(join(root, 'site-old'))
  for (const file of ['site/logo.png', 'site-old/logo.png', 'shop/secret', `${checkout}/logo.png`])
    writeFileSync(join(root, file), '')
  symlinkSync(join(root, 'shop/secret'), join(root, 'site/leak.png'))
  symlinkSync(join(root, 'site'), join(root, 'link'))

  // What counts is where a path really ends: `leak.png` lies in the project but leads to `shop`,
  // which is no project, while `link/logo.png` leads into one and is answered with its real path.
  // `site-old` merely starts with the same letters, so comparing the paths as plain text isn't
  // enough.
  const cases: [path: string, served: string | undefined][] = [
    ['site', 'site'],
    ['site/logo.png', 'site/logo.png'],
    ['site/missing.png', undefined],
    ['site/leak.png', undefined],
    ['site/../shop/secret', undefined],
    ['site-old/logo.png', undefined],
    ['link/logo.png', 'site/logo.png'],
    [`${checkout}/logo.png`, `${checkout}/logo.png`],
    ['home/.halvo/key', undefined],
  ]
  for (const [path, served] of cases) {
    // The path is put together by hand, as `join` would resolve the `..` before `servedFile` sees
    // it. Keeping the path in the comparison shows which case failed.
    expect([path, servedFile(`${root}/${path}`)]).toEqual([path, served && join(root, served)])
  }
})
