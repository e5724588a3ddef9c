/**
 * A lead with two hires, Ada and Ben, and the ways to look at their work.
 *
 *     const team = await openTeam()
 *     team.start('menu', { assignee: 'ada' })        // a card, started as by the person
 *     await team.taskIs('menu', 'done')
 *     const tools = await team.toolsOf('ada')        // by the official client, over the tool endpoint
 *     expect(await tools.call('board_list')).toContain('menu')
 */
import { Client } from '@modelcontextprotocol/sdk/client/index.js'
import { StreamableHTTPClientTransport } from '@modelcontextprotocol/sdk/client/streamableHttp.js'
import { CallToolResultSchema } from '@modelcontextprotocol/sdk/types.js'
import { expect, vi } from 'vitest'
import type { QueueItem } from '../../src/main/office/agents/liveAgent'
import type { OfficeOptions } from '../../src/main/office/office'
import { TurnInput } from '../../src/main/office/turns/claude/turnInput'
import type { ProjectSettings } from '../../src/shared/app/projectSettings'
import type { BoardCard } from '../../src/shared/board/board'
import type { Task, TaskStatus } from '../../src/shared/tasks/tasks'
import { card } from './card'
import { atEnd } from './cleanup'
import { tool } from './modelScript'
import { type OpenedOffice, openOffice } from './office'
import { temporaryProject } from './project'

export const TEAM_FILES = {
  '.halvo/agents/lead.md': '---\nname: Lead\norchestrator: true\n---\n',
  '.halvo/agents/ada.md': '---\nname: Ada\nrole: Writer\n---\n',
  '.halvo/agents/ben.md': '---\nname: Ben\nrole: Builder\n---\n',
}

/** The lead's call that proposes work on one file. */
export const propose = (agent: string, title: string, file: string) =>
  tool('mcp__office__propose_task', {
    agent,
    title,
    problem: `${title} is missing.`,
    solution: `Make ${file}.`,
    doneWhen: `${file} is there.`,
    files: [file],
    scope: 'project',
    suggest: 'run',
  })

export type Team = ReturnType<typeof teamOf>

/** With `held`, turns are queued and none runs. */
export async function openTeam({
  held = false,
  files = {},
  ...options
}: Partial<OfficeOptions> & {
  readonly held?: boolean
  readonly files?: Record<string, string>
} = {}): Promise<Team> {
  const opened = await openOffice(await temporaryProject({ files: { ...TEAM_FILES, ...files } }), options)
  opened.office.held = held
  return teamOf(opened)
}

export function teamOf(opened: OpenedOffice) {
  const { office } = opened
  const cardOf = (id: string): BoardCard => office.board.get(id) ?? expect.unreachable(`No card ${id}`)
  const taskOf = (id: string): Task =>
    office.taskById(cardOf(id).taskId) ?? expect.unreachable(`${id} has no task`)
  const put = (id: string, fields: Partial<BoardCard> = {}): void => office.board.put(card(id, fields))

  /** Puts an agent into a turn that no program runs. */
  const beginTurn = async (agentId: string, item: Partial<QueueItem> = {}): Promise<void> => {
    const agent = office.mustGet(agentId)
    agent.abort = new AbortController()
    const whole: QueueItem = { prompt: '', source: 'user', ...item }
    agent.turn = await office.newTurn(agent, whole, new TurnInput('', whole))
  }

  /** A card of Ada's, whose brief is "Do <id>.", is handed to its agent. */
  const start = (id: string, { assignee = 'ada', ...fields }: Partial<BoardCard> = {}): void => {
    put(id, { description: `Do ${id}.`, ...fields })
    office.delegateCard(id, assignee)
  }

  return {
    ...opened,
    cardOf,
    taskOf,
    put,
    start,
    beginTurn,
    set: (settings: Partial<ProjectSettings>): void =>
      office.setSettings({ ...office.settings, ...settings }),

    /** Starts a card while turns are held, and puts its agent into its first turn. */
    work: async (id: string, fields: Partial<BoardCard> = {}): Promise<void> => {
      start(id, fields)
      await vi.waitFor(() => expect(office.preparing.size).toBe(0))
      const task = taskOf(id)
      office.dropTurns(task)
      office.updateTask(task, { status: 'running', turnsUsed: 1 })
      await beginTurn(task.agentId, { source: 'task', taskId: task.id })
    },

    taskIs: (id: string, status: TaskStatus): Promise<void> =>
      vi.waitFor(() => expect(taskOf(id).status).toBe(status)),
    /** No agent is in a turn, nor waits for the person in one. */
    idle: (): Promise<void> => vi.waitFor(() => expect(office.idle() && !office.permissions.size).toBe(true)),
    queueOf: (agentId: string): readonly string[] =>
      office.mustGet(agentId).queue.map(({ prompt }) => prompt),
    notesOf: (agentId: string): readonly string[] =>
      office.chatOf(agentId).list.flatMap(message => (message.kind === 'note' ? message.text : [])),
    notices: (): readonly string[] =>
      opened.events.flatMap(event =>
        event.type === 'attention' && event.reason === 'needs_you' ? event.text : [],
      ),

    toolsOf: async (agentId: string, server: 'workspace' | 'office' = 'workspace') => {
      const agent = office.mustGet(agentId)
      const make = () =>
        server === 'office' ? office.createOfficeServer(agent) : office.createWorkspaceServer(agent)
      const { urls } = await office.mcpHost.mount({ [server]: async () => (await make()).instance })
      const client = new Client({ name: 'test', version: '1' })
      atEnd(() => office.mcpHost.stop())
      await client.connect(new StreamableHTTPClientTransport(new URL(urls[server] ?? '')))
      atEnd(() => client.close())
      return {
        list: async () => (await client.listTools()).tools,
        /** Gives the answer's text; that of a refusal begins with "✗ ". */
        call: async (name: string, input?: Record<string, unknown>): Promise<string> => {
          const { content, isError } = CallToolResultSchema.parse(
            await client.callTool({ name, arguments: input }),
          )
          const text = content.map(part => (part.type === 'text' ? part.text : `<${part.type}>`)).join('\n')
          return isError ? `✗ ${text}` : text
        },
      }
    },
  }
}
