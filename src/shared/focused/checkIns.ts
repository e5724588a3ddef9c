/** The two questions by which an owner sets how the team works, and the settings that each answer stands for. */
import type { ProjectSettings } from '../app/projectSettings'
import { SYSTEM } from '../app/systemWords'
import type { PermissionMode } from '../permissions/permissions'
import type { CheckpointMode } from '../planning/autopilot'

type Answer<Id> = { readonly id: Id; readonly label: string; readonly hint: string }

/**
 * The setting may be absent, while this type stands for an answer that was given.
 */
export type CheckIn = NonNullable<ProjectSettings['checkIn']>

/** "How often should the team check in with you?" */
export const CHECK_INS: readonly Answer<CheckIn>[] = [
  {
    id: 'stuck',
    label: 'Only when stuck',
    hint: "The team works on its own and only asks when it can't go on.",
  },
  {
    id: 'goal',
    label: 'After each part of the plan',
    hint: 'The team stops when a part of the plan is finished so you can look before it goes on.',
  },
  {
    id: 'live',
    label: 'Before anything goes live',
    hint: 'You approve every finished piece of work before it counts as done.',
  },
]

type CheckInSettings = Pick<ProjectSettings, 'reviewMode' | 'autoApproveTasks'> & {
  readonly autopilotNeeds: 'ask'
  readonly checkpointMode: CheckpointMode
}

/**
 * Only "live" asks for a human review and turns automatic approval off, and only "goal" sets
 * checkpoints by phase. "stuck" therefore gives "agent", true and "none".
 */
export const checkInSettings = (answer: CheckIn): CheckInSettings => ({
  reviewMode: answer === 'live' ? 'agent+human' : 'agent',
  autoApproveTasks: answer !== 'live',
  autopilotNeeds: 'ask',
  checkpointMode: answer === 'goal' ? 'phase' : 'none',
})

/** Settings that were changed in the Advanced view count as the closest answer. */
export const checkInOf = (
  { checkIn, reviewMode }: Pick<ProjectSettings, 'checkIn' | 'reviewMode'>,
  checkpointMode: CheckpointMode = 'phase',
): CheckIn => {
  // The stored answer holds as long as its review mode is still the one in use. A stored "live"
  // beside the mode "agent" is out of date and falls through to the lines below; the checkpoint
  // mode isn't compared here.
  if (checkIn && checkInSettings(checkIn).reviewMode === reviewMode) return checkIn
  if (reviewMode === 'agent+human') return 'live'
  // Without a checkpoint mode the default "phase" applies, so the answer is "goal"; another mode
  // gives "stuck".
  return checkpointMode === 'phase' ? 'goal' : 'stuck'
}

type Freedom = 'ask' | 'decide' | 'anything'

/** "How much can the team do without asking you?" */
export const FREEDOMS: readonly Answer<Freedom>[] = [
  {
    id: 'ask',
    label: 'Ask me first',
    hint: `The team does the everyday work in the business's folder on its own and asks you before anything outside it, like installing a tool, sending something or signing in. To be asked about every step, turn on “Ask me before my team runs steps on this ${SYSTEM.computer}” in your profile menu.`,
  },
  {
    id: 'decide',
    label: 'Decide for me',
    hint: 'A safety check says yes to the usual things and only asks you about anything risky.',
  },
  {
    id: 'anything',
    label: 'Do whatever it takes',
    hint: 'The team never asks, websites included. Fastest, but nothing stops a mistake before it happens.',
  },
]

/**
 * "ask" stands for having no permission mode at all. Both functions below rely on that: one leaves
 * the key out, the other finds "ask" when it is absent.
 */
const FREEDOM_MODE: Readonly<Record<Freedom, PermissionMode | undefined>> = {
  ask: undefined,
  decide: 'auto',
  anything: 'bypassPermissions',
}

/**
 * The former permission mode is taken out of the defaults before the new one goes in. Otherwise
 * "ask", which adds none, would leave an earlier "auto" in force. The other defaults are carried
 * over.
 */
export const freedomSettings = (
  answer: Freedom,
  { defaults: { permissionMode: _before, ...others } }: Pick<ProjectSettings, 'defaults'>,
): Pick<ProjectSettings, 'defaults' | 'browserUnrestricted'> => {
  const permissionMode = FREEDOM_MODE[answer]
  // The browser setting is written for all three answers, so going from "anything" to another one
  // sets it back to false.
  return {
    defaults: { ...others, ...(permissionMode && { permissionMode }) },
    browserUnrestricted: answer === 'anything',
  }
}

/**
 * Reads back what freedomSettings wrote, from the defaults alone. A permission mode that belongs
 * to none of the answers counts as "ask".
 */
export const freedomOf = ({ defaults }: Pick<ProjectSettings, 'defaults'>): Freedom =>
  FREEDOMS.find(({ id }) => FREEDOM_MODE[id] === defaults.permissionMode)?.id ?? 'ask'
