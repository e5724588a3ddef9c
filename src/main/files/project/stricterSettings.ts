/** Which settings count when a project's file changes on disk, or two people have changed it apart. */
import type { ProjectSettings } from '../../../shared/app/projectSettings'
import type { PermissionMode } from '../../../shared/permissions/permissions'

/** How much each mode lets an agent do. */
export const MODE_RANK: Readonly<Record<PermissionMode, number>> = {
  bypassPermissions: 4,
  auto: 3,
  acceptEdits: 2,
  default: 1,
  dontAsk: 1,
  plan: 0,
}

/**
 * Settings that changed on disk while their project is open. Agents can write that file too, so what would have them
 * run, reach or spend more, or be looked at less, stays as it is `now` until the person reloads the team or opens the
 * project. So does the way in which work lands, on which cards under way rely.
 */
export const withoutLooser = (found: ProjectSettings, now: ProjectSettings): ProjectSettings => {
  const stricter = <Value>(
    of: (settings: ProjectSettings) => Value,
    looseness: (value: Value) => number,
  ): Value => (looseness(of(found)) > looseness(of(now)) ? of(now) : of(found))
  const onlyIfBoth = (of: (settings: ProjectSettings) => boolean): boolean => of(found) && of(now)
  const inBoth = (of: (settings: ProjectSettings) => readonly string[] | undefined): readonly string[] =>
    of(found)?.filter(entry => of(now)?.includes(entry)) ?? []
  const readFolders = inBoth(it => it.readFolders)
  return {
    ...found,
    autoApproveTasks: onlyIfBoth(it => it.autoApproveTasks),
    defaults: {
      ...found.defaults,
      permissionMode: stricter(
        it => it.defaults.permissionMode,
        mode => MODE_RANK[mode ?? 'acceptEdits'],
      ),
    },
    docSharing: stricter(it => it.docSharing, placeIn('private', 'workspace')),

    isolation: now.isolation,
    landing: now.landing,
    workBranch: now.workBranch,
    worktreeSetup: found.worktreeSetup && now.worktreeSetup,
    checks: { ...found.checks, command: now.checks.command, auto: found.checks.auto || now.checks.auto },
    dev: { ...found.dev, command: found.dev.command && now.dev.command },
    reviewMode: stricter(it => it.reviewMode, placeIn('agent+human', 'agent', 'off')),
    checkIn: now.checkIn,

    budget: {
      perTaskUsd: stricter(it => it.budget.perTaskUsd, capOf),
      dailyUsd: stricter(it => it.budget.dailyUsd, capOf),
    },
    autopilotNeeds: stricter(it => it.autopilotNeeds, placeIn(undefined, 'decide')),
    autopilotCheckpoints: stricter(it => it.autopilotCheckpoints, placeIn('card', undefined, 'none')),

    allowRules: inBoth(it => it.allowRules),
    denyRules: [...new Set([...found.denyRules, ...now.denyRules])],
    userClaudeConfig: now.userClaudeConfig,
    readFolders: readFolders.length ? readFolders : undefined,
    browserAllowedDomains: inBoth(it => it.browserAllowedDomains),
    browserUnrestricted: onlyIfBoth(it => it.browserUnrestricted),
  }
}

/** This side's settings of a merge conflict, held to what the other side forbids, asks about and spends at most. */
export const heldToBoth = (mine: ProjectSettings, theirs: ProjectSettings): ProjectSettings => {
  const { isolation, landing, workBranch, worktreeSetup, checks, dev, checkIn, userClaudeConfig } = mine
  const strict = withoutLooser(mine, theirs)
  return {
    ...strict,
    isolation,
    landing,
    workBranch,
    worktreeSetup,
    checks: { ...strict.checks, command: checks.command },
    dev,
    checkIn,
    userClaudeConfig: userClaudeConfig && theirs.userClaudeConfig,
  }
}

/** The choices of a setting, the strictest first. */
const placeIn =
  (...choices: readonly (string | undefined)[]) =>
  (choice: string | undefined): number =>
    choices.indexOf(choice)

/** A budget of nothing is none. */
const capOf = (usd: number | undefined): number => usd || Infinity
