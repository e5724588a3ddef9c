/** What a team forbids, no agent does: on the real Claude Code, where the person says yes to all that they are asked. */
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { setAppView } from '../../../src/main/basics/appView'
import type { PermissionMode } from '../../../src/shared/permissions/permissions'
import type { WorkspaceRules } from '../../../src/shared/server/teamServer'
import { atEnd } from '../../kit/cleanup'
import { scriptedModel, tool } from '../../kit/model'
import { openTeam } from '../../kit/team'

const RULES: WorkspaceRules = {
  teamId: 'bakery',
  denyRules: [],
  maxPermissionMode: 'bypassPermissions',
  allowedModels: [],
  requireChecks: false,
  allowCodrive: true,
}

const HELPER = '---\nname: helper\ndescription: Helps.\npermissionMode: acceptEdits\n---\nHelp.\n'

/** Has Ada, who may do everything, write one file herself and one by a helper with a mode of its own. */
const work = async (rules: Partial<WorkspaceRules>) => {
  setAppView('developer')
  atEnd(() => setAppView('simple'))
  const model = await scriptedModel()
  const team = await openTeam({ files: { '.claude/agents/helper.md': HELPER } })
  const { office } = team
  office.trustFolder(true)
  office.act({ type: 'set_permission_mode', agentId: 'ada', mode: 'bypassPermissions' })
  office.setWorkspaceRules({ ...RULES, ...rules })
  const asked: string[] = []
  vi.spyOn(office, 'waitForPerson').mockImplementation(async (_agent, { toolName }) => {
    asked.push(toolName)
    return { allow: true }
  })
  const write = (name: string) => tool('Write', { file_path: join(office.folder, name), content: 'x' })
  model.on(/^Help out/, write('helped.txt'), 'Helped.')
  model.on(/background-task event/, 'Done.')
  const helper = tool('Agent', { description: 'Help', prompt: 'Help out.', subagent_type: 'helper' })
  model.replies(write('own.txt'), tool('Bash', { command: 'node --eval 1' }), helper, 'Done.')
  office.enqueue(office.mustGet('ada'), { prompt: 'Go.', source: 'user' })
  await team.idle()
  return { asked, made: ['own.txt', 'helped.txt'].filter(name => existsSync(join(office.folder, name))) }
}

const BOTH = ['own.txt', 'helped.txt']

test.for<[PermissionMode, readonly string[], readonly string[]]>([
  ['bypassPermissions', [], BOTH],
  ['acceptEdits', ['Bash'], BOTH],
  ['default', ['Write', 'Bash', 'Write'], BOTH],
  ['plan', [], []],
])('up to the mode "%s"', async ([maxPermissionMode, asked, made]) => {
  expect(await work({ maxPermissionMode })).toEqual({ asked, made })
})

test('a rule of the team holds in every mode, whatever stands before it', async () => {
  expect(await work({ denyRules: ['rm -rf *', 'Bash(git push', 'Write'] })).toEqual({ asked: [], made: [] })
})
