/** The steps that wait for the person: asking for leave, the answer, and what happens when none comes. */
import { randomUUID } from 'node:crypto'
import { basename } from 'node:path'
import type { AgentStatus } from '../../../shared/agents/agents'
import type { ProjectSettings } from '../../../shared/app/projectSettings'
import { clip, cutText } from '../../../shared/basics/cutText'
import { isText } from '../../../shared/basics/shapes'
import { capitalized } from '../../../shared/basics/words'
import { ASK_USER_TOOL } from '../../../shared/chat/askUser'
import {
  ORIGIN,
  type PermissionAnswer,
  type PermissionRequest,
} from '../../../shared/permissions/permissions'
import { permissionTitle } from '../../../shared/permissions/stepExplain'
import { shortTool, WRITE_TOOLS } from '../../../shared/permissions/tools'
import { repositoryPlace, withoutSignIns } from '../../../shared/permissions/webHosts'
import type { Asker } from '../../../shared/planning/run/blockers'
import { appView } from '../../basics/appView'
import { after } from '../../basics/timers'
import { realPath } from '../../files/isWithin'
import { isEnvFile } from '../../git/checkouts/setup'
import { pushAddress } from '../../git/remote'
import { commandText } from '../../steps/commandLine/commandText'
import { withoutSecrets } from '../../steps/commandLine/withoutSecrets'
import { pushedBy } from '../../steps/pushed'
import type { StepScene } from '../../steps/scene'
import { mostSerious, writtenFile } from '../../steps/stepRisk'
import type { LiveAgent } from '../agents/liveAgent'
import type { Office } from '../office'

/** A step that waits. */
export type PendingPermission = {
  readonly request: PermissionRequest
  /** Takes the person's answer; without one, the step waits no longer. */
  readonly settle: (answer: PermissionAnswer | undefined) => void
}

type Input = PermissionRequest['input']

/** Nothing when nobody answered. */
export type SharedAnswer = boolean | undefined

export type AskOptions = {
  /** Ends the wait: the turn was stopped. */
  readonly signal: AbortSignal
  /** The tool call's own id. */
  readonly callId?: string | undefined
  /** The folder that the agent's shell is in, where its program tells. */
  readonly startsIn?: string | undefined
  /** For a question: the manager's suggested answer to each of its texts. */
  readonly suggest?: PermissionRequest['suggest']
  readonly why?: Why | undefined
}

/** What the question says of why a step needs the person. */
export type Why = Pick<
  PermissionRequest,
  | 'risk'
  | 'target'
  | 'alsoTo'
  | 'isOtherProject'
  | 'program'
  | 'page'
  | 'changesWhatRuns'
  | 'losesFiles'
  | 'readsPrivate'
>

/** A step with what it is judged by. */
export type JudgedStep = { readonly tool: string; readonly input: Input; readonly scene: StepScene }

/** Reads on after "Copy the work to". */
export const SET_BY_STEP = 'an address that this very step sets'
const HAD_A_QUESTION = 'Had a question for you'
const LONGEST_REASON = 200
/** How much of each text of its input a card keeps of a step that nobody answered. */
const LONGEST_KEPT = 2000

export const permissionsMethods = {
  /** Asks the person for leave to take a step, or for the answers to a question. Without an answer it is a no. */
  async askPermissionFull(
    this: Office,
    agent: LiveAgent,
    toolName: string,
    input: Input,
    options: AskOptions,
  ): Promise<PermissionAnswer> {
    const answer = (await this.askPerson(agent, toolName, input, options)) ?? { allow: false }
    if (answer.allow) {
      const scene = this.sceneOf(agent, options.startsIn)
      this.seeCheckouts(input, scene)
      await this.seeStep(agent, input, scene)
    }
    return answer
  },

  async askPermission(
    this: Office,
    agent: LiveAgent,
    toolName: string,
    input: Input,
    options: AskOptions,
  ): Promise<boolean> {
    return (await this.askPermissionFull(agent, toolName, input, options)).allow
  },

  /** The same, with nothing for an answer when nobody gave one. */
  async askPerson(
    this: Office,
    agent: LiveAgent,
    toolName: string,
    input: Input,
    { signal, callId, suggest, why }: AskOptions,
  ): Promise<PermissionAnswer | undefined> {
    if (signal.aborted) return undefined
    const isQuestion = toolName === ASK_USER_TOOL
    const isRead = why?.risk === 'read'
    const key = isRead ? readKey(why.target) : callKey(toolName, input)
    if (!isQuestion && this.allowedOnce(agent, key, isRead ? undefined : callId)) return { allow: true }
    if (agent.turn?.unanswered) return undefined
    const job = this.taskById(agent.turn?.taskId)?.title
    const reason = isText(input.description) ? clip(input.description.trim(), LONGEST_REASON) : ''
    const request: PermissionRequest = {
      id: randomUUID(),
      agentId: agent.info.id,
      toolName,
      input,
      at: Date.now(),
      ...(suggest && { suggest }),
      ...why,
      ...(job && { job }),
      ...(reason && { reason }),
    }
    return this.waitForPerson(agent, request, signal, isQuestion ? undefined : key)
  },

  /** Why the person is asked about a step. That of another program may consist of several. */
  async whyAsked(this: Office, agent: LiveAgent, steps: readonly JudgedStep[]): Promise<Why> {
    const finding = mostSerious(
      steps.map(({ tool, input, scene }) => this.stepAsk(agent, tool, input, scene)),
    )
    // What can't be checked may do anything.
    const changesWhatRuns =
      finding?.risk !== 'unchecked' &&
      steps.some(({ tool, input, scene }) => this.changesWhatRuns(agent, tool, input, scene))
    const losesFiles = steps.flatMap(({ input, scene }) => this.losesFiles(agent, input, scene) ?? [])
    const readsPrivate = steps.some(({ input, scene }) => this.readsPrivateAnew(input, scene))
    const places = new Map<string, string>()
    for (const { input, scene } of finding?.risk === 'send' ? steps : []) {
      const place = await this.pushPlace(agent, input, scene)
      if (place !== undefined) places.set(withoutSignIns(pushedBy(input, scene)?.to ?? ORIGIN), place)
    }
    const named = (to: string) => places.get(to) ?? to
    return {
      ...finding,
      ...(finding?.target && { target: named(finding.target) }),
      ...(finding?.alsoTo && { alsoTo: finding.alsoTo.map(named) }),
      ...(changesWhatRuns && { changesWhatRuns }),
      ...(losesFiles.length > 0 && { losesFiles }),
      ...(readsPrivate && { readsPrivate }),
    }
  },

  /** Where a step pushes the work to, with its host: a remote's name says nothing, and agents can give it another address. */
  async pushPlace(
    this: Office,
    { turn }: LiveAgent,
    input: Input,
    scene: StepScene,
  ): Promise<string | undefined> {
    const pushed = turn?.runner ? undefined : pushedBy(input, scene)
    if (!pushed) return undefined
    if (pushed.isSetHere) return SET_BY_STEP
    const address = await pushAddress(pushed.folder, pushed.to)
    return address === undefined ? undefined : repositoryPlace(address)
  },

  /** Shows a step to the person until it is settled, or has waited for so long that it holds up other work. */
  waitForPerson(
    this: Office,
    agent: LiveAgent,
    request: PermissionRequest,
    signal: AbortSignal,
    key: string | undefined,
  ): Promise<PermissionAnswer | undefined> {
    const isQuestion = key === undefined
    const giveUp = (): void => this.settlePermission(request.id, undefined)
    let cancelWait = (): void => undefined
    const wait = (): void => {
      cancelWait = after(
        this.permissionParkMs,
        () => {
          if (!this.goOnWithout(agent, request, key)) wait()
        },
        { keepAlive: false },
      )
    }
    wait()
    return new Promise(resolve => {
      const settle = (answer: PermissionAnswer | undefined): void => {
        cancelWait()
        signal.removeEventListener('abort', giveUp)
        if (isQuestion) this.markAsking(agent, undefined)
        resolve(answer)
      }
      signal.addEventListener('abort', giveUp, { once: true })
      this.permissions.set(request.id, { request, settle })
      this.refreshBlockers()
      if (isQuestion) this.markAsking(agent, request)
      this.emit({ type: 'permission', request })
      this.setStatus(agent, 'needs_you')
      this.noteBusy()
      const text = isQuestion ? 'Has a question for you' : wish(request)
      this.emit({ type: 'attention', agentId: agent.info.id, reason: 'needs_you', text })
    })
  },

  /**
   * Ends the wait for a person who doesn't come, and says whether it has. What they asked for themselves waits on until
   * the agent has something else to do.
   */
  goOnWithout(this: Office, agent: LiveAgent, request: PermissionRequest, key: string | undefined): boolean {
    const { turn } = agent
    if (!turn || (turn.fromPerson && !agent.queue.length)) return false
    if (turn.taskId) {
      this.parkPermission(agent, request, key)
      return true
    }
    turn.unanswered = true
    if (!agent.quiet) {
      const wanted = key === undefined ? HAD_A_QUESTION : wish(request).replace(/^Wants/, 'Wanted')
      const text = `${wanted}, ${this.nobodyAnswered()}. It went on without that.`
      this.addMessage(agent.info.id, { kind: 'note', tone: 'info', text })
    }
    this.settlePermission(request.id, undefined)
    return true
  },

  nobodyAnswered(this: Office): string {
    return `and nobody answered for ${Math.round(this.permissionParkMs / 60_000)} minutes`
  },

  /** Takes the person's answer to a step that waits. */
  decidePermission(this: Office, id: string, answer: PermissionAnswer): void {
    this.settlePermission(id, answer)
  },

  /** Ends the wait of a step, with the person's answer or without one. */
  settlePermission(this: Office, id: string, answer: PermissionAnswer | undefined): void {
    const pending = this.permissions.get(id)
    if (!pending) return
    this.permissions.delete(id)
    this.refreshBlockers()
    this.emit({ type: 'permission_resolved', id })
    const { agentId } = pending.request
    const agent = this.agents.get(agentId)
    if (agent) this.setStatus(agent, this.statusNow(agent))
    this.noteBusy()
    pending.settle(answer)
  },

  /** Whether an agent waits for the person, works, or does neither. */
  statusNow(this: Office, { info, running }: LiveAgent): AgentStatus {
    if (this.hasPendingPermission(info.id)) return 'needs_you'
    return running ? 'working' : 'idle'
  },

  hasPendingPermission(this: Office, agentId: string): boolean {
    return [...this.permissions.values()].some(({ request }) => request.agentId === agentId)
  },

  /** The agents that wait for the person in the middle of a card's turn, by that card. */
  askersOfCards(this: Office): ReadonlyMap<string, Asker> {
    const askers = [...this.permissions.values()].flatMap(({ request: { agentId: id } }) => {
      const agent = this.agents.get(id)
      const cardId = agent && this.cardInTurn(agent)
      return cardId === undefined ? [] : [[cardId, { id, name: agent?.info.name ?? id }] as const]
    })
    return new Map(askers)
  },

  /** The questions that an agent's turn waits with. */
  openQuestions(this: Office, agentId: string): readonly PermissionRequest[] {
    return [...this.permissions.values()]
      .map(({ request }) => request)
      .filter(request => request.agentId === agentId && request.toolName === ASK_USER_TOOL)
  },

  /** The person writes to an agent in the place of an answer. It reads that once its questions wait no longer. */
  skipQuestions(this: Office, agentId: string): void {
    for (const { id } of this.openQuestions(agentId)) {
      this.settlePermission(id, this.isKept(id) ? undefined : { allow: false })
    }
  },

  /** An agent's turn is over: none of its steps waits any more. */
  dropPermissions(this: Office, agentId: string): void {
    for (const { request } of this.permissions.values()) {
      const isOver = request.agentId === agentId && !this.isKept(request.id)
      if (isOver) this.settlePermission(request.id, undefined)
    }
  },

  /**
   * Nobody answered a card's agent: the card keeps the question, and the agent is free for other work. `key` names the
   * step for its next run; a question has none.
   */
  parkPermission(
    this: Office,
    agent: LiveAgent,
    request: PermissionRequest,
    key: string | undefined,
    why: string = this.nobodyAnswered(),
  ): void {
    const { id, at: _, ...asked } = request
    const task = this.taskById(agent.turn?.taskId)
    if (task && key !== undefined) this.updateTask(task, { blockedCall: key })
    const did = key === undefined ? HAD_A_QUESTION : `Wanted to use ${shortTool(asked.toolName)}`
    agent.pendingPark = {
      reason: 'permission',
      question: `${did}, ${why}.`,
      pending: { ...asked, input: keptOnCard(asked) },
    }
    this.settlePermission(id, undefined)
    agent.abort?.abort()
  },

  /**
   * Whether the person allowed this very call once. The first check that asks uses that up, and the later checks of
   * the same call, which they know by its id, pass as well.
   */
  allowedOnce(this: Office, { turn }: LiveAgent, key: string, callId?: string): boolean {
    if (!turn) return false
    if (callId !== undefined && turn.allowedCalls.has(callId)) return true
    const task = this.taskById(turn.taskId)
    const at = task?.allowOnce?.indexOf(key) ?? -1
    if (!task || at < 0) return false
    this.updateTask(task, { allowOnce: task.allowOnce?.filter((_, other) => other !== at) })
    if (callId !== undefined) turn.allowedCalls.add(callId)
    return true
  },

  /**
   * Asks whether agents may read a folder outside the business. The person saw all of a call that they allowed.
   */
  async readAllowed(
    this: Office,
    agent: LiveAgent,
    toolName: string,
    input: Input,
    folder: string,
    options: Pick<AskOptions, 'signal' | 'callId'>,
  ): Promise<boolean> {
    if (this.allowedOnce(agent, callKey(toolName, input), options.callId)) return true
    return this.sharedAnswer(agent, options.signal, folder, {
      known: () => this.liveMode(agent) === 'bypassPermissions' || undefined,
      ask: () => this.askToRead(agent, toolName, input, folder, options),
    })
  },

  /**
   * Agents that want the same at one time share one question and the person's answer to it, but not how the wait of the
   * one who asked may end otherwise. `known` gives the answer where there is one without asking.
   */
  async sharedAnswer(
    this: Office,
    agent: LiveAgent,
    signal: AbortSignal,
    about: string,
    { known, ask }: { readonly known: () => boolean | undefined; readonly ask: () => Promise<SharedAnswer> },
  ): Promise<boolean> {
    const { turn } = agent
    while (!signal.aborted && agent.turn === turn && !agent.turn?.unanswered) {
      const decided = known()
      if (decided !== undefined) return decided
      const asked = this.sharedAsks.get(about) ?? ask().finally(() => this.sharedAsks.delete(about))
      this.sharedAsks.set(about, asked)
      const answer = await unlessAborted(asked, signal)
      if (answer !== undefined) return answer
    }
    return false
  },

  /** Asks that question, and keeps a yes for all agents; nothing when nobody answered. */
  async askToRead(
    this: Office,
    agent: LiveAgent,
    toolName: string,
    input: Input,
    folder: string,
    options: AskOptions,
  ): Promise<SharedAnswer> {
    const isOtherProject = this.otherProjects().some(
      other => (realPath(other) ?? other) === (realPath(folder) ?? folder),
    )
    const why = { risk: 'read', target: folder, ...(isOtherProject && { isOtherProject }) } as const
    const answer = await this.askPerson(agent, toolName, input, { ...options, why })
    const { readFolders = [] } = this.settings
    if (answer?.allow && !readFolders.includes(folder)) {
      this.keepAllowed({ readFolders: [...readFolders, folder] })
    }
    return answer?.allow
  },

  /** Keeps what the person allowed for good. Until the project closes it counts even if it can't be saved. */
  keepAllowed(this: Office, allowed: Partial<ProjectSettings>): void {
    try {
      this.setSettings({ ...this.settings, ...allowed })
    } catch (error) {
      console.error("What the person allowed couldn't be saved", error)
      this.tellProblem(
        "What you just allowed couldn't be saved. Agents will ask again when the project opens next.",
      )
    }
  },
}

/** What a notification says of a step, under the agent's name. An owner knows no tools. */
const wish = (request: PermissionRequest): string =>
  appView() === 'simple'
    ? capitalized(permissionTitle(request, '').trim())
    : `Wants to use ${shortTool(request.toolName)}`

/**
 * What names a call in a task's lists of allowed and refused ones. Agents word the rest of it anew each time, and
 * programs other than Claude Code give a command a title of their own.
 */
export const callKey = (toolName: string, input: Input): string => {
  const line = toolName === 'Bash' && isText(input.command) ? undefined : commandText(input.command)
  if (line !== undefined) return `Bash ${JSON.stringify({ command: line })}`
  const worded = WORDED.get(toolName)
  const does = Object.entries(input).filter(([name]) => !worded?.includes(name))
  return `${toolName} ${JSON.stringify(Object.fromEntries(does))}`
}

/** What a step of these tools says besides what it does. */
const WORDED: ReadonlyMap<string, readonly string[]> = new Map([
  ['Bash', ['description', 'timeout']],
  ['WebFetch', ['prompt']],
])

/** Leave to read a folder is no leave for whatever else the call does, so it goes by a key of its own. */
const readKey = (folder = '') => callKey('Read', { path: folder })

/**
 * What the card keeps of a step. The board lies in the project's folder, where git takes it along; the whole command is
 * shown from the card's task, which stays on this computer.
 */
const keptOnCard = ({ toolName, input }: Pick<PermissionRequest, 'toolName' | 'input'>): Input => {
  const file = WRITE_TOOLS.has(toolName) ? writtenFile(input) : ''
  // Passwords and keys.
  if (isEnvFile(basename(file))) return { file_path: file }
  const line = commandText(input.command)
  const kept = line === undefined ? input : { ...input, command: line }
  return Object.fromEntries(
    Object.entries(kept).map(([name, value]) => [
      name,
      isText(value) ? keptText(withoutSecrets(value)) : value,
    ]),
  )
}

const keptText = (text: string): string =>
  text.length > LONGEST_KEPT ? `${cutText(text, LONGEST_KEPT)}…` : text

/** A promise's value, or nothing as soon as the signal fires. */
const unlessAborted = async <Value>(
  value: Promise<Value>,
  signal: AbortSignal,
): Promise<Value | undefined> => {
  let stop = (): void => undefined
  const aborted = new Promise<undefined>(resolve => {
    stop = () => resolve(undefined)
    signal.addEventListener('abort', stop, { once: true })
  })
  try {
    return await Promise.race([value, aborted])
  } finally {
    signal.removeEventListener('abort', stop)
  }
}
