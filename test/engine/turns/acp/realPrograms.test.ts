/** Agents at work on the real Codex and the real OpenCode. */
import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { expect, test } from 'vitest'
import { endAgentProcesses } from '../../../../src/main/runtimes/agentProcesses'
import { takeKeys } from '../../../../src/main/runtimes/keys'
import { setEnvironment } from '../../../kit/cleanup'
import { onCodex, onOpenCode, processes } from '../../../kit/acpPrograms'
import { openAcpTeam, restarted } from '../../../kit/acpTeam'
import { failure, scriptedModel, tool } from '../../../kit/model'

const LONG = Array.from({ length: 300 }, (_, at) => `Dish ${at}, süß.\n`).join('')

test.each([
  { runtime: 'codex', on: onCodex, usd: 0 },
  { runtime: 'opencode', on: onOpenCode, usd: 0.02 },
])(
  'on $runtime a card is worked and undone, a restart shows and charges nothing twice, and a quit leaves no command',
  async ({ runtime, on, usd }) => {
    const model = await scriptedModel()
    const { call, command, edit } = await on(model)
    let team = await openAcpTeam({ runtime }, { files: { 'menu.txt': LONG, 'old/keep.txt': 'Keep.' } })
    const inFolder = (name: string): string => join(team.office.folder, name)
    const menu = (): string => readFileSync(inFolder('menu.txt'), 'utf8')
    const spent = (): number => team.office.mustGet('ada').info.costUsd
    team.set({ denyRules: ['Bash(git push *)'], reviewMode: 'off' })

    // The tools are loaded at their first use, which takes its time on a busy computer.
    const tools = team.office.createWorkspaceServer.bind(team.office)
    team.office.createWorkspaceServer = agent => pause(2500).then(() => tools(agent))

    model.replies(
      'Looking.',
      call('workspace', 'board_list'),
      command('echo made | tee made.txt'),
      command('mv old new; make'),
      command('true && git push'),
      edit('menu.txt', 'Dish 150, süß.', 'Soup.'),
      'The menu has soup.',
    )
    team.start('menu')
    await team.answer(/tee made/, true)
    await team.answer(/mv old/, false)
    await team.taskIs('menu', 'done')
    await team.idle()

    const heard = model.requests.map(({ text }) => text)
    expect(heard[0]).toMatch(/<instructions>\n.*Write well\..*<\/instructions>.*Do menu\./s)
    expect(heard[1]).toContain('menu')
    expect(heard[3]).toContain('The user denied this action.')
    expect(heard[4]).toContain('The rule “Bash(git push *)” never allows this step.')
    expect(team.events.filter(({ type }) => type === 'permission')).toHaveLength(2)
    expect(team.replies()).toEqual(['Looking.', 'The menu has soup.'])
    expect(team.chat('tool')[1]).toMatchObject({
      summary: 'echo made | tee made.txt',
      output: 'made\n',
      done: true,
    })
    expect(team.chat('tool')[2]).toMatchObject({ summary: 'mv old new; make', isError: true })
    expect(team.office.state.commands[0]).toMatchObject({ command: 'echo made | tee made.txt', ok: true })
    expect(['made.txt', 'old'].map(name => existsSync(inFolder(name)))).toEqual([true, true])
    expect(menu()).toBe(LONG.replace('Dish 150, süß.', 'Soup.'))
    expect(spent()).toBeCloseTo(6 * usd)

    team.office.undoTurn(team.chat('changes')[0]?.turnId ?? '')
    expect(menu()).toBe(LONG)

    team.office.act({ type: 'set_permission_mode', agentId: 'ada', mode: 'default' })
    model.replies('Yes, soup.')
    await team.talk('Is there soup?')
    const before = { tools: team.chat('tool').length, commands: team.office.state.commands.length }
    team = await restarted(team)
    model.replies(edit('menu.txt', 'Dish 7, süß.', 'Stew.'), 'Stew it is.')
    team.say('Now stew.')
    await team.question()
    expect(menu()).toBe(LONG)
    await team.answer(/menu\.txt/, true)
    await team.idle()
    expect(menu()).toContain('Stew.')
    expect(JSON.stringify(model.requests.at(-2)?.body)).toContain('The menu has soup.')
    expect(model.requests.at(-2)?.text).not.toContain('<instructions>')
    expect(team.events.filter(({ type }) => type === 'permission')).toHaveLength(1)
    expect(team.replies()).toEqual(['Looking.', 'The menu has soup.', 'Yes, soup.', 'Stew it is.'])
    expect(team.chat('tool')).toHaveLength(before.tools + 1)
    expect(team.office.state.commands).toHaveLength(before.commands)
    expect(spent()).toBeCloseTo(9 * usd)

    team.office.clear('ada')
    model.replies('Hello.')
    await team.talk('Hello?')
    expect(JSON.stringify(model.requests.at(-1)?.body)).not.toContain('Stew it is.')
    expect(team.replies()).toEqual(['Hello.'])

    model.replies(command('tail -f "$PWD/menu.txt" | tee tail.txt'))
    team.office.act({ type: 'set_permission_mode', agentId: 'ada', mode: 'acceptEdits' })
    team.say('Watch it.')
    await team.answer(/tail/, true)
    await expect.poll(processes).toContain(`tail -f ${inFolder('menu.txt')}`)
    team.office.disposed = true
    await endAgentProcesses()
    await expect.poll(processes).not.toContain(`tail -f ${inFolder('menu.txt')}`)
  },
)

test('OpenCode reads the project unasked, except what a rule forbids, starts no helper, and fails a card when its service does', async () => {
  const model = await scriptedModel()
  const { command } = await onOpenCode(model)
  const files = { 'menu.txt': 'Soup.', 'wages.txt': 'Ben gets 12.' }
  const team = await openAcpTeam({ runtime: 'opencode' }, { files })
  const read = (name: string) => tool('read', { filePath: join(team.office.folder, name) })
  team.set({ denyRules: ['Read(./wages.txt)'], reviewMode: 'off' })

  model.replies(read('menu.txt'), read('wages.txt'), 'Only the menu.')
  await team.talk('Read both.')
  const heard = JSON.stringify(model.requests.at(-1)?.body)
  expect(heard).toContain('Soup.')
  expect(heard).not.toContain('Ben gets 12.')
  expect(team.notesOf('ada')).toEqual(['Refused: The rule “Read(./wages.txt)” never allows this step.'])

  model.on(/^Make a file/, command('touch made.txt'))
  model.replies(
    tool('task', { description: 'Help', prompt: 'Make a file.', subagent_type: 'general' }),
    'Alone, then.',
  )
  await team.talk('Get help.')
  expect(team.replies().at(-1)).toBe('Alone, then.')

  model.replies(failure(400))
  team.start('broken')
  await team.taskIs('broken', 'failed')
})

test.each([
  { runtime: 'codex', on: onCodex },
  { runtime: 'opencode', on: onOpenCode },
])('no command on $runtime finds the key that the app was started with', async ({ runtime, on }) => {
  const model = await scriptedModel()
  const { command } = await on(model)
  setEnvironment({ ANTHROPIC_API_KEY: 'made-up-key' })
  takeKeys()
  const team = await openAcpTeam({ runtime, permissionMode: 'bypassPermissions' })
  // No check can tell what this reads.
  const others = 'cat "$(printf /proc/%s/env%s $PPID iron)"'
  model.replies(command(`env; ${others}; echo over`), 'Nothing.')
  await team.talk('Look around.')
  expect(model.requests.at(-1)?.text).toMatch(/PATH=.*PATH=.*over/s)
  expect(JSON.stringify(model.requests)).not.toContain('made-up-key')
})
