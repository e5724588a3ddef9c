/*
 * Checks that damaged files neither keep a project from opening nor lose what they held. The first
 * test opens a project as the app does, with broken files in the project and in the app's own
 * data, and waits for the lead's chat to name them. The second opens a lone office on files that
 * parse but hold odd entries. Both then look for copies marked ".damaged" beside the files.
 */
import { mkdir, readdir, readFile, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { openOffice } from '../../../src/main/app/projects/openOffice'
import { app, offices } from '../../../src/main/app/state'
import { tellOfDamagedFiles } from '../../../src/main/app/tellDamage'
import { stateFile } from '../../../src/main/files/dataDir'
import { setUserDataFolder } from '../../../src/shell/folders'
import { atEnd } from '../../kit/cleanup'
import { openOffice as openAlone } from '../../kit/office'
import { temporaryFolder, temporaryProject } from '../../kit/project'

test('a project opens whatever became of its files, keeps what they held, and says so', async () => {
  vi.spyOn(console, 'error').mockReturnValue()
  setUserDataFolder(await temporaryFolder())
  // A merge that was left unresolved. Each half is sound JSON, but the text as a whole doesn't
  // parse.
  const conflict = '<<<<<<< HEAD\n{"denyRules":["Bash"]}\n=======\n{}\n>>>>>>> theirs\n'
  const { folder } = await temporaryProject({
    files: {
      '.halvo/settings.json': conflict,
      '.halvo/board.json': conflict,
      '.halvo/sprints.json': '',
      '.halvo/notes/plan.md': `---\n${conflict}---\n`,
      '.halvo/agents/lead.md': '---\nname: Lead\norchestrator: true\n---\n',
      '.halvo/agents/writer.md': `---\n${conflict}---\n`,
    },
  })
  // Asked for after the user data folder is set, so that the state lands in the temporary one.
  const state = stateFile('p')
  await mkdir(dirname(state), { recursive: true })
  // The JSON breaks off in the middle of an object, like a file whose writing was cut short.
  await writeFile(state, '{"agents":{"lead":{"sessionId":"s1"')

  const project = { id: 'p', name: 'Shop', folder }
  app.projects = [project]
  // This comes before the project opens, so that damage found on opening is already listened for.
  tellOfDamagedFiles()
  // It doesn't wait for the other projects: the app may quit before they are open.
  offices.openLater(new Map())
  // Settled at the end of the test, so everything below happens while the other projects still
  // count as not open.
  atEnd(() => offices.settle())
  openOffice(project)
  const office = offices.get('p')
  atEnd(() => office?.dispose())
  const told = (): string =>
    office
      ?.chatOf('lead')
      .list.map(message => ('text' in message ? message.text : ''))
      .join('\n') ?? ''
  await vi.waitFor(() => {
    for (const file of ['state.json', 'settings.json', 'board.json', 'sprints.json', 'writer.md']) {
      expect(told()).toContain(file)
    }
  })

  // Finds a sibling that begins with the file's name and ".damaged". The 1 skips the slash: for
  // "/a/b.json" the folder has two characters, and the slice from 3 gives "b.json". Without a copy
  // the read fails and names "no copy".
  const copyOf = async (file: string): Promise<string> => {
    const copy = (await readdir(dirname(file))).find(name =>
      name.startsWith(`${file.slice(dirname(file).length + 1)}.damaged`),
    )
    return readFile(join(dirname(file), copy ?? 'no copy'), 'utf8')
  }
  // The copy holds the text exactly as it was, including the part where it breaks off.
  expect(await copyOf(state)).toBe('{"agents":{"lead":{"sessionId":"s1"')
  expect(await copyOf(join(folder, '.halvo/settings.json'))).toBe(conflict)
  expect(await copyOf(join(folder, '.halvo/board.json'))).toBe(conflict)
})

// An entry may be nothing, of the wrong type, or an object without the fields it needs.
test.each([null, 7, {}])(
  'entries such as %j are left out of the state and the chats, and copies are kept',
  async odd => {
    vi.spyOn(console, 'error').mockReturnValue()
    const userData = await temporaryFolder()
    // One sound task stands among the odd ones. It was updated just now, as finished tasks from
    // long ago are put away on opening.
    const task = {
      id: 't',
      agentId: 'lead',
      title: 'Menu',
      brief: '',
      status: 'done',
      createdAt: 1,
      updatedAt: Date.now(),
    }
    // These keys hold lists in the state, and each gets one odd entry. The four further down hold
    // one entry per agent instead.
    const lists =
      'areas taskInbox outcomes inFlight turns commands outputs proposals suggestions lessons waiting edits'
    const saved = JSON.stringify({
      ...Object.fromEntries(lists.split(' ').map(key => [key, [odd]])),
      ...Object.fromEntries(
        ['agents', 'worktrees', 'inbox', 'sessionUsage'].map(key => [key, { lead: odd }]),
      ),
      autopilot: odd,
      tasks: [odd, task],
    })
    // The second message is a note without a text, which counts as damaged too. Just "b" may be
    // left.
    const lines = [odd, { id: 'a', at: 1, kind: 'note' }, { id: 'b', at: 2, kind: 'note', text: 'Sound' }]
    await mkdir(join(userData, 'messages'))
    // A chat is stored as one JSON object per line, here each adding a message.
    await writeFile(
      join(userData, 'messages/lead.jsonl'),
      lines.map(m => `${JSON.stringify({ t: 'add', m })}\n`),
    )
    // Both state files get the same damage, so neither can make up for the other.
    for (const name of ['state.json', 'state.live.json']) await writeFile(join(userData, name), saved)

    const opened = await openAlone(await temporaryProject(), { stateFile: join(userData, 'state.json') })
    expect(opened.office.snapshot()).toMatchObject({
      tasks: [task],
      areas: [],
      messages: { lead: [{ id: 'b' }] },
    })
    // The office is opened once more before counting. The three damaged files have one copy each,
    // and the second opening adds no more.
    await opened.reopen()
    const files = await readdir(userData, { recursive: true })
    expect(files.filter(name => name.includes('.damaged'))).toHaveLength(3)
  },
)
