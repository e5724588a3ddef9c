import { mkdir, readdir, readFile, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { openOffice } from '../../../src/main/app/projects/openOffice'
import { app, offices } from '../../../src/main/app/state'
import { tellOfDamagedFiles } from '../../../src/main/app/tellDamage'
import { stateFile } from '../../../src/main/files/dataDir'
import { setUserDataFolder } from '../../../src/shell/folders'
import { atEnd } from '../../kit/cleanup'
import { temporaryFolder, temporaryProject } from '../../kit/project'

test('a project opens whatever became of its files, keeps what they held, and says so', async () => {
  vi.spyOn(console, 'error').mockReturnValue()
  setUserDataFolder(await temporaryFolder())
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
  const state = stateFile('p')
  await mkdir(dirname(state), { recursive: true })
  await writeFile(state, '{"agents":{"lead":{"sessionId":"s1"')

  const project = { id: 'p', name: 'Shop', folder }
  app.projects = [project]
  tellOfDamagedFiles()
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

  const copyOf = async (file: string): Promise<string> => {
    const copy = (await readdir(dirname(file))).find(name =>
      name.startsWith(`${file.slice(dirname(file).length + 1)}.damaged`),
    )
    return readFile(join(dirname(file), copy ?? 'no copy'), 'utf8')
  }
  expect(await copyOf(state)).toBe('{"agents":{"lead":{"sessionId":"s1"')
  expect(await copyOf(join(folder, '.halvo/settings.json'))).toBe(conflict)
  expect(await copyOf(join(folder, '.halvo/board.json'))).toBe(conflict)
})
