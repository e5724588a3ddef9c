/**
 * The programs that repositories from elsewhere bring: a project that was cloned, or what an agent clones for its work.
 * None of them runs until the person has said yes, once for each folder. What a step starts can't be told by its words, so
 * only one that starts nothing at all goes ahead before that.
 */
import { existsSync } from 'node:fs'
import { unique } from '../../../shared/basics/lists'
import { andList } from '../../../shared/basics/words'
import type { PermissionRequest } from '../../../shared/permissions/permissions'
import { repositoryPlace } from '../../../shared/permissions/webHosts'
import { beginLook, heldPrograms, letRun, needsLook, notePrograms } from '../../files/project/folderTrust'
import { holdsPrograms } from '../../files/project/holdsPrograms'
import { repositoryOf } from '../../files/gitSettings'
import { isWithin } from '../../files/isWithin'
import { isFromFork } from '../../git/github/pullRequests'
import { copiedFrom, hasOwnCommits } from '../../git/ownWork'
import { letProgramsRun, programsMayRun } from '../../runtimes/ownPrograms'
import { hasCommand } from '../../steps/commandLine/commandText'
import { pullRequestsIn } from '../../steps/pullRequestsIn'
import type { StepScene } from '../../steps/scene'
import { startsIn, startsNothing } from '../../steps/startsNothing'
import type { LiveAgent } from '../agents/liveAgent'
import type { Office } from '../office'
import type { AskOptions, SharedAnswer } from './permissions'

type Input = PermissionRequest['input']

export const broughtProgramsMethods = {
  /** Looks whose the programs in the project's folder are. Until that is known, none of them runs. */
  lookAtPrograms(this: Office): void {
    const look = async (): Promise<boolean> => {
      await lookAt(this.folder)
      const held = heldPrograms(this.folder)
      if (held && !this.disposed) {
        this.askForTrust()
        this.emitSnapshot()
      }
      return !held
    }
    letProgramsRun(this.folder, needsLook(this.folder) ? look() : !heldPrograms(this.folder))
  },

  /** The folder whose programs a step could start, though the person doesn't trust it yet. */
  async heldFolder(this: Office, input: Input, scene: StepScene): Promise<string | undefined> {
    if (!hasCommand(input) || startsNothing(input, scene)) return undefined
    for (const folder of unique(startsIn(input, scene).map(place => codeFolder(this.folder, place))))
      if (!(await mayRunIn(this.folder, folder))) return folder
    return undefined
  },

  /** Asks whether a folder's programs may run, and keeps the answer. */
  async mayRunBrought(
    this: Office,
    agent: LiveAgent,
    toolName: string,
    input: Input,
    folder: string,
    options: AskOptions,
  ): Promise<boolean> {
    const ask = async (): Promise<SharedAnswer> => {
      const why = { risk: 'brought', target: heldPrograms(folder)?.from || folder } as const
      const answer = await this.askPerson(agent, toolName, input, { ...options, why })
      if (answer) this.letFolderRun(folder, answer.allow)
      return answer?.allow
    }
    const known = (): boolean | undefined => {
      const held = heldPrograms(folder)
      if (!held) return true
      return held.declined ? false : undefined
    }
    return this.sharedAnswer(agent, options.signal, `programs of ${folder}`, { known, ask })
  },

  /**
   * Asks before a step brings in a pull request from a fork, which anybody can open. A yes is for that one step: the
   * author may push something else later.
   */
  async mayFetchPulls(
    this: Office,
    agent: LiveAgent,
    toolName: string,
    input: Input,
    scene: StepScene,
    options: AskOptions & { readonly callId: string },
  ): Promise<boolean> {
    const pulls = hasCommand(input) ? pullRequestsIn(input, scene) : []
    const areForeign = await Promise.all(pulls.map(isFromFork))
    const names = pulls.flatMap(({ named, from = '' }, at) =>
      areForeign[at] ? (repositoryPlace(from) ?? `pull request ${named}`.trim()) : [],
    )
    if (!names.length) return true
    const others = await this.whyAsked(agent, [{ tool: toolName, input, scene }])
    // What else it would do is asked about apart.
    const why = { ...(!others.risk && others), risk: 'brought', target: andList(names) } as const
    const mayFetch = await this.askPermission(agent, toolName, input, { ...options, why })
    if (mayFetch && !others.risk) agent.turn?.allowedCalls.add(options.callId)
    return mayFetch
  },

  letFolderRun(this: Office, folder: string, mayRun: boolean): void {
    letRun(folder, mayRun)
    if (folder !== this.folder) return
    this.askForTrust()
    this.emitSnapshot()
  },
}

/** Whether the programs of another folder may run, which is no project here. */
const mayRunOther = async (folder: string): Promise<boolean> => {
  beginLook(folder)
  if (needsLook(folder)) await lookAt(folder)
  return !heldPrograms(folder)
}

const lookAt = async (folder: string): Promise<void> => {
  const areOwn = !(await holdsPrograms(folder)) || (await hasOwnCommits(folder))
  notePrograms(folder, areOwn ? undefined : ((await copiedFrom(folder)) ?? ''))
}

/** The folder whose trust counts for a place: the top of another repository than the project's, or else the project's own. */
const codeFolder = (project: string, place: string): string => {
  const found = existsSync(place) ? repositoryOf(place) : undefined
  const own = repositoryOf(project)
  const [git = ''] = found?.places ?? []
  // Checkouts of cards and submodules have theirs in the project's.
  return !found || (own && isWithin(own.places.at(-1) ?? '', git)) ? project : found.top
}

const mayRunIn = (project: string, folder: string): Promise<boolean> =>
  folder === project ? programsMayRun(folder) : mayRunOther(folder)
