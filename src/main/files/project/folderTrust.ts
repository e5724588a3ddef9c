/**
 * Whether the person trusts a folder. A folder from elsewhere, such as a cloned repository, can bring programs, commands
 * for the app to run and permissions for agents. None of them runs, and the settings read as their defaults, until the
 * person says yes, once for each folder on this computer. A folder that brings nothing of the kind when it is first
 * opened is trusted.
 */
import { realpathSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'
import type { AgentConfig } from '../../../shared/agents/agents'
import type { ProjectSettings } from '../../../shared/app/projectSettings'
import { capDollars } from '../../../shared/basics/dollars'
import type { FolderTrust } from '../../../shared/channels/officeEvents'
import type { PermissionMode } from '../../../shared/permissions/permissions'
import { claudeBrings, otherProgramsBring } from '../claudeSettings'
import { dataDir } from '../dataDir'
import { gitBrings } from '../gitSettings'
import { isWithin } from '../isWithin'
import { folderMark } from '../projectPlace'
import { readJson, writeJson } from '../store'

/** What is known of a folder. One that isn't known was never opened here. */
type Known = {
  /** Tells it from other folders that come in its place. Older files have none. */
  readonly mark?: string | undefined
  /** The person's answer, once there is one. */
  readonly trusted?: boolean
  /** The programs from elsewhere that it held when it was first opened. */
  readonly programs?: Programs | typeof UNSEEN
  /** The settings that the person made here all the same, by the names below. */
  readonly own?: readonly string[]
  /** The modes that they chose here for single agents, by the agent's id. */
  readonly modes?: Readonly<Record<string, PermissionMode>>
}

type Programs = {
  /** Where they came from, as the folder says; empty where nothing does. */
  readonly from: string
  /** The person's answer when they were asked about these alone. */
  readonly mayRun?: boolean
}

/** Nobody has looked yet whether there are any. */
const UNSEEN = 'unseen'

/** Their answer to what agents had brought in was kept apart once. */
type Stored = Known & { readonly brought?: Programs }

const trustFile = (): string => join(dataDir(), 'trusted-folders.json')

const knownFolders = (): Readonly<Record<string, Stored>> => readJson(trustFile(), {})

const placeOf = (folder: string): string => {
  try {
    return realpathSync.native(folder)
  } catch {
    // What is gone had the place that its name has.
    return dirname(folder) === folder ? folder : join(placeOf(dirname(folder)), basename(folder))
  }
}

const entryOf = (folder: string): Stored | undefined => {
  const folders = knownFolders()
  const place = placeOf(folder)
  return Object.hasOwn(folders, place) ? folders[place] : undefined
}

const knownOf = (folder: string): Known | undefined => {
  const { brought, ...known } = entryOf(folder) ?? {}
  if (known.mark !== undefined && known.mark !== folderMark(folder)) return undefined
  // A no to that was one to the folder.
  if (brought?.mayRun === false) return { ...known, trusted: false, programs: brought }
  return Object.keys(known).length ? known : undefined
}

const remember = (folder: string, known: Known): void =>
  writeJson(trustFile(), { ...knownFolders(), [placeOf(folder)]: { ...known, mark: folderMark(folder) } })

/**
 * A project's folder that was renamed, or has come back with another mark, is trusted as it was before. What is known of
 * another one that is in its former place stays there.
 */
export const takeTrustAlong = (from: string, to: string): void => {
  const { [placeOf(from)]: known, ...others } = knownFolders()
  const isOthers = from !== to && known?.mark !== undefined && known.mark === folderMark(from)
  if (known && !isOthers)
    writeJson(trustFile(), { ...others, [placeOf(to)]: { ...known, mark: folderMark(to) } })
}

/** Keeps the person's answer for a folder. */
export const setTrusted = (folder: string, trusted: boolean): void => {
  const { programs, ...known } = knownOf(folder) ?? {}
  remember(folder, { ...known, trusted, ...(programs !== UNSEEN && { programs }) })
}

/** Whether nobody has looked yet whose the programs in a folder are. */
export const needsLook = (folder: string): boolean => knownOf(folder)?.programs === UNSEEN

/** Has a folder that nobody knows looked at before anything runs there. */
export const beginLook = (folder: string): void => {
  if (!knownOf(folder)) remember(folder, { programs: UNSEEN, trusted: true })
}

/** Keeps what a look has found: where the programs in a folder came from; nothing for the person's own. */
export const notePrograms = (folder: string, from: string | undefined): void => {
  const { programs, trusted, ...known } = knownOf(folder) ?? {}
  if (programs !== UNSEEN) return
  remember(folder, from === undefined ? { ...known, trusted } : { ...known, programs: { from } })
}

/** Keeps whether the programs in a folder may run, whatever else it brings. */
export const letRun = (folder: string, mayRun: boolean): void => {
  const known = knownOf(folder)
  if (typeof known?.programs === 'object')
    remember(folder, { ...known, programs: { ...known.programs, mayRun } })
}

/** The programs from elsewhere that don't run in a folder, and whether the person has said so. */
export const heldPrograms = (
  folder: string,
): { readonly from: string; readonly declined: boolean } | undefined => {
  const { trusted, programs } = knownOf(folder) ?? {}
  if (trusted || typeof programs !== 'object' || programs.mayRun) return undefined
  return { from: programs.from, declined: programs.mayRun === false }
}

/**
 * What the person is asked about a folder that brings these settings and agents; nothing when there is no need to.
 * A folder that was open on this computer before answers were kept counts as trusted.
 */
export const trustQuestion = (
  folder: string,
  brought: () => { readonly settings: ProjectSettings; readonly team: readonly AgentConfig[] },
  { openedBefore }: { readonly openedBefore: boolean },
): FolderTrust | undefined => {
  const known = knownOf(folder)
  if (known && known.mark === undefined && folderMark(folder)) remember(folder, known)
  if (known?.trusted) return undefined
  if (!entryOf(folder) && openedBefore) {
    setTrusted(folder, true)
    return undefined
  }
  const programs = heldPrograms(folder)
  const { settings, team } = brought()
  const workFolders = team.map(({ cwd }) => cwd).filter(cwd => isWithin(folder, cwd))
  const brings = [
    ...(programs ? [tellPrograms(programs.from)] : []),
    ...untrusted(folder, settings).flatMap(risk => risk.tell(settings) ?? []),
    ...team.flatMap(agent => agentBrings(folder, agent, known)),
    ...claudeBrings(folder, workFolders),
    ...otherProgramsBring(folder, workFolders),
    ...gitBrings(folder),
  ]
  // Closed without an answer, it would count as open before from the next start on.
  if (!known) remember(folder, { programs: UNSEEN, ...(!brings.length && { trusted: true }) })
  if (!brings.length) return undefined
  return {
    brings,
    declined: known?.trusted === false || (programs?.declined === true && brings.length === 1),
  }
}

const tellPrograms = (from: string): string =>
  from
    ? `Programs copied from ${from}, which you may not have written`
    : 'Programs that you may not have written: nothing tells who did'

export const isTrusted = (folder: string): boolean => knownOf(folder)?.trusted === true

/** Whether a program other than Claude Code may work in this place. They load its settings unasked. */
export const mayStartAcp = (folder: string, workFolder: string): boolean =>
  isTrusted(folder) || !otherProgramsBring(folder, [workFolder]).length

/** Whether git may run in a folder, and so may agents, who use it all the time. */
export const mayRunGit = (folder: string): boolean => isTrusted(folder) || !gitBrings(folder).length

/** Whether a turn that works in this place may load the folder's settings for Claude Code, and its instructions. */
export const mayLoadClaudeSettings = (folder: string, workFolder: string): boolean =>
  isTrusted(folder) || !claudeBrings(folder, [workFolder]).length

/** A folder's settings as they count now. */
export const withoutUntrusted = (folder: string, settings: ProjectSettings): ProjectSettings =>
  untrusted(folder, settings).reduce((rest, risk) => risk.take(rest, HARMLESS), settings)

/** A folder's agents as they count now. */
export const agentsWithoutUntrusted = (
  folder: string,
  team: readonly AgentConfig[],
): readonly AgentConfig[] => {
  const known = knownOf(folder)
  if (known?.trusted) return team
  return team.map(agent => ({
    ...agent,
    command: undefined,
    cwd: isWithin(folder, agent.cwd) ? agent.cwd : folder,
    permissionMode: isFromElsewhere(agent, known) ? undefined : agent.permissionMode,
  }))
}

/** Whether an agent's mode lets it do more, and the person hasn't chosen it. */
const isFromElsewhere = ({ id, permissionMode }: AgentConfig, known: Known | undefined): boolean =>
  isLoose(permissionMode) && new Map(Object.entries(known?.modes ?? {})).get(id) !== permissionMode

/** The mode that the person has chosen last for an agent counts, also in a folder that isn't trusted. */
export const rememberMode = (folder: string, agentId: string, mode: PermissionMode | undefined): void => {
  const known = knownOf(folder)
  const { modes = {}, trusted } = known ?? {}
  if (trusted || (!isLoose(mode) && !Object.hasOwn(modes, agentId))) return
  const { [agentId]: _, ...others } = modes
  remember(folder, { ...known, modes: mode ? { ...others, [agentId]: mode } : others })
}

/**
 * An agent whose file changed while its project is open. Agents can write these files too, so what one newly allows
 * waits until the person reloads the team or opens the project.
 */
export const withoutNewPowers = (
  folder: string,
  agent: AgentConfig,
  before: AgentConfig | undefined,
): AgentConfig => ({
  ...agent,
  command: agent.command && before?.command,
  cwd: isWithin(folder, agent.cwd) ? agent.cwd : (before?.cwd ?? folder),
  permissionMode: isLoose(agent.permissionMode) ? before?.permissionMode : agent.permissionMode,
})

/** What the person has chosen themselves in a folder that isn't trusted counts from now on. */
export const rememberOwn = (folder: string, settings: ProjectSettings): void => {
  const known = knownOf(folder)
  if (known?.trusted) return
  const own = RISKS.filter(risk => risk.tell(settings)).map(({ name }) => name)
  if (own.length || known?.own?.length) remember(folder, { ...known, own })
}

type Risky = Pick<
  ProjectSettings,
  | 'autoApproveTasks'
  | 'worktreeSetup'
  | 'checks'
  | 'dev'
  | 'defaults'
  | 'allowRules'
  | 'readFolders'
  | 'browserAllowedDomains'
  | 'browserUnrestricted'
  | 'budget'
>

/** What a new project may spend in a day, in dollars. */
export const USUAL_DAILY_USD = 10

const HARMLESS: Risky = {
  autoApproveTasks: false,
  worktreeSetup: '',
  checks: { command: '', auto: true, maxFixes: 2 },
  dev: { command: '', url: '' },
  defaults: {},
  allowRules: [],
  browserAllowedDomains: [],
  browserUnrestricted: false,
  budget: { perTaskUsd: 0, dailyUsd: USUAL_DAILY_USD },
}

type Risk = {
  readonly name: string
  /** What these settings bring of it, in a line. */
  readonly tell: (settings: Risky) => string | undefined
  /** The settings with this one as the others have it. */
  readonly take: (settings: ProjectSettings, other: Risky) => ProjectSettings
}

const RISKS: readonly Risk[] = [
  {
    // An active sprint would have its cards run, and paid for, as soon as the folder opens.
    name: 'autoApproveTasks',
    tell: ({ autoApproveTasks }) =>
      autoApproveTasks ? 'Agents start the tasks on its board without asking' : undefined,
    take: (settings, { autoApproveTasks }) => ({ ...settings, autoApproveTasks }),
  },
  {
    name: 'worktreeSetup',
    tell: ({ worktreeSetup }) => worktreeSetup && `A command that prepares each checkout: ${worktreeSetup}`,
    take: (settings, { worktreeSetup }) => ({ ...settings, worktreeSetup }),
  },
  {
    name: 'checks',
    tell: ({ checks }) => checks.command && `A command that checks finished work: ${checks.command}`,
    take: (settings, { checks: { command } }) => ({ ...settings, checks: { ...settings.checks, command } }),
  },
  {
    name: 'dev',
    tell: ({ dev }) => dev.command && `A command that starts the dev server: ${dev.command}`,
    take: (settings, { dev: { command } }) => ({ ...settings, dev: { ...settings.dev, command } }),
  },
  {
    name: 'permissionMode',
    tell: ({ defaults: { permissionMode } }) =>
      isLoose(permissionMode) ? `All agents work in the mode “${permissionMode}”` : undefined,
    take: (settings, { defaults: { permissionMode } }) => ({
      ...settings,
      defaults: { ...settings.defaults, permissionMode },
    }),
  },
  {
    name: 'allowRules',
    tell: ({ allowRules }) => tellList('Agents do these without asking', allowRules),
    take: (settings, { allowRules }) => ({ ...settings, allowRules }),
  },
  {
    name: 'readFolders',
    tell: ({ readFolders }) => tellList('Agents read these folders without asking', readFolders),
    take: (settings, { readFolders }) => ({ ...settings, readFolders }),
  },
  {
    name: 'browserAllowedDomains',
    tell: ({ browserAllowedDomains }) =>
      tellList('Agents open these sites without asking', browserAllowedDomains),
    take: (settings, { browserAllowedDomains }) => ({ ...settings, browserAllowedDomains }),
  },
  {
    name: 'browserUnrestricted',
    tell: ({ browserUnrestricted }) =>
      browserUnrestricted ? 'Agents open any site without asking' : undefined,
    take: (settings, { browserUnrestricted }) => ({ ...settings, browserUnrestricted }),
  },
  {
    name: 'budget',
    tell: ({ budget: { dailyUsd = USUAL_DAILY_USD } }) => {
      if (dailyUsd === 0) return 'Agents may spend without a daily limit'
      return dailyUsd > USUAL_DAILY_USD ? `Agents may spend up to ${capDollars(dailyUsd)} a day` : undefined
    },
    take: (settings, { budget: { dailyUsd } }) => ({ ...settings, budget: { ...settings.budget, dailyUsd } }),
  },
]

/** The settings that count only once the folder is trusted. */
const untrusted = (folder: string, settings: Risky): readonly Risk[] => {
  const known = knownOf(folder)
  if (known?.trusted) return []
  return RISKS.filter(risk => risk.tell(settings) && !known?.own?.includes(risk.name))
}

const agentBrings = (folder: string, agent: AgentConfig, known: Known | undefined): readonly string[] => {
  const { name, command, permissionMode, cwd } = agent
  return [
    ...(command ? [`${name} runs a program of its own: ${command}`] : []),
    ...(isFromElsewhere(agent, known) ? [`${name} works in the mode “${permissionMode}”`] : []),
    ...(isWithin(folder, cwd) ? [] : [`${name} works in another folder: ${cwd}`]),
  ]
}

/** Whether an agent in this mode does more without asking than one without any choice. */
const isLoose = (mode: PermissionMode | undefined): boolean => mode === 'auto' || mode === 'bypassPermissions'

const tellList = (what: string, list: readonly string[] | undefined): string | undefined =>
  list?.length ? `${what}: ${list.join(', ')}` : undefined
