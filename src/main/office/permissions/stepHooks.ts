/** How Claude Code has each step of a turn judged before it runs: by one hook, and by its question for permission. */
import { dirname, resolve } from 'node:path'
import { setImmediate as nextRound } from 'node:timers/promises'
import type {
  CanUseTool,
  HookCallback,
  Options,
  PreToolUseHookSpecificOutput,
} from '@anthropic-ai/claude-agent-sdk'
import { assertNever } from '../../../shared/basics/assertNever'
import { isRecord } from '../../../shared/basics/shapes'
import { answeredInput, ASK_USER_SKIPPED, ASK_USER_TOOL, readQuestions } from '../../../shared/chat/askUser'
import { APP_DATA_HINT, ENDED_SOON_HINT } from '../../../shared/chat/turnNotes'
import { onlineHosts } from '../../../shared/permissions/connections'
import { PERMISSION_MODES } from '../../../shared/permissions/permissions'
import { RUN_CHECKS, WRITE_TOOLS } from '../../../shared/permissions/tools'
import { urlHost } from '../../../shared/permissions/webHosts'
import { checkCommands } from '../../checks/commandLines'
import { CHECK_STEPS } from '../../checks/stepResult'
import { textInFolder } from '../../files/inFolder'
import { hasCommand } from '../../steps/commandLine/commandText'
import { commandsOf } from '../../steps/commandsOf'
import { isConnectionsFile } from '../../steps/connectionsFile'
import { readsAppData } from '../../steps/places/appDataReads'
import type { StepScene } from '../../steps/scene'
import { writtenFile } from '../../steps/stepRisk'
import type { LiveAgent, TurnRecord } from '../agents/liveAgent'
import type { Office } from '../office'
import { modeLets, onlyReadsGitHub } from './modeLets'
import type { JudgedStep, Why } from './permissions'
import {
  changesThings,
  deniedWhy,
  type Judgement,
  type Refusal,
  refuse,
  type Step,
  type Verdict,
  verdictOn,
} from './verdict'

/**
 * How long the hook may take, in seconds: it waits for the person. Claude Code would give up on it after 10 minutes
 * and go by a "no" that nobody gave.
 */
const HOOK_SECONDS = 86_400

const QUESTIONS_UNANSWERED =
  "Nobody was there to answer these questions. Carry on with what doesn't depend on them. If you still need to know, ask in plain words in the chat."

/** A teammate who drives an agent doesn't get at the person's browser, or at the web from their computer. */
export const NOT_FOR_DRIVERS: readonly string[] = ['WebFetch', 'mcp__browser__*']

/**
 * Has every step of a turn judged before it runs, and the person asked where that is needed. Once steps have come back, the
 * model is asked again only if the turn goes on.
 */
export const stepChecks = (
  office: Office,
  agent: LiveAgent,
  turn: TurnRecord,
): Pick<Options, 'hooks' | 'canUseTool'> => {
  const stopped = agent.abort?.signal
  const untilStopped = (signal: AbortSignal) => (stopped ? AbortSignal.any([signal, stopped]) : signal)

  /** What only the hook knows of a call, by its id: the folder that the shell is in, and why the step needs the person. */
  const told = new Map<string, { readonly startsIn: string; readonly why?: Why | undefined }>()

  const judge: HookCallback = async (call, _, { signal }) => {
    if (call.hook_event_name !== 'PreToolUse') return {}
    const { tool_name: tool, tool_input, tool_use_id: callId, permission_mode: mode, cwd: startsIn } = call
    const input = isRecord(tool_input) ? tool_input : {}
    const given = { tool, input, callId, startsIn, signal: untilStopped(signal) }
    const step = await withCommands(agent, given)
    const { verdict, scene } = await judged(office, agent, step, turn)
    told.set(callId, { startsIn, why: verdict?.does === 'ask' ? verdict.why : undefined })
    const output = verdict
      ? answerOf(verdict)
      : scene && unknownToClaude(office, agent, { ...step, scene }, mode)
    return output ? { hookSpecificOutput: { hookEventName: 'PreToolUse', ...output } } : {}
  }

  /** Once a turn is to end, its model isn't asked again: that call would be paid for, and be in no total. */
  const goesOn: HookCallback = async () => {
    // What the steps brought is read in this round of the engine's loop, and may end the turn in the next.
    await nextRound()
    await nextRound()
    return { continue: !stopped?.aborted }
  }

  const canUseTool: CanUseTool = async (tool, input, { signal, toolUseID: callId, blockedPath: outside }) => {
    // Whatever the hook hasn't seen is the person's to decide.
    const { startsIn, why } = told.get(callId) ?? { why: {} }
    const step = { tool, input, callId, startsIn, signal: untilStopped(signal) }
    if (tool === ASK_USER_TOOL) return answerQuestions(office, agent, step)
    return (await isAllowed(office, agent, await withCommands(agent, step), { why, outside }))
      ? { behavior: 'allow', updatedInput: input }
      : deny(deniedWhy(turn))
  }

  return {
    hooks: {
      PreToolUse: [{ hooks: [judge], timeout: HOOK_SECONDS }],
      PostToolBatch: [{ hooks: [goesOn] }],
    },
    canUseTool,
  }
}

/**
 * A step as the checks judge it. The app's own tool for the project's checks runs commands, so it counts as these; what
 * the agent says they are doesn't.
 */
export const withCommands = async <Given extends Pick<Step, 'tool' | 'input'>>(
  { turn, config }: LiveAgent,
  step: Given,
): Promise<Given> => {
  if (step.tool !== RUN_CHECKS) return step
  const { only } = step.input
  const steps = CHECK_STEPS.filter(each => Array.isArray(only) && only.includes(each))
  const lines = await checkCommands(turn?.cwd ?? config.cwd, steps)
  const { command: _, ...input } = step.input
  return { ...step, input: lines.length ? { ...input, command: lines.join('\n') } : input }
}

type Judged =
  | { readonly verdict: Refusal; readonly scene?: undefined }
  | {
      readonly verdict: Exclude<Verdict, Refusal> | undefined
      /** Where it was judged. */
      readonly scene: StepScene
    }

/** The verdict on a step. Unless it is refused, Undo gets its copies. A step that can't be judged doesn't run. */
export const judged = async (
  office: Office,
  agent: LiveAgent,
  step: Step,
  turn: TurnRecord,
): Promise<Judged> => {
  try {
    const judgement: Judgement = { turn, scene: office.sceneOf(agent, step.startsIn) }
    const verdict = await verdictOn(office, agent, step, judgement)
    if (verdict?.does === 'refuse') return { verdict }
    const { scene } = judgement
    // What is at stake counts however much there was to judge.
    keepCopies(office, turn, step, scene.allowance.isSpent ? office.sceneOf(agent, step.startsIn) : scene)
    return { verdict, scene }
  } catch (error) {
    console.error(`A step of ${agent.info.name} couldn't be checked`, error)
    return { verdict: refuse("This step couldn't be checked, so it didn't run.") }
  }
}

/** Keeps a copy of each file that a step may change, for undoing the turn. */
const keepCopies = (office: Office, turn: TurnRecord, { tool, input, callId }: Step, scene: StepScene) => {
  if (hasCommand(input)) office.keepAtStake(turn, callId, input, scene)
  const file = WRITE_TOOLS.has(tool) && writtenFile(input)
  if (!file) return
  try {
    office.rememberOriginal(turn, resolve(scene.folder, file))
  } catch (error) {
    console.error("Couldn't keep a copy for undo", error)
  }
}

type HookAnswer = Omit<PreToolUseHookSpecificOutput, 'hookEventName'>

const answerOf = (verdict: Verdict): HookAnswer => {
  switch (verdict.does) {
    case 'run':
      return { permissionDecision: 'allow', permissionDecisionReason: verdict.why }
    case 'ask':
      return { permissionDecision: 'ask' }
    case 'refuse':
      return { permissionDecision: 'deny', permissionDecisionReason: verdict.why }
    default:
      return assertNever(verdict)
  }
}

/** Claude Code goes by the mode and the rules itself, but for what it can't know. Its helpers may have modes of their own. */
const unknownToClaude = (
  office: Office,
  agent: LiveAgent,
  step: Step & JudgedStep,
  mode: string | undefined,
): HookAnswer | undefined => {
  const { tool, input, scene } = step
  const isLoose = PERMISSION_MODES.some(known => known === mode && office.capMode(known) !== known)
  if (isLoose && changesThings(tool, input, scene)) return { permissionDecision: 'ask' }
  if (!hasCommand(input)) return undefined
  if (tool === RUN_CHECKS)
    return { permissionDecision: modeLets(office, agent, step, { isClaude: true }) ? 'allow' : 'ask' }
  // There are better ways to the app's data than a shell.
  const folders = [office.dataDir, dirname(office.stateFile)]
  if (scene.allowance.within(() => readsAppData(commandsOf(input, scene), folders), false))
    return { additionalContext: APP_DATA_HINT }
  // It doesn't know which commands of gh only read, and asks about each. The person's own rules still count.
  if (onlyReadsGitHub(input, scene)) return { permissionDecision: 'allow' }
  const isInChat = !agent.turn?.taskId && !agent.turn?.cardId
  return isInChat && input.run_in_background === true ? { additionalContext: ENDED_SOON_HINT } : undefined
}

type Asked = {
  /** Why the step needs the person, if the verdict says so. */
  readonly why: Why | undefined
  /** The place outside the turn's folder for which Claude Code asks. */
  readonly outside: string | undefined
}

/** Whether a step that Claude Code asks about may run. */
const isAllowed = async (
  office: Office,
  agent: LiveAgent,
  step: Step,
  { why, outside }: Asked,
): Promise<boolean> => {
  const { tool, input, startsIn } = step
  if (urlHost(tool, input)) return true // The hook has decided on the site.
  if (connectsOnline(office, agent, step)) return true
  if (why) return askPerson(office, agent, step, why)
  const judgedStep = { tool, input, scene: office.sceneOf(agent, startsIn) }
  return (
    modeLets(office, agent, judgedStep, { isClaude: true, outside }) ||
    askPerson(office, agent, step, await office.whyAsked(agent, [judgedStep]))
  )
}

/** A file that a step waits to write is the person's until they say yes: they may edit it meanwhile, or refuse. */
const askPerson = async (
  office: Office,
  agent: LiveAgent,
  { tool, input, ...given }: Step,
  why: Why,
): Promise<boolean> => {
  const { turn } = agent
  const options = { ...given, why }
  const file = WRITE_TOOLS.has(tool) && writtenFile(input)
  if (!turn) return office.askPermission(agent, tool, input, options)
  if (!file) {
    office.settleAtStake(turn, options.callId)
    const isAllowed = await office.askPermission(agent, tool, input, options)
    if (isAllowed && hasCommand(input))
      office.keepAtStake(turn, options.callId, input, office.sceneOf(agent, options.startsIn))
    return isAllowed
  }
  const path = resolve(office.sceneOf(agent, options.startsIn).folder, file)
  office.forgetUnchanged(turn, path)
  const isAllowed = await office.askPermission(agent, tool, input, options)
  if (isAllowed) office.rememberOriginal(turn, path)
  return isAllowed
}

/**
 * The app's own agents connect services on the web for the person, who has asked them to. A text that an agent has read may
 * ask for it too, so the person is asked about an address that isn't from them.
 */
const connectsOnline = (office: Office, { config }: LiveAgent, { tool, input }: Step) => {
  const { folder } = office
  if (!config.builtIn || tool !== 'Write' || !isConnectionsFile(folder, input.file_path)) return false
  const before = onlineHosts(textInFolder(folder, '.mcp.json', LARGEST_LIST)) ?? []
  return onlineHosts(input.content)?.every(host => before.includes(host) || office.personWrote(host)) ?? false
}

const LARGEST_LIST = 1_000_000

const deny = (message: string) => ({ behavior: 'deny', message }) as const

/** Gets an agent's questions answered: by the manager where it can, or else by the person. */
const answerQuestions = async (
  office: Office,
  agent: LiveAgent,
  { tool, input, ...options }: Step,
): ReturnType<CanUseTool> => {
  const questions = readQuestions(input)
  const { answers, suggest } = questions ? await office.managerFirstChoices(agent, questions) : {}
  const answer = answers
    ? { allow: true, answers }
    : await office.askPermissionFull(agent, tool, input, { ...options, suggest })
  return answer.allow && answer.answers
    ? { behavior: 'allow', updatedInput: answeredInput(input, answer.answers) }
    : deny(agent.turn?.unanswered ? QUESTIONS_UNANSWERED : ASK_USER_SKIPPED)
}
