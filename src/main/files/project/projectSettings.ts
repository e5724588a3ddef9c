/** A project's settings as its folder holds them: "settings.json" in the data folder, for people and git too. */
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { EFFORT_LEVELS } from '../../../shared/accounts/effort'
import { LADDER } from '../../../shared/accounts/ladder'
import { normalizeProfile } from '../../../shared/agents/projectProfile'
import { DATA_FOLDER } from '../../../shared/app/brand'
import { DEFAULT_TASK_CAP, type ProjectSettings } from '../../../shared/app/projectSettings'
import type { Settings } from '../../../shared/app/settings'
import { fieldsOf, isRecord, isText } from '../../../shared/basics/shapes'
import { withChanges } from '../../../shared/basics/withChanges'
import { toPeople } from '../../../shared/board/people'
import { DEFAULT_WORK_BRANCH } from '../../../shared/git/workBranch'
import { defaultIsolation } from '../../../shared/landing/rules'
import { PERMISSION_MODES } from '../../../shared/permissions/permissions'
import { isInPlace } from '../projectPlace'
import { rememberOwn, USUAL_DAILY_USD, withoutUntrusted } from './folderTrust'
import { heldToBoth } from './stricterSettings'
import { conflictSides, hasConflictMarks } from '../conflictMarks'
import { PartlyDamaged, readParsed } from '../readFile'
import { writeText } from '../store'

export const settingsFile = (folder: string): string => join(folder, DATA_FOLDER, 'settings.json')

/**
 * A project's settings, with a default for all that its file doesn't say or says in a way that can't be used.
 * What a folder from elsewhere would have the app run or allow counts only once the person trusts it.
 */
export const readSettings = (folder: string): ProjectSettings =>
  withoutUntrusted(folder, readOwnSettings(folder))

/** The settings as the file has them, trusted or not. */
export const readOwnSettings = (folder: string): ProjectSettings => settingsFrom(readSaved(folder))

/** Gives a new project its starting settings; those that its folder already has stay. */
export const seedNewProject = (folder: string, projectsAre: Settings['projectsAre']): void => {
  const saved = readSaved(folder)
  const isRepository = existsSync(join(folder, '.git'))
  const budget = fieldsOf(saved.budget)
  const seed = seedFor(isRepository, projectsAre === 'one-business' ? 'workspace' : 'private')
  const missing = { ...seed, budget: { ...budget, ...seed.budget } }
  const added = Object.entries(missing).filter(
    ([name]) => !(name === 'budget' ? Object.hasOwn(budget, 'dailyUsd') : Object.hasOwn(saved, name)),
  )
  // A file that others commit stays as it is, but for what it lacks.
  if (added.length) writeSettings(folder, { ...saved, ...Object.fromEntries(added) })
}

const SHARINGS = ['private', 'workspace'] as const

const seedFor = (isRepository: boolean, docSharing: ProjectSettings['docSharing']) => ({
  isolation: defaultIsolation(isRepository),
  docSharing,
  ...(isRepository && { workBranch: DEFAULT_WORK_BRANCH }),
  budget: { dailyUsd: USUAL_DAILY_USD },
})

/** Whether a settings file has nothing but what a project is started with. */
export const isSeed = (text: string): boolean =>
  [true, false].some(isRepository =>
    SHARINGS.some(docSharing => text === settingsText(seedFor(isRepository, docSharing))),
  )

/** The same for the text of such a file. Throws for one that can't be read. */
export const settingsOf = (folder: string, text: string): ProjectSettings =>
  withoutUntrusted(folder, settingsFrom(savedIn(text)))

/** The settings as they count, after the file changed; nothing while it is missing or damaged. */
export const readChangedSettings = (folder: string): ProjectSettings | undefined => {
  const saved = readIfSound(folder)
  return saved && withoutUntrusted(folder, settingsFrom(saved))
}

/**
 * Saves what the person changed, or fails while the folder is away. All else stays as the file has it: what a pull
 * brought, what doesn't count yet, and what only a newer version knows.
 */
export const saveChangedSettings = (
  folder: string,
  before: ProjectSettings,
  after: ProjectSettings,
): void => {
  if (!isInPlace(folder)) throw new Error("the project's folder isn't there")
  const saved = readIfSound(folder)
  // The person's own entry in a list must not make the others of an untrusted folder count.
  const counted = saved && withoutUntrusted(folder, settingsFrom(saved))
  writeSettings(folder, saved ? withChanges(saved, before, after, counted) : after)
  rememberOwn(folder, after)
}

const settingsText = (settings: Saved | ProjectSettings): string => `${JSON.stringify(settings, null, 2)}\n`

/** Writes settings whole. A project whose folder is gone stays gone. */
const writeSettings = (folder: string, settings: Saved | ProjectSettings): void => {
  if (isInPlace(folder)) writeText(settingsFile(folder), settingsText(settings))
}

type Saved = Readonly<Record<string, unknown>>

const readSaved = (folder: string): Saved => readIfSound(folder) ?? {}

/** In a merge conflict this side's settings count, and the stricter of both where they limit what agents may do. */
const readIfSound = (folder: string): Saved | undefined => {
  let sound: Saved | undefined
  readParsed(settingsFile(folder), text => {
    const hasConflict = hasConflictMarks(text)
    const [mine, theirs] = hasConflict ? conflictSides(text) : [text]
    const saved = savedIn(mine)
    sound = theirs === undefined ? saved : withBothRules(saved, savedIn(theirs))
    // What else the other side says is worth a copy before the file is saved again.
    if (hasConflict) throw new PartlyDamaged()
  })
  return sound
}

const savedIn = (text: string): Saved => {
  const saved: unknown = JSON.parse(text)
  if (!isRecord(saved)) throw new TypeError('Expected settings')
  return saved
}

const withBothRules = (mine: Saved, theirs: Saved): Saved => {
  const own = settingsFrom(mine)
  return withChanges(mine, own, heldToBoth(own, settingsFrom(theirs)))
}

/** Settings from what a file holds. */
export const settingsFrom = (saved: Saved): ProjectSettings => {
  const checks = fieldsOf(saved.checks)
  const dev = fieldsOf(saved.dev)
  const budget = fieldsOf(saved.budget)
  const escalation = fieldsOf(saved.escalation)
  const defaults = fieldsOf(saved.defaults)
  // With blocks of no turns, no card would ever get on.
  const maxTurns = numberOf(saved.maxTurns) ?? 0
  return {
    autoApproveTasks: saved.autoApproveTasks === true,
    instructions: textOf(saved.instructions),
    defaults: {
      model: textOf(defaults.model) || undefined,
      effort: oneOf(EFFORT_LEVELS, defaults.effort),
      permissionMode: oneOf(PERMISSION_MODES, defaults.permissionMode),
    },
    profile: normalizeProfile(saved.profile),
    people: toPeople(saved.people),
    docSharing: oneOf(SHARINGS, saved.docSharing) ?? 'private',

    isolation: oneOf(['shared', 'worktree'], saved.isolation) ?? 'shared',
    branchOfferSeen: saved.branchOfferSeen === true || undefined,
    landing: oneOf(['auto', 'local', 'pr'], saved.landing) ?? 'auto',
    workBranch: textOf(saved.workBranch) || undefined,
    worktreeSetup: textOf(saved.worktreeSetup),
    checks: {
      command: textOf(checks.command),
      auto: checks.auto !== false,
      maxFixes: numberOf(checks.maxFixes) ?? 2,
    },
    dev: { command: textOf(dev.command), url: textOf(dev.url) },
    reviewMode: oneOf(['off', 'agent', 'agent+human'], saved.reviewMode) ?? 'off',
    reviewDefault: textOf(saved.reviewDefault) || undefined,
    checkIn: oneOf(['stuck', 'goal', 'live'], saved.checkIn),

    budget: {
      perTaskUsd: numberOf(budget.perTaskUsd) ?? DEFAULT_TASK_CAP,
      // Only 0 lifts the cap.
      dailyUsd: numberOf(budget.dailyUsd) ?? (budget.dailyUsd === undefined ? undefined : USUAL_DAILY_USD),
    },
    maxTurns: maxTurns > 0 ? maxTurns : 60,
    escalation: {
      enabled: escalation.enabled !== false,
      top: oneOf(STEP_IDS, escalation.top) ?? 'opus-medium',
    },
    parallel: saved.parallel === 'manual' ? 'manual' : 'auto',
    maxParallel: numberOf(saved.maxParallel) ?? 2,
    hotFiles: listOrNone(saved.hotFiles),
    fillIdle: isRecord(saved.fillIdle) ? fillIdleOf(saved.fillIdle) : undefined,
    autopilotNeeds: oneOf(['decide'], saved.autopilotNeeds),
    autopilotCheckpoints: oneOf(['card', 'none'], saved.autopilotCheckpoints),

    allowRules: textsOf(saved.allowRules),
    denyRules: textsOf(saved.denyRules),
    userClaudeConfig: saved.userClaudeConfig !== false,
    readFolders: listOrNone(saved.readFolders),
    browserAllowedDomains: textsOf(saved.browserAllowedDomains),
    browserUnrestricted: saved.browserUnrestricted === true,
  }
}

const STEP_IDS = LADDER.map(({ id }) => id)

const fillIdleOf = (saved: Saved): ProjectSettings['fillIdle'] => ({
  ...(saved.autopilot === false && { autopilot: false }),
  ...(saved.sprints === true && { sprints: true }),
})

const textOf = (value: unknown): string => (isText(value) ? value : '')

/** Somebody who edits the file may put a number in quotes, and a budget has to hold all the same. */
const numberOf = (value: unknown): number | undefined => {
  const number = isText(value) && value.trim() ? Number(value) : value
  return typeof number === 'number' && Number.isFinite(number) ? number : undefined
}

const textsOf = (value: unknown): readonly string[] => [value].flat().filter(isText)

const listOrNone = (value: unknown): readonly string[] | undefined => {
  const list = textsOf(value)
  return list.length ? list : undefined
}

const oneOf = <const T extends string>(choices: readonly T[], value: unknown): T | undefined =>
  choices.find(choice => choice === value)
