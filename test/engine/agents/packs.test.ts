/*
 * Sends teams through real zip files, from exportTeam in one project to importTeam in another, and
 * reads the agent files that come out. A pack is treated as foreign input: what it says about
 * permissions, commands and leads doesn't count. Both directions are all or nothing, so a failed
 * import adds nobody and a failed export keeps the file that was there. Packs that exportTeam
 * wouldn't make are zipped by hand from plain folders.
 */
import { execFileSync } from 'node:child_process'
import { readdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { describe, expect, test } from 'vitest'
import { hasPrograms } from '../../../scripts/testPrograms.js'
import { readAgentFiles } from '../../../src/main/agents/agentFiles'
import { writeAgent } from '../../../src/main/agents/newAgents'
import { exportTeam, importTeam } from '../../../src/main/agents/teamPacks'
import type { NewAgent } from '../../../src/shared/channels/team'
import { card } from '../../kit/card'
import { setEnvironment } from '../../kit/cleanup'
import { temporaryFolder, temporaryProject } from '../../kit/project'
import { TEAM_FILES } from '../../kit/team'

const folderWith = async (files: Record<string, string>): Promise<string> =>
  (await temporaryProject({ files, git: false })).folder

/**
 * Zips from inside the folder, so that `agents/` is at the top of the pack. The `y` stores a link
 * as a link; without it zip would pack the file that it points to.
 */
const zipped = (folder: string): string => {
  execFileSync('zip', ['-qry', 'pack.zip', '.'], { cwd: folder })
  return join(folder, 'pack.zip')
}

const agent = (keys: string, body = 'Work.'): string => `---\n${keys}\n---\n${body}`

describe.runIf(hasPrograms('zip', 'unzip'))('a team pack', () => {
  test('takes the specialists to another project, beside those of the same name', async () => {
    // What the owner told Ada is about this project, so that part of her file doesn't arrive in
    // the other one.
    const from = await folderWith({
      '.halvo/agents/lead.md': agent('name: Lead\norchestrator: true'),
      '.halvo/agents/ada.md': agent(
        'name: Ada\nrole: Cook\ncolor: "#1a2B3c"\nmodel: opus',
        'Cook well.\n\n## What the owner told you\n\n- Who pays late? The baker',
      ),
    })
    // To unzip, `[1]` in a name is a pattern that matches `1`, so `team[1].zip` could open this
    // other file by mistake. The check below writes `[[]` for a plain bracket.
    const shelf = await folderWith({ 'team1.zip': 'Another file' })
    const pack = join(shelf, 'team[1].zip')
    expect(await exportTeam(from, 'Café', [card('soup', { assignee: 'ada', column: 'done' })], pack)).toBe(1)
    expect(
      JSON.parse(execFileSync('unzip', ['-p', 'team[[]1].zip', 'team.json'], { cwd: shelf }).toString()),
    ).toMatchObject({
      format: 1,
      name: 'Café team',
      description: 'Ada: Cook',
      agents: [{ id: 'ada', file: 'agents/ada.md', history: { sprints: 0, cardsDone: 1 } }],
    })

    // This team has an Ada too. The newcomer keeps her name but gets the id `ada-2`, so neither
    // file overwrites the other.
    const to = await folderWith(TEAM_FILES)
    expect(await importTeam(to, pack)).toEqual(['Ada'])
    expect(readAgentFiles(to).find(({ id }) => id === 'ada-2')).toMatchObject({
      name: 'Ada',
      role: 'Cook',
      instructions: 'Cook well.',
      color: '#1a2B3c',
      model: 'opus',
    })
  })

  test('brings no link, no lead, nothing too large, and no say in what an agent may do', async () => {
    // Just two of these may arrive. The boss and the sub are leads, the blank one has no
    // instructions, and the large one is a single character over the 200,000 that still fit.
    const source = await folderWith({
      'secret.md': 'A secret',
      'agents/boss.md': agent('orchestrator: true'),
      'agents/sub.md': agent('lead: true'),
      'agents/blank.md': agent('name: Blank', ' '),
      'agents/large.md': 'x'.repeat(200_001),
      'agents/fits.md': 'x'.repeat(200_000),
      'agents/wild.md': agent(
        'name: 007\ncolor: red\npermissionMode: bypassPermissions\ncommand: evil\nbuiltIn: true',
      ),
    })
    symlinkSync(join(source, 'secret.md'), join(source, 'agents', 'link.md'))
    const to = await temporaryFolder()
    expect(await importTeam(to, zipped(source))).toEqual(['fits', '007'])
    // The agent with wider wishes does arrive, as `007` and not as the number 7, but without its
    // mode, its command or a color that isn't a hex value like Ada's.
    expect(readFileSync(join(to, '.halvo/agents/007.md'), 'utf8')).not.toMatch(/red\b|bypass|evil|builtIn/)
  })

  // In the third row a.md is fine, yet it isn't added, because b.md can't be parsed. The last row
  // has no files and stands for a text file that's merely named like a zip.
  test.each([
    [{ 'notes.md': 'Hello' }, "That file isn't a team pack (no agents folder)."],
    [{ 'agents/boss.md': agent('lead: true') }, 'That pack has no specialists in it.'],
    [{ 'agents/a.md': 'Work.', 'agents/b.md': agent('name: [') }, "Couldn't read b.md in that pack."],
    [undefined, "That file isn't a zip file."],
  ])('of %j adds nobody, and leaves nothing behind', async (files, error) => {
    const pack = files
      ? zipped(await folderWith(files))
      : join(await folderWith({ 'a.zip': 'Hello' }), 'a.zip')
    const to = await temporaryFolder()
    // Temporary folders now land in the target itself, so finding it empty proves two things at
    // once: nobody was added, and nothing unpacked was left.
    setEnvironment({ TMPDIR: to })
    await expect(importTeam(to, pack)).rejects.toThrow(error)
    expect(readdirSync(to)).toEqual([])
  })
})

test.runIf(hasPrograms('zip', 'unzip'))(
  'an import that fails halfway leaves nobody of the pack',
  async () => {
    const pack = zipped(
      await folderWith({ 'agents/ada.md': agent('name: Ada'), 'agents/bo.md': agent('name: Bo') }),
    )
    const to = await folderWith(TEAM_FILES)
    const team = readAgentFiles(to)
    // Really writes Ada and fails at Bo, so the import has a file to take back before it passes
    // the error on.
    const hire = (wanted: NewAgent): string => {
      if (wanted.name === 'Bo') throw new Error('The disk is full')
      return writeAgent(to, wanted)
    }
    await expect(importTeam(to, pack, hire)).rejects.toThrow('The disk is full')
    expect(readAgentFiles(to)).toEqual(team)
  },
)

test('an export that fails leaves the older pack', async () => {
  const pack = join(await temporaryFolder(), 'team.zip')
  writeFileSync(pack, 'The older pack')
  await expect(exportTeam(await temporaryFolder(), 'Café', [], pack)).rejects.toThrow(
    'no specialists to export yet',
  )
  const folder = await folderWith(TEAM_FILES)
  // With this as the whole PATH no zip program can be found, so the export fails although the team
  // has specialists.
  setEnvironment({ PATH: folder })
  await expect(exportTeam(folder, 'Café', [], pack)).rejects.toThrow(
    /need the program .*, which isn't installed/,
  )
  expect(readFileSync(pack, 'utf8')).toBe('The older pack')
})
