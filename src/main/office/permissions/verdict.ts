/**
 * The verdict on an agent's step, before it is taken. The checks go from what refuses over questions whose answer is kept to
 * the reasons for which this very step needs the person. The first answer counts.
 */
import { basename, dirname, resolve } from 'node:path'
import { CLAUDE } from '../../../shared/accounts/plans'
import { isText } from '../../../shared/basics/shapes'
import { RUN_CHECKS, WRITE_TOOLS } from '../../../shared/permissions/tools'
import { urlHost, visitsWeb } from '../../../shared/permissions/webHosts'
import { appView } from '../../basics/appView'
import { isWithin } from '../../files/isWithin'
import { hasCommand } from '../../steps/commandLine/commandText'
import { commandsOf } from '../../steps/commandsOf'
import { usesGitHub } from '../../steps/gitHubReads'
import { RUNS_NEW } from '../../steps/lineFiles'
import { wholePath } from '../../steps/places/places'
import { REFUSED_MESSAGE } from '../../steps/places/privatePlaces'
import { PROTECTED_MESSAGE } from '../../steps/places/protectedPaths'
import type { ReadVerdict } from '../../steps/places/readPlaces'
import { readOnlyCommand } from '../../steps/readOnlyCommand'
import type { StepScene } from '../../steps/scene'
import { othersScratch } from '../../steps/scratchFiles'
import { startsAgent } from '../../steps/startsAgent'
import { usesStashes } from '../../steps/stashes'
import { writtenFile } from '../../steps/stepRisk'
import { hidesProgram, ruleAgainst } from '../../steps/toolRules'
import { spendOnAddress } from '../../steps/webRequest'
import type { LiveAgent, TurnRecord } from '../agents/liveAgent'
import type { Office } from '../office'
import type { Why } from './permissions'

/** One call of a tool, before it runs. */
export type Step = {
  readonly tool: string
  readonly input: Readonly<Record<string, unknown>>
  readonly callId: string
  /** The folder that the shell is in: it stays where a "cd" of an earlier step left it. */
  readonly startsIn: string | undefined
  /** Fires when the turn is stopped, or its program no longer waits for the step. */
  readonly signal: AbortSignal
}

export type Verdict =
  { readonly does: 'run'; readonly why: string } | { readonly does: 'ask'; readonly why: Why } | Refusal

export type Refusal = {
  readonly does: 'refuse'
  readonly why: string
  /** The person refused the step, or is asked about it on its card. */
  readonly byPerson?: true
}

/** What the checks of one step work with. While one waits for the person, files change, so the next has a new scene. */
export type Judgement = { readonly turn: TurnRecord; scene: StepScene }

/** Gives nothing when the next check should look at the step. */
type Check = (
  office: Office,
  agent: LiveAgent,
  step: Step,
  judgement: Judgement,
) => Verdict | undefined | Promise<Verdict | undefined>

/** Nothing where the agent's mode decides, see `modeLets`. */
export const verdictOn: Check = async (office, agent, step, judgement) => {
  for (const check of [...WALLS, ...QUESTIONS, reasons]) {
    const verdict = await check(office, agent, step, judgement)
    if (verdict) return verdict
  }
  return undefined
}

export const refuse = (why: string): Refusal => ({ does: 'refuse', why })

const refuseForPerson = (why: string): Refusal => ({ ...refuse(why), byPerson: true })

const DENIED = 'The user denied this action.'
const UNANSWERED =
  "Nobody was there to allow this step, so it didn't run. Carry on without it, and say in the end what you couldn't do."

/** What an agent hears of a step that the person didn't allow. */
export const deniedWhy = ({ unanswered }: TurnRecord, why = DENIED): string => (unanswered ? UNANSWERED : why)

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

/** Whether a step does more than to look. */
export const changesThings = (tool: string, input: Step['input'], scene: StepScene): boolean =>
  WRITE_TOOLS.has(tool) || (hasCommand(input) && !readOnlyCommand(input, scene))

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

/** Agents stay out of each other's files. */
const heldFiles: Check = (office, agent, { tool, input }, { scene }) => {
  const file = WRITE_TOOLS.has(tool) && writtenFile(input)
  const held = file ? office.heldWrite(agent, resolve(scene.folder, file)) : undefined
  return held === undefined ? undefined : refuse(held)
}

/** Claude Code goes by these rules itself, but knows no commands behind the tool for the project's checks. */
const neverAllowed: Check = (office, _, { tool, input }, { scene }) => {
  const rule =
    tool === RUN_CHECKS && hasCommand(input) && ruleAgainst(office.neverAllowed(), 'Bash', input, scene)
  return rule ? refuse(`The rule “${rule}” never allows this step.`) : undefined
}

const WALLS: readonly Check[] = [
  folder,
  size,
  runsOn,
  planOnly,
  messages,
  appFiles,
  scratch,
  stashes,
  heldFiles,
  neverAllowed,
]

/** The owner's private stores are closed, too; about each other folder outside the business the owner is asked. */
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
  "The user didn't allow bringing in this pull request: it comes from a fork, and programs could start that came with it. You can read it with `gh pr view` and `gh pr diff`, and don't bring its changes in another way."

/** A card's agent often works while nobody watches. */
const destructive: Check = async (office, agent, { tool, input, callId }, { scene }) => {
  const place = agent.turn?.taskId && (await office.pushPlace(agent, input, scene))
  const reason = office.destructive(agent, tool, input, callId, scene, place)
  return reason
    ? refuseForPerson(`This needs the user's OK (it ${reason}); the card waits for them.`)
    : undefined
}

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
    const why = await office.whyAsked(agent, [{ tool, input, scene }])
    const { allow, always } = await office.askPermissionFull(agent, tool, input, { ...options, why })
    if (!allow) return refuseForPerson(deniedWhy(turn, `The user didn't allow going to ${host}.`))
    if (always) office.allowDomain(host)
  }
  return { does: 'run', why: `${host} is allowed for this project.` }
}

/** Private stores stay closed without a question, so they come first here. */
const QUESTIONS: readonly Check[] = [reads, brought, destructive, programs, sites]

type Reason = (office: Office, agent: LiveAgent, step: Step, scene: StepScene) => boolean

/** What needs the person in every mode but the one in which an agent may do everything. */
const REASONS: Readonly<Record<string, Reason>> = {
  changesWhatRuns: (office, agent, { tool, input }, scene) =>
    office.changesWhatRuns(agent, tool, input, scene),
  startsAgent: (_office, _agent, { input }, scene) => startsAgent(input, scene),
  losesFiles: (office, agent, { input }, scene) => office.losesFiles(agent, input, scene) !== undefined,
  hidesProgram: (office, agent, { input }, scene) =>
    !office.handsOff(agent) && hidesProgram(office.alwaysAllowed(), input, scene),
  /** Whoever reviews a card looks at it and changes nothing. */
  changesInReview: (_, { turn }, { tool, input }, scene) =>
    turn?.cardId !== undefined && hasCommand(input) && tool !== RUN_CHECKS && !readOnlyCommand(input, scene),
  /** A teammate who drives an agent would read there with the person's sign-in. */
  readsForDriver: (office, agent, { input }, scene) =>
    agent.turn?.driver !== undefined && !office.asksByRisk(agent) && readsGitHub(input, scene),
  readsPrivate: (office, agent, { input }, scene) =>
    !office.asksByRisk(agent) && office.readsPrivateAnew(input, scene),
  risk: (office, agent, { tool, input }, scene) =>
    office.asksByRisk(agent) && office.stepAsk(agent, tool, input, scene) !== undefined,
  /** The Focused view has asked about the folder before. */
  readsElsewhere: (office, agent, { tool, input }, scene) =>
    office.asksByRisk(agent) &&
    appView() !== 'simple' &&
    hasCommand(input) &&
    office.judgeRead(tool, input, scene) !== undefined,
}

const readsGitHub = (input: Step['input'], scene: StepScene) =>
  hasCommand(input) && scene.allowance.within(() => usesGitHub(input, scene), false)

/** As "git clone … && cd … && npm install" does it. The person couldn't tell either what that runs. */
const RUN_APART = refuse(
  'This step runs what it only just brings in, so nobody could look at it first, and nothing of it ran. Do the same in two steps: first all that comes before the install or build, then that.',
)

const reasons: Check = async (office, agent, step, { scene }) => {
  const { tool, input } = step
  // A form may have got fields for a payment card since the page was loaded.
  const onPage = office.pageStep(agent, tool, input)
  if (onPage) await office.browser.refreshPage(onPage)
  if (office.liveMode(agent) === 'bypassPermissions') return undefined
  if (!Object.values(REASONS).some(holds => holds(office, agent, step, scene))) return undefined
  const why = await office.whyAsked(agent, [{ tool, input, scene }])
  return why.target === RUNS_NEW ? RUN_APART : { does: 'ask', why }
}
