/**
 * Whether a step of a program other than Claude Code may run. It goes through the checks of Claude's steps, and then
 * the app does what Claude Code does by itself: it goes by the rules and by the agent's mode.
 */
import { randomUUID } from 'node:crypto'
import { RUN_CHECKS, SAFE_TOOLS, serverTool } from '../../../../shared/permissions/tools'
import { isText } from '../../../../shared/basics/shapes'
import { type PermissionOption, textOf } from '../../../runtimes/acp/protocol'
import { hasCommand } from '../../../steps/commandLine/commandText'
import { changesPlace } from '../../../steps/places/changedPaths'
import type { StepScene } from '../../../steps/scene'
import { ruleAgainst } from '../../../steps/toolRules'
import type { LiveAgent, TurnRecord } from '../../agents/liveAgent'
import type { Office } from '../../office'
import { modeLets } from '../../permissions/modeLets'
import type { JudgedStep } from '../../permissions/permissions'
import { judged, NOT_FOR_DRIVERS, withCommands } from '../../permissions/stepHooks'
import { deniedWhy } from '../../permissions/verdict'
import { type Action, actionOfCall, actionOfHook, refusedCall, type ToolUse } from './actions'
import { callOf } from './acpUpdates'
import type { OpenPrompt } from './liveAcp'

type Decision =
  | { readonly allow: true; readonly always?: boolean | undefined }
  /** The chat tells of it unless the person had the say. */
  | { readonly allow: false; readonly why: string; readonly byPerson?: true | undefined }

type Asking = {
  readonly turn: TurnRecord
  readonly open: OpenPrompt
  readonly signal: AbortSignal
  /** The program tells of every step, also of those that it wouldn't ask about. */
  readonly isEveryStep?: true
}

const ALLOW: Decision = { allow: true }

/** How long a request waits for the input that its program tells a moment later. */
const INPUT_MS = 3000
/** More deleted files than this are a risk of their own. */
const FEW_FILES = 10

export const acpPermissionMethods = {
  /** Answers a program's request with one of the options it offers; nothing cancels the request. */
  async acpPermission(
    this: Office,
    agent: LiveAgent,
    toolCall: Readonly<Record<string, unknown>>,
    options: readonly PermissionOption[],
  ): Promise<string | undefined> {
    const { turn } = agent
    const open = turn?.acp?.open
    if (!turn?.acp || !open) return undefined
    const call = callOf(turn, turn.acp, textOf(toolCall.toolCallId) || randomUUID(), { begins: true })
    open.madeCall = true
    call.tell(toolCall)
    call.isHeld = true
    await call.untilToldInput(INPUT_MS)
    const signal = AbortSignal.any([open.signal, call.ended])
    const decision = await this.decideStep(agent, actionOfCall(call), { turn, open, signal })
    if (open.signal.aborted) return undefined
    call.isHeld = !decision.allow
    if (!decision.allow) open.refusal = decision.why
    return optionFor(decision, options)
  },

  /** Answers Codex's hook with why a step mustn't run; nothing lets it. `gone` fires when the hook waits no longer. */
  async judgeHookedStep(
    this: Office,
    agent: LiveAgent,
    told: unknown,
    gone: AbortSignal,
  ): Promise<string | undefined> {
    const { turn } = agent
    const open = turn?.acp?.open
    if (!turn?.acp || !open) return OVER
    open.madeCall = true
    const action = actionOfHook(told, turn.cwd)
    const signal = AbortSignal.any([open.signal, gone])
    const decision = await this.decideStep(agent, action, { turn, open, signal, isEveryStep: true })
    if (signal.aborted) return OVER
    if (decision.allow) return undefined
    // Codex sends no update on a step that never began.
    this.takeAcpCall(agent, turn, turn.acp, refusedCall(action, decision.why))
    return decision.why
  },

  async decideStep(this: Office, agent: LiveAgent, action: Action, asking: Asking): Promise<Decision> {
    const { turn, open, signal } = asking
    const { changes = [] } = action
    if (signal.aborted) return { allow: false, why: OVER }
    open.undecided += 1
    const decision = await decide(this, agent, action, asking).finally(() => (open.undecided -= 1))
    if (signal.aborted) return { allow: false, why: OVER }
    if (decision.allow) {
      for (const path of changes) this.rememberOriginal(turn, path)
      return decision
    }
    for (const path of changes) this.forgetUnchanged(turn, path)
    if (!decision.byPerson && !agent.quiet) {
      this.flushAcpText(agent)
      this.addMessage(agent.info.id, { kind: 'note', tone: 'info', text: `Refused: ${decision.why}` })
    }
    return decision
  },
}

const OVER = "The turn is over, so this step didn't run."

const decide = async (office: Office, agent: LiveAgent, told: Action, asking: Asking): Promise<Decision> => {
  const { turn } = asking
  const judgedSteps = withoutPlaces(told.steps, office.sceneOf(agent, told.startsIn), turn.cwd)
  const action = { ...told, steps: await Promise.all(judgedSteps.map(step => withCommands(agent, step))) }
  const { callId, steps, shown, startsIn, server, changes = [], deletes = 0 } = action
  const ban = banOn(office, agent, action, turn)
  if (ban) return { allow: false, why: ban }
  const checks = steps.find(({ tool, input }) => tool === RUN_CHECKS && hasCommand(input))
  if (
    (server === 'workspace' && !checks) ||
    server === 'codenav' ||
    (server === 'office' && office.isLead(agent))
  )
    return ALLOW

  const mayAsk = office.liveMode(agent) !== 'dontAsk'
  const signal = mayAsk ? asking.signal : AbortSignal.abort()
  const unsettled: JudgedStep[] = []
  let mustAsk = deletes > FEW_FILES || steps.some(saysTooLittle)
  for (const step of steps) {
    const { verdict, scene } = await judged(office, agent, { ...step, callId, startsIn, signal }, turn)
    if (!scene) return { allow: false, why: verdict.why, byPerson: verdict.byPerson }
    if (verdict?.does === 'ask') mustAsk = true
    if (verdict?.does !== 'run') unsettled.push({ ...step, scene })
  }
  if (!unsettled.length) {
    // Only a site is settled by the checks, and nobody is asked about it twice.
    turn.allowedCalls.add(callId)
    return ALLOW
  }
  if (office.liveMode(agent) === 'bypassPermissions' || turn.allowedCalls.has(callId)) return ALLOW
  const asker = { isRead: action.isRead, isEveryStep: asking.isEveryStep }
  if (!mustAsk && unsettled.every(step => modeLets(office, agent, step, asker))) return ALLOW
  if (!mayAsk)
    return { allow: false, why: "This step needs the user's OK, and this agent is set not to ask." }

  const why = await office.whyAsked(agent, unsettled)
  const many = deletes > FEW_FILES && !why.risk && ({ risk: 'delete', target: `${deletes} files` } as const)
  // Until they say yes, the files are the person's: they may edit them meanwhile.
  for (const path of changes) office.forgetUnchanged(turn, path)
  office.settleAtStake(turn, callId)
  const options = { signal, callId, startsIn, why: { ...why, ...many } }
  const { tool, input } = checks ?? shown
  const { allow, always } = await office.askPermissionFull(agent, tool, input, options)
  if (!allow) return { allow: false, why: deniedWhy(turn), byPerson: true }
  for (const step of steps.filter(({ input }) => hasCommand(input)))
    office.keepAtStake(turn, callId, step.input, office.sceneOf(agent, startsIn))
  turn.allowedCalls.add(callId)
  return { allow, always }
}

/**
 * Programs name the places that a command touches. One that it changes is asked about as that, not as something to read, and
 * the turn's folder, as the place where it runs, adds nothing to it.
 */
const withoutPlaces = (steps: readonly ToolUse[], scene: StepScene, folder: string): readonly ToolUse[] => {
  const commands = steps.filter(({ input }) => hasCommand(input))
  const isChanged = (place: unknown) =>
    isText(place) &&
    commands.some(({ input }) => scene.allowance.within(() => changesPlace(place, input, scene), false))
  const adds = ({ tool, input: { file_path: place } }: ToolUse) =>
    tool !== 'Read' || !((place === folder && steps.length > 1) || isChanged(place))
  return steps.filter(adds)
}

/** What no mode and no answer allows. */
const banOn = (office: Office, agent: LiveAgent, action: Action, turn: TurnRecord): string | undefined => {
  const against = (rules: readonly string[]): string | undefined =>
    action.steps
      .map(({ tool, input }) => ruleAgainst(rules, tool, input, office.sceneOf(agent, action.startsIn)))
      .find(Boolean)
  const rules = office.neverAllowed()
  const rule = rules.length ? against(rules) : undefined
  if (rule) return `The rule “${rule}” never allows this step.`
  if (turn.driver && against(NOT_FOR_DRIVERS))
    return "A teammate who drives this agent can't have it use the web."
  if (!action.changes) return undefined
  if (turn.cardId) return "A review doesn't edit any files."
  return office.liveMode(agent) === 'plan' ? "While it plans, an agent doesn't edit any files." : undefined
}

/** An edit without a file, or a step in the browser without its input, could be anything. */
const saysTooLittle = ({ tool, input }: ToolUse): boolean =>
  tool === 'Edit'
    ? !input.file_path
    : serverTool(tool)?.server === 'browser' && !SAFE_TOOLS.includes(tool) && !Object.keys(input).length

const optionFor = (decision: Decision, options: readonly PermissionOption[]): string | undefined => {
  const kinds = decision.allow
    ? [...(decision.always ? ['allow_always'] : []), 'allow_once', 'allow']
    : ['reject_once', 'reject']
  return kinds.map(wanted => options.find(({ kind }) => kind.startsWith(wanted))).find(Boolean)?.optionId
}
