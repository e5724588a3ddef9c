/**
 * What the whole process shares. Whoever needs a value reads it here at the moment of use, so it is always
 * the current one: the window, for one, doesn't exist yet when the request channels are registered.
 */
import type { Account } from '../../shared/accounts/accounts'
import type { Project } from '../../shared/app/projects'
import type { AppWindow } from '../../shell/appWindow'
import type { Release } from '../git/releases'
import type { Office } from '../office/office'
import { McpHost } from '../tools/mcpHost'
import { Offices } from './projects/offices'
import type { SelfUpdater } from './updates/selfUpdater'

type AppState = {
  /** What is known of the person's AI accounts; limits are null while nothing has any. */
  account: Account
  /** Why the last sign-in link failed, until the window has taken it. */
  authLinkError: string | undefined
  /** What went wrong before any project was open, in sentences for the person. */
  problems: readonly string[]
  /** The open projects, in the order of the saved list. */
  projects: readonly Project[]
  /** A release that is installed when the app ends. */
  release: Release | undefined
  /** Watches the code that the app was built from, in a run from a checkout. */
  selfUpdater: SelfUpdater | undefined
  /** Whether the person is signed in to the team server; false until the server's client has answered. */
  signedIn: boolean
  /** Stops the watch over the team chat's messages, while it runs. */
  stopInbox: (() => void) | undefined
  /** The one window; none before it opens and after it closed. */
  win: AppWindow | undefined
}

export const app: AppState = {
  account: { models: [], limits: null, plans: [] },
  authLinkError: undefined,
  problems: [],
  projects: [],
  release: undefined,
  selfUpdater: undefined,
  signedIn: false,
  stopInbox: undefined,
  win: undefined,
}

/** The office of each open project, by the project's id. */
export const offices = new Offices<Office>()

export const officeOf = (projectId: string): Office => {
  const office = offices.get(projectId)
  if (!office) throw new Error("That project isn't open.")
  return office
}

/** Why each listed project that has no office couldn't be opened, by the project's id. */
export const unopened = new Map<string, unknown>()

/** The team-chat channels that the window shows right now. */
export const viewingChannels = new Set<string>()

/** The one loopback endpoint through which agents reach the app's tools. */
export const mcpHost = new McpHost()
