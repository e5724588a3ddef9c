/**
 * The built window with an engine that the test plays: it gives the snapshot, sees what the page asks for, and
 * sends the events.
 *
 *     const window = await openWindow({ messages: { lead: [message({ kind: 'user', text: 'Hello' })] } })
 *     await window.page.locator('.composer textarea').fill('Go on')
 *     await window.page.keyboard.press('Enter')
 *     await expect.poll(() => window.actions.at(-1)).toMatchObject({ type: 'send', text: 'Go on' })
 *     window.send({ type: 'delta', agentId: 'lead', text: 'Of course' })
 */
import { randomUUID } from 'node:crypto'
import type { Page } from 'puppeteer-core'
import { DEFAULT_SETTINGS } from '../../src/main/app/settings'
import type { AgentInfo } from '../../src/shared/agents/agents'
import type { FirstRunState, Settings } from '../../src/shared/app/settings'
import type { View } from '../../src/shared/app/view'
import type { Events as AppEvents, Requests as AppRequests } from '../../src/shared/channels'
import type { OfficeAction } from '../../src/shared/channels/actions'
import type { DesktopEvents, DesktopRequests } from '../../src/shared/channels/desktop'
import type { Snapshot, WindowEvent } from '../../src/shared/channels/officeEvents'
import type { ChatMessage, NewMessage } from '../../src/shared/chat/chat'
import { startWindowServer, WINDOW_ORIGIN } from '../../src/shell/windowServer'
import { storageKey } from '../../src/window/app/state/local'
import { atEnd } from './cleanup'
import { servedPage } from './servedPage'
import { emptySnapshot } from './snapshot'

type Events = AppEvents & DesktopEvents
type Requests = AppRequests & DesktopRequests

export type PlayedWindow = {
  readonly page: Page
  /** What the page asked of the project's office, oldest first, without the notes of presence. The test may empty it. */
  readonly actions: OfficeAction[]
  /** Every message of the page that wants no answer: its channel, then its arguments. */
  readonly told: readonly (readonly unknown[])[]
  readonly send: (...events: readonly WindowEvent[]) => void
  /** Sends an event that isn't the office's. */
  readonly tell: <Name extends keyof Events>(channel: Name, ...args: Parameters<Events[Name]>) => void
}

export type Answers = { readonly [Name in keyof Requests]?: (...args: Parameters<Requests[Name]>) => unknown }

type Options = {
  readonly view?: View
  /** The Focused view's home, in place of the lead's chat. */
  readonly home?: boolean
  /** The home of all projects, with these by their ids, in place of the open one. */
  readonly projects?: Readonly<Record<string, Partial<Snapshot>>>
  /** The build meters costs. */
  readonly dev?: true
  /** The person is in the middle of a first run. */
  readonly firstRun?: FirstRunState
  /** What the page is told on other channels. */
  readonly answers?: Answers
}

/** An agent with nothing to do. */
export const agent = (known: Pick<AgentInfo, 'id' | 'name' | 'role'> & Partial<AgentInfo>): AgentInfo => ({
  color: '#4f8cf0',
  orchestrator: false,
  lead: false,
  status: 'idle',
  costUsd: 0,
  defaultPermissionMode: 'default',
  ...known,
})

export const lead = agent({ id: 'lead', name: 'Juno', role: 'Plans and delegates', orchestrator: true })

let clock = Date.UTC(2026, 0, 5, 9)

/** A chat message with an id and a time of its own, later than those before. */
export const message = (said: NewMessage): ChatMessage => ({ ...said, id: randomUUID(), at: (clock += 1000) })

/** Opens the window on a project with the lead, as far as the office given doesn't say otherwise. */
export async function openWindow(
  office: Partial<Snapshot> = {},
  { view = 'developer', home = false, projects, dev, firstRun, answers = {} }: Options = {},
): Promise<PlayedWindow> {
  const actions: OfficeAction[] = []
  const told: unknown[][] = []
  const snapshotOf = (given: Partial<Snapshot>): Snapshot => ({ ...emptySnapshot, agents: [lead], ...given })
  const offices = Object.entries(projects ?? { p: office }).map(
    ([id, given]) => [id, snapshotOf(given)] as const,
  )
  let settings: Settings = {
    ...DEFAULT_SETTINGS,
    view: { ...DEFAULT_SETTINGS.view, mode: view },
    projectsAreAsked: true,
    firstRun,
  }
  const known: Answers = {
    'app:snapshot': () => ({
      projects: offices.map(([id]) =>
        projects
          ? { id, name: id, folder: `/Users/lena/${id}` }
          : { id, name: 'Stillpoint', folder: '/home/lena/stillpoint' },
      ),
      offices: Object.fromEntries(offices),
      version: '1',
      ...(dev && { dev }),
    }),
    'settings:get': () => settings,
    'settings:set': changed => {
      settings = changed
      server.send('settings:changed', [changed])
    },
    'account:get': () => ({ models: [], limits: null, plans: [] }),
    'connection:get': () => new Promise(() => undefined),
    'files:search': () => [],
    'team:state': () => ({ server: '', signedIn: false, teams: [] }),
    // The overview is open unless the person closed it.
    'project:env': () => ({ folder: '', git: null }),
    'git:repoState': () => ({ git: false, repo: '', branches: [], dirty: 0, hasCommits: false }),
    'dev:status': () => ({ running: false, log: '' }),
    'project:parts': () => ({ parts: [], agentsMd: false, claudeMd: false }),
    ...answers,
  }
  const server = await startWindowServer(
    { folder: 'out/window' },
    {
      request: (channel, args) => {
        const answer = (known as Readonly<Record<string, (...args: unknown[]) => unknown>>)[channel]
        if (!answer) throw new Error(`The test has no answer on ${channel}.`)
        return answer(...args)
      },
      message: (channel, args) => {
        told.push([channel, ...args])
        const action = channel === 'office:act' && (args[1] as OfficeAction)
        if (action && action.type !== 'owner_away') actions.push(action)
      },
    },
  )
  atEnd(() => server.close())
  const page = await servedPage(server)
  if (!projects)
    await page.evaluateOnNewDocument(key => localStorage.setItem(key, 'p'), storageKey('lastProject'))
  const places = JSON.stringify({ p: home ? 'home' : 'chat' })
  await page.evaluateOnNewDocument(
    (key, value) => void (localStorage[key] ??= value),
    storageKey('views'),
    places,
  )
  await page.goto(WINDOW_ORIGIN)
  const screen = projects ? 'main.home' : home ? 'main[aria-label=Home]' : '.composer textarea'
  await page.waitForSelector(firstRun ? 'main.first' : screen)
  return {
    page,
    actions,
    told,
    tell: (channel, ...args) => server.send(channel, args),
    send: (...events) => {
      for (const event of events) server.send('office:event', ['p', event])
    },
  }
}
