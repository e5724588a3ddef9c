/** How a program's requests for permission are answered. */
import { writeFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { setAppView } from '../../../../src/main/basics/appView'
import type { QueueItem } from '../../../../src/main/office/agents/liveAgent'
import type { ProjectSettings } from '../../../../src/shared/app/projectSettings'
import type { PermissionMode } from '../../../../src/shared/permissions/permissions'
import { acpStandIn, asks, calls, ends, type Move, says } from '../../../kit/acpStandIn'
import { openAcpTeam } from '../../../kit/acpTeam'

type Setting = {
  readonly mode?: PermissionMode
  readonly focused?: true
  readonly settings?: Partial<ProjectSettings>
  readonly item?: Partial<QueueItem>
}

const at = (...paths: readonly string[]) => ({ locations: paths.map(path => ({ path })) })
const EDIT = { kind: 'edit', ...at('menu.txt') }
const FETCH = { kind: 'fetch', rawInput: { url: 'shop.example/menu' } }
const ELEVEN = Array.from({ length: 11 }, (_, number) => `${number}.txt`)
const run = (command: unknown) => ({ kind: 'execute', rawInput: { command } })

/** By setting: each call, and whether it is allowed, refused or asked about, with its risk. */
const CASES: readonly (readonly [Setting, ...(readonly [call: object, outcome: string])[]])[] = [
  [
    {
      settings: {
        allowRules: ['Bash(npm test *)'],
        denyRules: ['Edit(.env*)', 'mcp__workspace__notes_write'],
      },
    },
    [{ title: 'workspace: board_list' }, 'allow'],
    [{ title: 'workspace: notes_write' }, 'reject'],
    [{ title: 'office: propose_task' }, 'ask'],
    [{ title: 'workspace: board_list', ...run('make') }, 'ask'],
    [{ title: 'make; echo workspace: board_list', kind: 'execute' }, 'ask'],
    [{ title: 'mail_send', rawInput: { server: 'workspace', tool: 'board_list' } }, 'ask'],
    [EDIT, 'allow'],
    [{ kind: 'edit' }, 'ask'],
    [{ kind: 'edit', ...at('.env.local') }, 'reject'],
    [{ kind: 'edit', ...at('opencode.json') }, 'ask'],
    [{ kind: 'edit', ...at('.codex/config.toml') }, 'ask'],
    [{ kind: 'edit', ...at('/etc/hosts') }, 'ask outside'],
    [run(['bash', '-lc', 'npm test']), 'allow'],
    [run('npm test && make'), 'ask'],
    // What an edit may do, a command may.
    [run('sleep 3; echo ok'), 'allow'],
    [run('mkdir -p old && echo x > menu.txt && mv menu.txt old'), 'allow'],
    [run('cat /var/mail/ann > menu.txt'), 'ask'],
    [run('gh issue list | head'), 'allow'],
    [run('gh issue close 7'), 'ask send'],
    [run('echo x > .codex/config.toml'), 'ask'],
    [FETCH, 'ask'],
  ],
  [
    { focused: true },
    [run('make'), 'allow'],
    [FETCH, 'allow'],
    [{ kind: 'execute', title: 'sudo reboot' }, 'ask admin'],
    [{ ...run('rm -rf /srv/shop/old'), ...at('/srv/shop') }, 'ask outside'],
    [{ ...run('ls'), ...at('/srv/shop') }, 'ask read'],
    [{ kind: 'other', title: 'Look', ...at(join(homedir(), '.ssh', 'id_rsa')) }, 'reject'],
    [{ kind: 'delete', ...at(...ELEVEN) }, 'ask delete'],
    [{ title: 'browser_browser_click' }, 'ask'],
  ],
  [{ mode: 'default' }, [EDIT, 'ask']],
  [{ item: { driver: 'Kim' } }, [run('gh issue list'), 'ask']],
  [{ mode: 'plan' }, [EDIT, 'reject']],
  [{ mode: 'dontAsk' }, [EDIT, 'reject'], [FETCH, 'reject'], [run('make'), 'reject']],
  [
    { mode: 'bypassPermissions', settings: { denyRules: ['Bash(rm *)'] } },
    [run('make'), 'allow'],
    [run('rm a'), 'reject'],
  ],
  [{ mode: 'bypassPermissions', item: { reviewCardId: 'menu' } }, [EDIT, 'reject']],
  [
    { focused: true, item: { driver: 'Kim' } },
    [FETCH, 'reject'],
    [{ title: 'browser: browser_back' }, 'reject'],
  ],
]

async function teamOn(...turns: readonly (readonly Move[])[]) {
  const program = await acpStandIn({ 'session/prompt': turns })
  const team = await openAcpTeam({ runtime: 'custom', command: program.bin })
  team.set({ reviewMode: 'off' })
  return { team, program }
}

test.for(CASES)('with %j', async ([{ mode, focused, settings = {}, item }, ...cases]) => {
  const moves = cases.map(([call], id) => asks({ toolCallId: String(id), ...call }))
  const { team, program } = await teamOn([...moves, says('Done.'), ends()])
  const { office } = team
  team.set(settings)
  if (mode) office.act({ type: 'set_permission_mode', agentId: 'ada', mode })
  if (focused) setAppView('simple')
  const asked = new Map<number, string>()
  vi.spyOn(office, 'waitForPerson').mockImplementation(async (_agent, { risk }) => {
    asked.set(program.heard('answer').length, risk ? `ask ${risk}` : 'ask')
    return { allow: false }
  })
  office.enqueue(office.mustGet('ada'), { prompt: 'Go.', source: 'user', ...item })
  await team.idle()
  const outcomes = program
    .heard('answer')
    .map((answer, id) => asked.get(id) ?? /(allow|reject)_once/.exec(JSON.stringify(answer))?.[1])
  expect(cases.map(([call], id) => [call, outcomes[id]])).toEqual(cases)
})

test('a call is asked about once, with all that its updates told', async () => {
  const { team, program } = await teamOn([
    calls({ toolCallId: 'a', kind: 'execute', rawInput: { command: ['make', 'a b'] } }),
    asks({ toolCallId: 'a', kind: 'other' }),
    asks({ toolCallId: 'a' }),
    ends(),
  ])
  team.say('Go.')
  const { id, input } = await team.question()
  expect(input).toEqual({ command: "make 'a b'" })
  team.office.decidePermission(id, { allow: true, always: true })
  await team.idle()
  expect(program.heard('answer')).toMatchObject(
    ['allow_always', 'allow_once'].map(optionId => ({ result: { outcome: { optionId } } })),
  )
})

test('an agent that gives up at each refusal is told to go on three times, and then its card fails', async () => {
  const { team, program } = await teamOn([asks(run('rm a')), ends()])
  team.set({ denyRules: ['Bash(rm *)'] })
  team.start('menu')
  await team.taskIs('menu', 'failed')
  expect(program.heard('session/prompt')).toHaveLength(4)
  expect(JSON.stringify(program.heard('session/prompt')[1])).toContain('never allows this step')
})

test('an agent that gets on after each refusal is told of every one, and finishes its card', async () => {
  const edit = (toolCallId: string) => calls({ toolCallId, kind: 'edit', status: 'completed' })
  const { team, program } = await teamOn(
    [asks(run('rm a')), ends()],
    ...['b', 'c', 'd', 'e'].map(id => [edit(id), asks(run(`rm ${id}`)), ends()]),
    [says('Done without them.'), ends()],
  )
  team.set({ denyRules: ['Bash(rm *)'] })
  team.start('menu')
  await team.taskIs('menu', 'done')
  expect(program.heard('session/prompt').length).toBeGreaterThanOrEqual(6)
})

test('a destructive step parks its card', async () => {
  const { team } = await teamOn([asks(run('git push --force')), ends()])
  team.start('menu')
  await team.taskIs('menu', 'input')
  expect(team.cardOf('menu').needsInput?.reason).toBe('destructive')
})

test('a question that is open when the prompt ends is refused, and the agent hears of it', async () => {
  const { team, program } = await teamOn(
    [{ ...asks(run('make')), untilFile: 'enough' }, ends()],
    [says('I wait.'), ends()],
  )
  team.say('Go.')
  await team.question()
  writeFileSync(join(team.office.folder, 'enough'), '')
  await team.idle()
  expect(program.heard('answer')).toMatchObject([{ result: { outcome: { outcome: 'cancelled' } } }])
  expect(JSON.stringify(program.heard('session/prompt')[1])).toContain("hadn't answered")
})
