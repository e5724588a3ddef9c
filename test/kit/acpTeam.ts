/**
 * The team of `team.ts`, whose Ada runs on another program than Claude Code. The lead takes no turns, and
 * the view is the Advanced one.
 *
 *     const team = await openAcpTeam({ runtime: 'codex' })
 *     team.say('Tidy up.')
 *     await team.answer(/rm -r/, false)
 *     await team.idle()
 */
import { expect, vi } from 'vitest'
import { setAppView } from '../../src/main/basics/appView'
import { setTrusted } from '../../src/main/files/project/folderTrust'
import type { OfficeOptions } from '../../src/main/office/office'
import { endAgentProcesses } from '../../src/main/runtimes/agentProcesses'
import { setUserDataFolder } from '../../src/shell/folders'
import type { ChatMessage } from '../../src/shared/chat/chat'
import type { PermissionRequest } from '../../src/shared/permissions/permissions'
import { atEnd } from './cleanup'
import { type OpenedOffice, openOffice } from './office'
import { temporaryFolder, temporaryProject } from './project'
import { TEAM_FILES, teamOf } from './team'

export type AcpTeam = ReturnType<typeof acpTeamOf>

/** `ada` holds the fields of her file. */
export async function openAcpTeam(
  ada: Readonly<Record<string, string>>,
  {
    files = {},
    trusted = true,
    ...options
  }: Partial<OfficeOptions> & { readonly files?: Record<string, string>; readonly trusted?: boolean } = {},
): Promise<AcpTeam> {
  const fields = Object.entries({ name: 'Ada', ...ada }).map(
    ([name, value]) => `${name}: ${JSON.stringify(value)}`,
  )
  const file = `---\n${fields.join('\n')}\n---\nWrite well.\n`
  const project = await temporaryProject({ files: { ...TEAM_FILES, '.halvo/agents/ada.md': file, ...files } })
  setAppView('developer')
  setUserDataFolder(await temporaryFolder())
  if (trusted) setTrusted(project.folder, true)
  atEnd(endAgentProcesses)
  return acpTeamOf(await openOffice(project, options))
}

function acpTeamOf(opened: OpenedOffice) {
  const { office } = opened
  const team = teamOf(opened)
  atEnd(() => office.mcpHost.stop())
  const enqueue = office.enqueue.bind(office)
  office.enqueue = (agent, ...rest) => {
    if (!agent.config.orchestrator) enqueue(agent, ...rest)
  }

  const say = (text: string): void => office.act({ type: 'send', agentId: 'ada', text })
  const question = (): Promise<PermissionRequest> =>
    vi.waitFor(() => [...office.permissions.values()][0]?.request ?? expect.unreachable('Nobody asks.'))
  const chat = <Kind extends ChatMessage['kind']>(kind: Kind) =>
    office
      .chatOf('ada')
      .list.filter((line): line is Extract<ChatMessage, { kind: Kind }> => line.kind === kind)

  return {
    ...team,
    say,
    question,
    chat,
    replies: (): readonly string[] => chat('assistant').map(({ text }) => text),
    /** A whole turn in which nobody is asked. */
    talk: async (text: string): Promise<void> => {
      say(text)
      await team.idle()
    },
    /** Answers the next question, which has to be about that. */
    answer: async (about: RegExp, allow: boolean): Promise<void> => {
      const { id, toolName, input } = await question()
      expect(`${toolName} ${JSON.stringify(input)}`).toMatch(about)
      office.decidePermission(id, { allow })
    },
  }
}

/** Quits, and opens the project again. */
export const restarted = async (team: AcpTeam): Promise<AcpTeam> => acpTeamOf(await team.reopen())
