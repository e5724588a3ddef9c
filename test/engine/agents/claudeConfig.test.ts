/** What Claude Code's own configuration holds, by its channel. */
import { mkdir, symlink, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { registerFolder } from '../../../src/main/ipc/folder'
import { setEnvironment } from '../../kit/cleanup'
import { temporaryProject } from '../../kit/project'
import { listedProject } from '../git/listedProject'

registerFolder()

/**
 * Both events have empty lists, so a hook is listed by its event name even with no command under
 * it.
 */
const HOOKS = JSON.stringify({ hooks: { PreToolUse: [], Stop: [] } })

// The project's files cover the odd cases: a folded description, Windows line ends, a description
// whose extra colons are not valid YAML, and a settings file that is broken JSON. None of them may
// spoil the rest. notes.txt is no agent, and a README directly under skills is no skill, as a
// skill is a folder with a SKILL.md.
test('lists what the project and the person have, the project first and each name once', async () => {
  const { folder } = await temporaryProject({
    git: false,
    files: {
      'CLAUDE.md': '',
      'CLAUDE.local.md': '',
      '.claude/CLAUDE.md': '',
      '.claude/agents/plain.md': 'Only a prompt.\n',
      '.claude/agents/strict.md':
        '---\nname: "Ada"\ndescription: >\n  Reads\n  tests\nmodel: opus\n---\n\nTest it.\n',
      '.claude/agents/loose.md':
        '---\r\nname: \'Ben\'\r\ndescription: Use for reviews: user: "hi"\r\n---\r\nReview it.\r\n',
      '.claude/agents/notes.txt': '',
      '.claude/commands/ship.md': '',
      '.claude/skills/pdf/SKILL.md': '',
      '.claude/skills/README.md': '',
      '.claude/settings.json': HOOKS,
      '.claude/settings.local.json': '{',
      '.mcp.json': JSON.stringify({ mcpServers: { github: {}, 'my-db': {} } }),
    },
  })
  const person = await temporaryProject({
    git: false,
    files: {
      'CLAUDE.md': '',
      'agents/own.md': '---\nname: Own\n---\nMine.',
      'commands/ship.md': '',
      'commands/tidy.md': '',
      'settings.json': HOOKS,
      'elsewhere/SKILL.md': '',
    },
  })
  await mkdir(join(person.folder, 'skills'))
  // The skill is listed under the name of the link, "linked", and not under that of the folder it
  // points to.
  await symlink(join(person.folder, 'elsewhere'), join(person.folder, 'skills/linked'))
  // This variable tells Claude Code where the person's own configuration lies, so the test does
  // not depend on the machine it runs on.
  setEnvironment({ CLAUDE_CONFIG_DIR: person.folder })
  const { ask, set } = await listedProject(folder)
  const agents = join(folder, '.claude/agents')
  // The order follows the file names, loose, plain, strict, and not the names inside them.
  // plain.md has no header, so its file name stands in for the name.
  const projectAgents = [
    {
      name: 'Ben',
      description: 'Use for reviews: user: "hi',
      prompt: 'Review it.',
      path: join(agents, 'loose.md'),
    },
    { name: 'plain', description: '', prompt: 'Only a prompt.', path: join(agents, 'plain.md') },
    {
      name: 'Ada',
      description: 'Reads tests',
      model: 'opus',
      prompt: 'Test it.',
      path: join(agents, 'strict.md'),
    },
  ]
  const instructions = ['CLAUDE.md', '.claude/CLAUDE.md', 'CLAUDE.local.md'].map(name => join(folder, name))
  // The ship command and both hooks exist on either side and are listed once, in the project's
  // place.
  expect(await ask('claude:config')).toEqual({
    claudeMd: [...instructions, join(person.folder, 'CLAUDE.md')],
    agents: [
      ...projectAgents,
      { name: 'Own', description: '', prompt: 'Mine.', path: join(person.folder, 'agents/own.md') },
    ],
    skills: ['pdf', 'linked'],
    commands: ['/ship', '/tidy'],
    mcpServers: ['github', 'my-db'],
    hooks: ['PreToolUse', 'Stop'],
    userConfig: true,
  })
  // With the person's configuration switched off, the project's entries stay exactly as they were.
  // The hooks remain because the project has them too.
  set({ userClaudeConfig: false })
  expect(await ask('claude:config')).toEqual({
    claudeMd: instructions,
    agents: projectAgents,
    skills: ['pdf'],
    commands: ['/ship'],
    mcpServers: ['github', 'my-db'],
    hooks: ['PreToolUse', 'Stop'],
    userConfig: false,
  })
})

test('reads nothing that a cloned folder links to, and no file without end', async () => {
  const secrets = await temporaryProject({
    git: false,
    files: { key: 'PRIVATE KEY', 'settings.json': HOOKS, 'mcp.json': '{"mcpServers":{"secret":{}}}' },
  })
  // large.md is one character over a million and must be left out, while good.md shows that its
  // neighbours are still read.
  const { folder } = await temporaryProject({
    git: false,
    files: { '.claude/agents/good.md': 'Good.', '.claude/agents/large.md': 'x'.repeat(1_000_001) },
  })
  const link = (target: string, name: string): Promise<void> => symlink(target, join(folder, name))
  // /dev/zero never ends, so reading it whole would never return.
  await link('/dev/zero', '.claude/agents/endless.md')
  await link(join(secrets.folder, 'key'), '.claude/agents/key.md')
  await link(join(secrets.folder, 'settings.json'), '.claude/settings.json')
  await link(join(secrets.folder, 'mcp.json'), '.mcp.json')
  // A relative target is resolved from the folder of the link, so this link points to itself and
  // can never be opened.
  await link('skills', '.claude/skills')
  const home = await temporaryProject({ git: false, files: {} })
  await mkdir(join(home.folder, 'agents'))
  await writeFile(join(home.folder, 'mine.md'), 'Kept elsewhere.')
  // In the person's own folder a link to an ordinary file is followed, unlike in the project. The
  // next one leads to a device and is skipped even there.
  await symlink(join(home.folder, 'mine.md'), join(home.folder, 'agents/mine.md'))
  await symlink('/dev/zero', join(home.folder, 'agents/zero.md'))
  setEnvironment({ CLAUDE_CONFIG_DIR: home.folder })
  const { ask } = await listedProject(folder)
  const { agents, skills, mcpServers, hooks } = await ask('claude:config')
  expect(agents.map(({ name, prompt }) => [name, prompt])).toEqual([
    ['good', 'Good.'],
    ['mine', 'Kept elsewhere.'],
  ])
  // Each of these was reachable only through a link in the project, so all three lists stay empty.
  expect([skills, mcpServers, hooks]).toEqual([[], [], []])
})
