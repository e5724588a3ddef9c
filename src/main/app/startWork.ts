/** What the app starts with beside its window: the accounts, the projects, and what watches over them. */
import { join } from 'node:path'
import type { Account } from '../../shared/accounts/accounts'
import { CLAUDE } from '../../shared/accounts/plans'
import type { Project } from '../../shared/app/projects'
import { PACKAGED } from '../../shared/app/build'
import { isListOf, withTexts } from '../../shared/basics/shapes'
import type { AppWindow } from '../../shell/appWindow'
import { commandLine } from '../../shell/commandLine'
import { resourcesFolder, userDataFolder } from '../../shell/folders'
import { registerLinkScheme } from '../../shell/linkScheme'
import { hasPlanLimits, loadConnection } from '../accounts/connection'
import { openCostLog } from '../accounts/costLog'
import { openDevFlags } from '../accounts/devFlags'
import {
  lastMethod,
  noteClaudeLimits,
  onPlansChanged,
  openPlanAccounts,
  planLimits,
  refreshPlans,
} from '../accounts/plans'
import { openUsageLog } from '../accounts/usageLog'
import { openLibrary } from '../documents/libraries'
import { accountFile } from '../files/dataDir'
import { setContextStore } from '../files/profile'
import { readJson } from '../files/store'
import { registerIpc } from '../ipc'
import { prepareSnapshot } from '../ipc/app'
import { silenceExpectedWarnings } from '../runtimes/sdkWarnings'
import { refreshTeamSpend } from '../server/projectRules'
import { onAuthLink, signInLinkOf } from '../server/signInLinks'
import { startTeamWork } from '../server/teamChanges'
import { refreshTeammates, teamState } from '../server/teamState'
import { startProjectSync } from '../server/teamSync'
import { syncView } from '../server/viewSync'
import { setProtectedRoots } from '../steps/places/protectedPaths'
import { openOffice } from './projects/openOffice'
import { loadProjects } from './projects/projects'
import { shownLast, windowUsable } from './projects/shownProject'
import { startDailyStandups } from './projects/standup'
import { isQuitting, prepareQuit } from './quit'
import { saveAccount } from './saveAccount'
import { send } from './send'
import { beginFirstRunIfNew } from './settings'
import { app, offices, unopened } from './state'
import { hiddenWindow, showWindow } from './window'

const CATCH_UP_MS = 600_000

/** Everything that the page may ask for as soon as it loads. */
export const startWork = async (): Promise<void> => {
  silenceExpectedWarnings()
  protectOwnFiles()
  openPlanAccounts(join(userDataFolder(), 'plan-accounts.json'))
  await loadConnection(lastMethod())
  loadAccount()
  openLogs()
  loadProjects()
  beginFirstRunIfNew(app.projects.length)
  openFirst()
  registerIpc()
}

/** Opens the other projects as long as the browser still starts. Then the page comes first. */
export const openMeanwhile = async (started: Promise<unknown>): Promise<void> => {
  let isStarting = true
  void started.finally(() => {
    isStarting = false
  })
  await offices.openRest(() => isStarting && !isQuitting())
}

/** What would only keep the window waiting. */
export const startRest = async (win: AppWindow): Promise<void> => {
  await windowUsable()
  await offices.openRest(() => !isQuitting())
  if (isQuitting()) return
  offices.settle()
  // This starts the plans' own programs.
  void refreshPlans(true).catch(() => undefined) // The next turn reads them again.
  void import('./updates').then(({ startUpdaters }) => startUpdaters())
  void prepareQuit()
  win.on('focused', () => void refreshTeammates())
  if (!hiddenWindow) void registerLinkScheme()
  const link = signInLinkOf(commandLine)
  if (link) void onAuthLink(link)
  for (const project of app.projects) void startProjectSync(project)
  setInterval(catchUp, CATCH_UP_MS)
  startDailyStandups()
  await joinTeam()
}

/** A later start hands over its link, or the person only wanted to see the window. */
export const takeSecondStart = (words: readonly string[]): void => {
  const link = signInLinkOf(words)
  if (link) void onAuthLink(link)
  else showWindow()
}

const protectOwnFiles = (): void => {
  setContextStore(userDataFolder())
  setProtectedRoots([userDataFolder(), ...(PACKAGED ? [resourcesFolder()] : [])])
}

const loadAccount = (): void => {
  const { models, limits } = readJson<Partial<Account>>(accountFile(), {})
  // What isn't sound would keep every chat from showing. The next turn on Claude reports it anew.
  app.account = {
    ...app.account,
    ...(models && isListOf(withTexts('value', 'displayName', 'description'), models) && { models }),
    ...(limits && isListOf(withTexts('id', 'label'), limits.windows) && { limits }),
  }
  if (!hasPlanLimits()) app.account = { ...app.account, limits: null }
  onPlansChanged(change => {
    // Those of the account before would stand until Claude's next turn.
    const isStale = change?.renewed?.includes(CLAUDE) && !app.account.limits?.service
    const [plans, limits] = [planLimits(), isStale ? null : app.account.limits]
    // Only Claude's limits come with each turn; another service's follow what is read of its plan.
    const { windows, at } = plans.find(({ service }) => service === limits?.service) ?? {}
    app.account = {
      ...app.account,
      plans,
      limits: limits && windows && at ? { ...limits, windows, at } : limits,
    }
    if (isStale) saveAccount()
    send('account:changed', app.account)
    // One that opens later sees how they stand by then.
    for (const office of offices.opened) office.noticePlans(change)
  })
  noteClaudeLimits(app.account.limits)
}

const openLogs = (): void => {
  const costLog = join(userDataFolder(), 'usage')
  openUsageLog(join(userDataFolder(), 'usage-log.json'), costLog)
  void openCostLog(costLog)
  openDevFlags(join(userDataFolder(), 'dev-flags.json'))
}

/** Opens the project that the window will show. The others follow in the order of the list. */
const openFirst = (): void => {
  offices.openLater(new Map(app.projects.map(project => [project.id, () => open(project)])))
  for (const { id, name, folder } of app.projects) {
    // Who looks for what the projects share finds theirs, too.
    openLibrary(folder, { projectId: id, name: () => name, notes: () => offices.get(id)?.notes ?? [] })
  }
  const last = shownLast()
  const first = app.projects.find(({ id }) => id === last) ?? app.projects[0]
  if (first) offices.get(first.id)
}

const open = (project: Project): void => {
  try {
    openOffice(project)
  } catch (error) {
    console.error(`Couldn't open project ${project.name}`, error)
    unopened.set(project.id, error)
  }
  prepareSnapshot(project.id)
}

const catchUp = (): void => {
  followTimeZone()
  for (const project of app.projects) void refreshTeamSpend(project)
}

/** On a journey the day begins at another moment. Node looks for the system's zone again when this variable changes. */
const followTimeZone = (): void => {
  if (process.env.TZ === undefined) delete process.env.TZ
}

const joinTeam = async (): Promise<void> => {
  const state = await teamState()
  app.signedIn = state.signedIn
  syncView(state)
  if (state.signedIn) startTeamWork(state)
}
