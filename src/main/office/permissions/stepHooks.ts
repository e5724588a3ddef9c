/** How Claude Code has each step of a turn judged before it runs: by one hook, and by its question for permission. */
import { basename, dirname, resolve } from 'node:path'
import { setImmediate as nextRound } from 'node:timers/promises'
import type {
  CanUseTool,
  HookCallback,
  Options,
  PreToolUseHookSpecificOutput,
} from '@anthropic-ai/claude-agent-sdk'
import { CLAUDE } from '../../../shared/accounts/plans'
import { isRecord, isText } from '../../../shared/basics/shapes'
import { answeredInput, ASK_USER_SKIPPED, ASK_USER_TOOL, readQuestions } from '../../../shared/chat/askUser'
import { APP_DATA_HINT } from '../../../shared/chat/turnNotes'
import { onlineHosts } from '../../../shared/permissions/connections'
import { PERMISSION_MODES } from '../../../shared/permissions/permissions'
import { RUN_CHECKS, WRITE_TOOLS } from '../../../shared/permissions/tools'
import { urlHost, visitsWeb } from '../../../shared/permissions/webHosts'
import { appView } from '../../basics/appView'
import { checkCommands } from '../../checks/commandLines'
import { CHECK_STEPS } from '../../checks/stepResult'
import { textInFolder } from '../../files/inFolder'
import { isWithin } from '../../files/isWithin'
import { readsAppData } from '../../steps/places/appDataReads'
import { hasCommand } from '../../steps/commandLine/commandText'
import { commandsOf } from '../../steps/commandsOf'
import { isConnectionsFile } from '../../steps/connectionsFile'
import { wholePath } from '../../steps/places/places'
import { readOnlyCommand } from '../../steps/readOnlyCommand'
import { REFUSED_MESSAGE } from '../../steps/places/privatePlaces'
import type { ReadVerdict } from '../../steps/places/readPlaces'
import { RUNS_NEW } from '../../steps/lineFiles'
import { PROTECTED_MESSAGE } from '../../steps/places/protectedPaths'
import type { StepScene } from '../../steps/scene'
import { writtenFile } from '../../steps/stepRisk'
import { othersScratch } from '../../steps/scratchFiles'
import { usesStashes } from '../../steps/stashes'
import { allowedByRules, ruleAgainst } from '../../steps/toolRules'
import { spendOnAddress } from '../../steps/webRequest'
import type { LiveAgent, TurnRecord } from '../agents/liveAgent'
import type { Office } from '../office'

/**
 * How long the hook may take, in seconds: it waits for the person. Claude Code would give up on it after 10 minutes
 * and go by a "no" that nobody gave.
 */
const HOOK_SECONDS = 86_400

/** One call of a tool, before it runs. */
type Step = {
  readonly tool: string
  readonly input: Readonly<Record<string, unknown>>
  readonly callId: string
  /** The folder that the shell is in: it stays where a "cd" of an earlier step left it. */
  readonly startsIn: string | undefined
  /** The mode that Claude Code takes it in: its helpers may have modes of their own. */
  readonly mode?: string | undefined
  /** The place outside the turn's folder for which Claude Code asks about the step. */
  readonly outside?: string | undefined
  /** Fires when the turn is stopped, or Claude Code no longer waits for the step. */
  readonly signal: AbortSignal
}

type Verdict = Omit<PreToolUseHookSpecificOutput, 'hookEventName'> & {
  /** The person refused the step, or is asked about it on its card. */
  readonly byPerson?: true
}

const DENIED = 'The user denied this action.'
const UNANSWERED =
  "Nobody was there to allow this step, so it didn't run. Carry on without it, and say in the end what you couldn't do."
const QUESTIONS_UNANSWERED =
  "Nobody was there to answer these questions. Carry on with what doesn't depend on them. If you still need to know, ask in plain words in the chat."

/** What an agent hears of a step that the person didn't allow. */
export const deniedWhy = ({ unanswered }: TurnRecord, why = DENIED): string => (unanswered ? UNANSWERED : why)

/** A teammate who drives an agent doesn't get at the person's browser, or at the web from their computer. */
export const NOT_FOR_DRIVERS: readonly string[] = ['WebFetch', 'mcp__browser__*']

/** What the checks of one step work with. */
type Judgement = { readonly turn: TurnRecord; scene: StepScene }

/** Gives nothing when the next check should look at the step. */
type Check = (
  office: Office,
  agent: LiveAgent,
  step: Step,
  judgement: Judgement,
) => Verdict | undefined | Promise<Verdict | undefined>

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

  /** By the call's id. Only the hook is told. */
  const folders = new Map<string, string>()

  const judge: HookCallback = async (call, _, { signal }) => {
    if (call.hook_event_name !== 'PreToolUse') return {}
    const { tool_name: tool, tool_input, tool_use_id: callId, permission_mode: mode } = call
    const input = isRecord(tool_input) ? tool_input : {}
    folders.set(callId, call.cwd)
    const given = { tool, input, callId, startsIn: call.cwd, mode, signal: untilStopped(signal) }
    const step = await withCommands(agent, given)
    const verdict = await judged(office, agent, step, turn)
    if (!verdict) return {}
    const { byPerson: _byPerson, ...output } = verdict
    return { hookSpecificOutput: { hookEventName: 'PreToolUse', ...output } }
  }

  /** Once a turn is to end, its model isn't asked again: that call would be paid for, and be in no total. */
  const goesOn: HookCallback = async () => {
    // What the steps brought is read in this round of the engine's loop, and may end the turn in the next.
    await nextRound()
    await nextRound()
    return { continue: !stopped?.aborted }
  }

  const canUseTool: CanUseTool = async (tool, input, { signal, toolUseID: callId, blockedPath: outside }) => {
    const step = { tool, input, callId, startsIn: folders.get(callId), outside, signal: untilStopped(signal) }
    if (tool === ASK_USER_TOOL) return answerQuestions(office, agent, step)
    return (await isAllowed(office, agent, await withCommands(agent, step)))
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

/** The verdict of the first check that has one. A step that can't be judged doesn't run. */
export const judged = async (
  office: Office,
  agent: LiveAgent,
  step: Step,
  turn: TurnRecord,
): Promise<Verdict | undefined> => {
  try {
    const judgement = { turn, scene: office.sceneOf(agent, step.startsIn) }
    for (const check of CHECKS) {
      const verdict = await check(office, agent, step, judgement)
      if (verdict) return verdict
    }
    return undefined
  } catch (error) {
    console.error(`A step of ${agent.info.name} couldn't be checked`, error)
    return refuse("This step couldn't be checked, so it didn't run.")
  }
}

const refuse = (permissionDecisionReason: string): Verdict => ({
  permissionDecision: 'deny',
  permissionDecisionReason,
})

const refuseForPerson = (why: string): Verdict => ({ ...refuse(why), byPerson: true })

const TOO_MUCH = refuse(
  "This step is too long or too tangled to be checked, so it didn't run. Do the same in smaller, plainer steps.",
)

/** What is written where a renamed folder was would tear the project in two. */
const folder: Check = async (office, agent, _, { turn }) => {
  if (turn.runner || office.hasFolder()) return undefined
  await office.endWithoutFolder(agent)
  return refuse("The project's folder was moved, so this step didn't run. The work goes on once it is found.")
}

/** A step that can't be read through might reach what is closed. The agent can help that, and the person can't. */
const size: Check = (_office, _agent, { tool, input }, { scene }) =>
  scene.allowance.within(() => {
    commandsOf(input, scene)
    if (WRITE_TOOLS.has(tool)) wholePath(writtenFile(input), scene)
    if (visitsWeb(tool) && isText(input.url)) spendOnAddress(input.url, scene.allowance)
    return undefined
  }, TOO_MUCH)

/** So might one that names too many places to look at them all. */
const refuseToRead = ({ allowance }: StepScene, why: string) => (allowance.isSpent ? TOO_MUCH : refuse(why))

/** Agents write to the helpers that they have started themselves, and to nobody else on this computer. */
const messages: Check = (_, agent, { tool, input: { name, to } }) => {
  if (/^(?:Agent|Task)$/.test(tool) && isText(name)) agent.helpers = new Set([...(agent.helpers ?? []), name])
  if (tool !== 'SendMessage' || !isText(to)) return undefined
  return agent.helpers?.has(to) || HELPER.test(to) ? undefined : NOT_YOURS
}

/** The ids of helpers, and what these call the one who started them. */
const HELPER = /^(?:main|a[\da-f]{16})$/

const NOT_YOURS = refuse(
  'You can only write to helpers that you have started yourself. For the rest of the team, use the board and its tools.',
)

/** The app's own files are closed to every agent. */
const appFiles: Check = (office, _, { tool, input }, { scene }) =>
  office.readsAppFiles(tool, input, scene) ? refuseToRead(scene, PROTECTED_MESSAGE) : undefined

/** So are the owner's private stores; about each other folder outside the business the owner is asked. */
const reads: Check = (office, agent, step, judgement) =>
  readsOnlyAllowed(office, agent, step, judgement, () =>
    office.readCheck(step.tool, step.input, judgement.scene),
  )

/** Has the owner asked about one folder after another that stands in the way of a step, as a look at it says. */
const readsOnlyAllowed = async (
  office: Office,
  agent: LiveAgent,
  { tool, input, ...options }: Step,
  judgement: Judgement,
  look: () => ReadVerdict | undefined,
): Promise<Verdict | undefined> => {
  const passed = new Set<string>()
  for (;;) {
    const verdict = look()
    if (!verdict) return undefined
    if ('refused' in verdict) return refuseToRead(judgement.scene, REFUSED_MESSAGE)
    const folder = verdict.ask
    // A folder comes up again when the step as a whole is allowed, by the mode or for this once.
    if (passed.has(folder)) return undefined
    if (!(await office.readAllowed(agent, tool, input, folder, options)))
      return refuseFolder(folder, judgement)
    passed.add(folder)
    // Files and links may have changed while the step waited.
    judgement.scene = office.sceneOf(agent, options.startsIn)
  }
}

const refuseFolder = (folder: string, { turn }: Judgement) => {
  const why = `The owner didn't allow reading files in ${folder}. Carry on without them, or ask the owner to put what you need in the business's folder.`
  return refuseForPerson(deniedWhy(turn, why))
}

/** An owner's clients have nothing to do with one another, and their teams work side by side. */
const scratch: Check = (office, _, { tool, input }, { scene, turn }) => {
  if (turn.runner || appView() !== 'simple') return undefined
  const file = scene.allowance.within(() => othersScratch(tool, input, office.projectId, scene), undefined)
  return file === undefined
    ? undefined
    : refuse(
        `Another business's team is using ${file}, so this step didn't run. Give your temporary files names of their own, such as with “${office.projectId}” in them.`,
      )
}

/** A folder from elsewhere runs nothing of its own until the person trusts it, and no stranger's work comes in unasked. */
const brought: Check = async (office, agent, { tool, input, ...options }, { scene, turn }) => {
  if (turn.runner) return undefined
  const folder = await office.heldFolder(input, scene)
  if (folder !== undefined && !(await office.mayRunBrought(agent, tool, input, folder, options)))
    return refuseForPerson(deniedWhy(turn, BROUGHT_MESSAGE))
  return (await office.mayFetchPulls(agent, tool, input, scene, options))
    ? undefined
    : refuseForPerson(deniedWhy(turn, NOT_FETCHED))
}

const BROUGHT_MESSAGE =
  'This folder came from elsewhere, and the user hasn\'t said that they trust it, so nothing runs there. You can read and edit files. If you need more, say so in the end: they can trust the folder in the project\'s menu ("Trust this folder…").'

const NOT_FETCHED =
  "The user didn't allow bringing in this pull request: it comes from a fork, and programs could start that came with it. You can read it with `gh pr view` and `gh pr diff`."

/** A card's agent often works while nobody watches. */
const destructive: Check = async (office, agent, { tool, input, callId }, { scene }) => {
  const place = agent.turn?.taskId && (await office.pushPlace(agent, input, scene))
  const reason = office.destructive(agent, tool, input, callId, scene, place)
  return reason
    ? refuseForPerson(`This needs the user's OK (it ${reason}); the card waits for them.`)
    : undefined
}

/** Another agent, or the person, may have put their work aside at the same moment. */
const stashes: Check = (office, _, { input }, { scene, turn }) =>
  office.isInCheckout(turn.cwd) && usesStashes(input, scene) ? refuse(NO_STASHES) : undefined

const NO_STASHES =
  "Nothing was stashed or taken back: all checkouts of this repository share one list of stashes, so this would mix your work with the user's and other agents'. Commit on your branch instead. To see how things were before, run `git switch --detach` with an earlier commit, and then go back to your branch. It lands as one commit, however many you make."

/** It would lose its folder once the card lands. Only Claude Code has another way to start it, for which the turn waits. */
const runsOn: Check = (office, _, { tool, input }, { scene, turn }) => {
  if (tool !== 'Bash' || !turn.taskId || turn.runtime !== CLAUDE || !office.isInCheckout(turn.cwd))
    return undefined
  const isApart = commandsOf(input, scene).some(({ words }) =>
    /^(?:nohup|setsid)$/.test(words.find(word => !/^\w+=/.test(word)) ?? ''),
  )
  return isApart || /[^&]&\s*$/.test(String(input.command)) ? refuse(RUNS_ON) : undefined
}

const RUNS_ON =
  "This would run on by itself and end with the card, so it didn't start. Start it with run_in_background, without nohup and &: your turn then waits for it, however long it takes."

/** What a command may not read, a program may not read for it. That takes the programs' text, so it comes late. */
const programs: Check = (office, agent, step, judgement) =>
  office.programReadsPrivate(agent, step.input, judgement.scene)
    ? refuse(REFUSED_MESSAGE)
    : readsOnlyAllowed(office, agent, step, judgement, () =>
        office.programReadCheck(step.input, judgement.scene),
      )

const sites: Check = async (office, agent, { tool, input, ...options }, { scene, turn }) => {
  const host = urlHost(tool, input)
  if (!host) return undefined
  if (office.liveMode(agent) === 'bypassPermissions' && office.settings.browserUnrestricted) return undefined
  const isFree = office.trustsHost(host) || office.handsOff(agent)
  if (!isFree || office.stepAsk(agent, tool, input, scene)) {
    const { allow, always } = await office.askPermissionFull(agent, tool, input, options)
    if (!allow) return refuseForPerson(deniedWhy(turn, `The user didn't allow going to ${host}.`))
    if (always) office.allowDomain(host)
  }
  return { permissionDecision: 'allow', permissionDecisionReason: `${host} is allowed for this project.` }
}

const PLAN_ONLY = refuse("The team's rules only let agents plan, so nothing may be changed.")

/** Where a team lets its agents only plan, the person's yes doesn't count either. Claude Code would ask for it. */
const planOnly: Check = (office, _, { tool, input }, { scene }) => {
  if (office.capMode('default') !== 'plan' || !changesThings(tool, input, scene)) return undefined
  // Claude Code has its agents write a plan down in a folder of its own.
  const file = resolve(scene.folder, writtenFile(input) ?? '')
  const isPlan =
    basename(dirname(file)) === 'plans' &&
    ![office.folder, scene.folder].some(folder => isWithin(folder, file))
  return WRITE_TOOLS.has(tool) && isPlan ? undefined : PLAN_ONLY
}

const changesThings = (tool: string, input: Step['input'], scene: StepScene): boolean =>
  WRITE_TOOLS.has(tool) || (hasCommand(input) && !readOnlyCommand(input, scene))

/** Keeps agents out of each other's files, and a copy of each file for undoing the turn. */
const writes: Check = (office, agent, { tool, input, callId }, { turn, scene }) => {
  if (hasCommand(input)) office.keepAtStake(turn, callId, input, scene)
  const file = WRITE_TOOLS.has(tool) && writtenFile(input)
  if (!file) return undefined
  const path = resolve(scene.folder, file)
  const held = office.heldWrite(agent, path)
  if (held) return refuse(held)
  try {
    office.rememberOriginal(turn, path)
  } catch (error) {
    console.error("Couldn't keep a copy for undo", error)
  }
  return undefined
}

/** As "git clone … && cd … && npm install" does it. The person couldn't tell either what that runs. */
const RUN_APART = refuse(
  'This step runs what it only just brings in, so nobody could look at it first, and nothing of it ran. Do the same in two steps: first all that comes before the install or build, then that.',
)

/** Claude Code doesn't ask about every step that needs the person; told to, it does. */
const risks: Check = async (office, agent, { tool, input, mode }, { scene }) => {
  // A form may have got fields for a payment card since the page was loaded.
  const onPage = office.pageStep(agent, tool, input)
  if (onPage) await office.browser.refreshPage(onPage)
  const isLoose = PERMISSION_MODES.some(known => known === mode && office.capMode(known) !== known)
  const mustAsk = office.mustAsk(agent, tool, input, scene)
  if (mustAsk && office.stepAsk(agent, tool, input, scene)?.target === RUNS_NEW) return RUN_APART
  return mustAsk || (isLoose && changesThings(tool, input, scene)) ? { permissionDecision: 'ask' } : undefined
}

/** Claude Code knows no commands behind that tool, so its rules and modes are applied to them here. */
const projectChecks: Check = (office, agent, { tool, input }, { scene, turn }) => {
  if (tool !== RUN_CHECKS || !hasCommand(input)) return undefined
  const rule = ruleAgainst(office.neverAllowed(), 'Bash', input, scene)
  if (rule) return refuse(`The rule “${rule}” never allows this step.`)
  const mode = office.liveMode(agent)
  const goesUnasked =
    office.handsOff(agent) ||
    mode === 'auto' ||
    mode === 'bypassPermissions' ||
    ['Bash', tool].some(name => allowedByRules(office.alwaysAllowed(), name, input, scene)) ||
    // Only whoever reviews a card tests it while it plans: there is no other way, and often nobody watches.
    ((mode !== 'plan' || turn.cardId !== undefined) && !office.stepAsk(agent, tool, input, scene))
  return { permissionDecision: goesUnasked ? 'allow' : 'ask' }
}

/** There are better ways to the app's data than a shell. */
const appData: Check = (office, _, { input }, { scene }) => {
  const folders = [office.dataDir, dirname(office.stateFile)]
  const readsIt = scene.allowance.within(() => readsAppData(commandsOf(input, scene), folders), false)
  return readsIt ? { additionalContext: APP_DATA_HINT } : undefined
}

/** Claude Code doesn't know which commands of gh only read, and asks about each. The person's own rules still count. */
const gitHubReads: Check = (office, agent, { tool, input }, { scene }) =>
  office.onlyReadsGitHub(agent, tool, input, scene) ? { permissionDecision: 'allow' } : undefined

const CHECKS: readonly Check[] = [
  folder,
  size,
  runsOn,
  planOnly,
  messages,
  appFiles,
  reads,
  scratch,
  brought,
  destructive,
  stashes,
  programs,
  sites,
  writes,
  risks,
  projectChecks,
  appData,
  gitHubReads,
]

/** Whether a step that Claude Code asks about may run. */
const isAllowed = async (office: Office, agent: LiveAgent, step: Step): Promise<boolean> => {
  const { tool, input, startsIn, outside } = step
  if (urlHost(tool, input)) return true // The hook has decided on the site.
  if (connectsOnline(office, agent, step)) return true
  const scene = office.sceneOf(agent, startsIn)
  return (
    office.goesAhead(agent, tool, input, scene) ||
    // A card's checkout lies outside the project's folder.
    (outside !== undefined && office.onlyReadsOwn(agent, tool, input, scene)) ||
    askPerson(office, agent, step)
  )
}

/** A file that a step waits to write is the person's until they say yes: they may edit it meanwhile, or refuse. */
const askPerson = async (
  office: Office,
  agent: LiveAgent,
  { tool, input, ...options }: Step,
): Promise<boolean> => {
  const { turn } = agent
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
