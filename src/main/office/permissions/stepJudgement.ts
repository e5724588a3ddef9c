/**
 * What an agent may do by itself: each of its steps is judged by who it is, how it runs and where it works. Checks of
 * one step that are given the same scene share their work, and the allowance for it.
 */
import { existsSync } from 'node:fs'
import { basename, dirname, resolve } from 'node:path'
import { clip } from '../../../shared/basics/cutText'
import type { CardInput } from '../../../shared/board/board'
import { DESTRUCTIVE_OPTIONS } from '../../../shared/board/board'
import { plainPlace } from '../../../shared/permissions/askWords'
import type { PermissionRequest } from '../../../shared/permissions/permissions'
import { appView, askBeforeSteps } from '../../basics/appView'
import { after } from '../../basics/timers'
import { textInFolder } from '../../files/inFolder'
import { isCheckoutOf } from '../../runtimes/ownPrograms'
import { changesWhatRuns } from '../../steps/programs/changesWhatRuns'
import { commandText, hasCommand } from '../../steps/commandLine/commandText'
import { withoutSecrets } from '../../steps/commandLine/withoutSecrets'
import { destructiveReason } from '../../steps/destructiveReason'
import { newCheckouts } from '../../steps/places/newFolders'
import { LONGEST_PROGRAM, namesPrivatePlace } from '../../steps/places/privatePlaces'
import { readsProtected } from '../../steps/places/protectedPaths'
import { programReadsPrivate, programReadsProjects } from '../../steps/programReads'
import { type ReadVerdict, readVerdict } from '../../steps/places/readPlaces'
import { readTargets } from '../../steps/places/readTargets'
import type { RiskFinding, StepScene } from '../../steps/scene'
import { sceneForStep } from '../../steps/sceneForStep'
import { mostSerious, stepRisk, writtenFile } from '../../steps/stepRisk'
import type { LiveAgent } from '../agents/liveAgent'
import type { Office } from '../office'
import { callKey } from './permissions'

type Input = PermissionRequest['input']

const LONGEST_COMMAND = 200
/** How long an agent's program may take to pass on that a step was refused. */
const ANSWER_MS = 1000

export const stepJudgementMethods = {
  /**
   * Whether an agent takes ordinary steps without asking. In the Focused view most do. On the cards of a live run they do
   * in both views: its start was a yes to them, and often nobody watches.
   */
  handsOff(this: Office, agent: LiveAgent): boolean {
    if (appView() === 'simple' ? askBeforeSteps() : !this.isInRun(this.cardInTurn(agent) ?? '')) return false
    const mode = this.liveMode(agent)
    return mode === 'acceptEdits' || mode === 'auto'
  },

  /** Whether what an agent's step would do decides if the person is asked. Claude Code's own rules do otherwise. */
  asksByRisk(this: Office, agent: LiveAgent): boolean {
    return appView() === 'simple' || this.handsOff(agent)
  },

  /** What a step would do that needs the person; nothing for an ordinary one. */
  stepAsk(
    this: Office,
    agent: LiveAgent,
    toolName: string,
    input: Input,
    scene: StepScene = this.sceneOf(agent),
  ): RiskFinding | undefined {
    const onPage = this.pageStep(agent, toolName, input)
    // What an agent says of the page doesn't count.
    const judged = onPage
      ? { ...input, page: this.browser.pageFacts(), hits: this.browser.buttonText(onPage) }
      : input
    return mostSerious(judgedAs(toolName, judged).map(call => stepRisk(...call, scene)))
  },

  /** Whether a step changes a file that decides which programs start in the project, or what agents may do. */
  changesWhatRuns(
    this: Office,
    agent: LiveAgent,
    toolName: string,
    input: Input,
    scene: StepScene = this.sceneOf(agent),
  ): boolean {
    return judgedAs(toolName, input).some(call => changesWhatRuns(...call, scene))
  },

  /** Whether a step would read or search the app's own files. */
  readsAppFiles(this: Office, toolName: string, input: Input, scene: StepScene): boolean {
    return judgedAs(toolName, input).some(call => readsProtected(...call, scene))
  },

  /** `judgeRead` for an agent's step. Outside the Focused view, agents read all but the private stores. */
  readCheck(this: Office, toolName: string, input: Input, scene: StepScene): ReadVerdict | undefined {
    const verdict = this.judgeRead(toolName, input, scene)
    return appView() === 'simple' || (verdict && 'refused' in verdict) ? verdict : undefined
  },

  /** What stands in the way of the places that a step reads; one that names too many to look at is refused. */
  judgeRead(this: Office, toolName: string, input: Input, scene: StepScene): ReadVerdict | undefined {
    const { readFolders = [] } = this.settings
    const verdict = () =>
      readVerdict(
        judgedAs(toolName, input).flatMap(call => readTargets(...call, scene)),
        scene,
        readFolders,
      )
    return scene.allowance.within(verdict, { refused: scene.folder })
  },

  /** The same for the private stores that a program of the step would read. */
  programReadsPrivate(this: Office, agent: LiveAgent, input: Input, scene: StepScene): boolean {
    return this.asksByRisk(agent) && programReadsPrivate(input, scene)
  },

  /**
   * Whether a program would do so by what agents have written into it. A rule that always allows “npm test” was made for
   * the tests of that day.
   */
  readsPrivateAnew(this: Office, input: Input, scene: StepScene): boolean {
    if (!hasCommand(input) || !programReadsPrivate(input, scene)) return false
    const namesIt = (text = '') => namesPrivatePlace(text, scene.home)
    return (
      namesIt(commandText(input.command)) ||
      this.agentsEdits().some(path => namesIt(textInFolder(dirname(path), basename(path), LONGEST_PROGRAM)))
    )
  },

  /** `readCheck` for the other projects that a program of the step names. */
  programReadCheck(this: Office, input: Input, scene: StepScene): ReadVerdict | undefined {
    const { readFolders = [] } = this.settings
    const verdict = () => readVerdict(programReadsProjects(input, scene), scene, readFolders)
    return appView() === 'simple' ? scene.allowance.within(verdict, undefined) : undefined
  },

  /**
   * Stops a card's turn before a step that only the person may approve, and puts the question on the card. Gives why,
   * or nothing when the step may go ahead.
   */
  destructive(
    this: Office,
    agent: LiveAgent,
    toolName: string,
    input: Input,
    callId: string,
    scene: StepScene,
    pushPlace: string | undefined,
  ): string | undefined {
    const { abort } = agent
    const task = this.taskById(agent.turn?.taskId)
    if (!task) return undefined
    const reason = judgedAs(toolName, input)
      .map(call => destructiveReason(...call, scene))
      .find(Boolean)
    if (!reason) return undefined
    const key = callKey(toolName, input)
    if (this.allowedOnce(agent, key, callId)) return undefined
    // Of several such steps the person is asked about the first, so their answer must count for that one.
    if (agent.pendingPark?.reason !== 'destructive') {
      this.updateTask(task, { blockedCall: key })
      agent.pendingPark = destructivePark(
        input,
        reason === 'force-pushes' && pushPlace ? `${reason} to ${pushPlace}` : reason,
      )
    }
    // The agent hears why before its turn ends: `noteCall` ends it then, unless the answer never gets there.
    if (agent.turn) agent.turn.lastCall = callId
    after(ANSWER_MS, () => abort?.abort(), { keepAlive: false })
    return reason
  },

  /** Where an agent's next step is taken, and what is known there. Its shell may have left the turn's folder. */
  sceneOf(this: Office, agent: LiveAgent, startsIn?: string): StepScene {
    const runner = agent.turn?.runner
    return sceneForStep(
      runner ? [runner.folder] : [resolve(workFolder(agent)), this.folder, ...this.furtherCheckouts()],
      {
        trusts: host => this.usesSite(host),
        isAgentsOwn: path => this.isAgentsOwn(path),
        ownServers: agent.turn?.ownServers ?? new Set(),
        otherProjects: this.otherProjects(),
      },
      { startsIn },
    )
  },

  /** The person has allowed a step: the checkouts of the project that it makes are the agents' to work in. */
  seeCheckouts(this: Office, input: Input, scene: StepScene): void {
    const made = hasCommand(input) ? scene.allowance.within(() => newCheckouts(input, scene), []) : []
    const { madeCheckouts = [] } = this.state
    if (made.length) this.state.madeCheckouts = [...new Set([...madeCheckouts, ...made])]
  },

  /** Those that are still there. One that is a project of its own by now has agents of its own. */
  furtherCheckouts(this: Office): readonly string[] {
    const { madeCheckouts = [] } = this.state
    const projects = madeCheckouts.length ? this.otherProjects() : []
    return madeCheckouts.filter(
      place => !projects.includes(place) && existsSync(place) && isCheckoutOf(this.folder, place),
    )
  },
}

const workFolder = ({ turn, config }: LiveAgent) => turn?.cwd ?? config.cwd

/** Whatever has a command may be a shell. It is the tool of its name all the same, which may ignore the command. */
const judgedAs = (toolName: string, input: Input): readonly (readonly [tool: string, input: Input])[] => {
  if (toolName === 'Bash' || !hasCommand(input)) return [[toolName, input]]
  const { command: _, ...rest } = input
  return [
    ['Bash', input],
    [toolName, rest],
  ]
}

const destructivePark = (input: Input, reason: string): Omit<CardInput, 'since'> => {
  const line = commandText(input.command)
  const question =
    line === undefined
      ? `Wants to change ${plainPlace(writtenFile(input))}.`
      : `Wants to run \`${clip(withoutSecrets(line), LONGEST_COMMAND)}\`: it ${reason}.`
  return { reason: 'destructive', question, options: [...DESTRUCTIVE_OPTIONS] }
}
