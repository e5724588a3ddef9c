/**
 * The programs that folders from elsewhere bring: a project that was cloned, or what an agent clones, fetches or unpacks
 * for its work. None of them runs until the person has said yes, once for each folder. What a step starts can't be told by
 * its words, so only one that starts nothing at all goes ahead before that.
 */
import { existsSync } from 'node:fs'
import { basename, join } from 'node:path'
import { unique } from '../../../shared/basics/lists'
import type { Timestamp } from '../../../shared/basics/timestamp'
import type { PermissionRequest } from '../../../shared/permissions/permissions'
import {
  beginLook,
  broughtAround,
  heldPrograms,
  holdBrought,
  letRun,
  needsLook,
  notePrograms,
} from '../../files/project/folderTrust'
import { broughtSince, changedSince, holdsPrograms, isProgram } from '../../files/project/holdsPrograms'
import { repositoryOf } from '../../files/gitSettings'
import { isWithin, realPath } from '../../files/isWithin'
import { readIfThere } from '../../files/readFile'
import { copiedFrom, hasOwnCommits } from '../../git/ownWork'
import { letProgramsRun, programsMayRun } from '../../runtimes/ownPrograms'
import { hasCommand } from '../../steps/commandLine/commandText'
import { isMadeByTools } from '../../steps/places/builtFiles'
import { type Bringing, broughtBy } from '../../steps/programs/broughtCode'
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
    // What this step makes mustn't count among what the last one brought.
    await this.lookingForBrought
    if (!hasCommand(input) || startsNothing(input, scene)) return undefined
    for (const folder of unique(startsIn(input, scene).map(place => codeFolder(this.folder, place))))
      if (!(await mayRunIn(this.folder, folder))) return folder
    return undefined
  },

  /** Notes what a step is about to bring in from elsewhere, so that it can be looked for when the step is over. */
  async expectBrought(
    this: Office,
    { turn }: LiveAgent,
    callId: string,
    input: Input,
    scene: StepScene,
  ): Promise<void> {
    const found = hasCommand(input) ? scene.allowance.within(() => broughtBy(input, scene), []) : []
    const counts = await Promise.all(
      found.map(async ({ source }) => {
        return source === undefined || !(await mayRunIn(this.folder, codeFolder(this.folder, source)))
      }),
    )
    const brings = found.filter((_, at) => counts[at])
    if (turn && brings.length) turn.brings = new Map(turn.brings).set(callId, { since: Date.now(), brings })
  },

  /** The person has let a step go ahead only now: what came while it waited isn't from it. */
  beginBrought(this: Office, { turn }: LiveAgent, callId: string | undefined): void {
    const expected = turn?.brings?.get(callId ?? '')
    if (expected) expected.since = Date.now()
  },

  /** A step is over: the programs that it has brought in wait for the person. */
  seeBrought(this: Office, { turn }: LiveAgent, callId: string): void {
    const expected = turn?.brings?.get(callId)
    if (!expected) return
    turn?.brings?.delete(callId)
    const look = async (): Promise<void> => {
      for (const bringing of expected.brings) {
        for (const place of await arrived(this.folder, bringing, expected.since)) {
          const isOwn = bringing.mayBeOwn && place !== this.folder && (await hasOwnCommits(place))
          if (!isOwn) holdBrought(place, bringing.from ?? '')
        }
      }
      if (!this.disposed && heldPrograms(this.folder)) {
        this.askForTrust()
        this.emitSnapshot()
      }
    }
    this.lookingForBrought = Promise.all([this.lookingForBrought, look()]).catch((error: unknown) =>
      console.error("Couldn't look at what a step brought in", error),
    )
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
      const finding = { risk: 'brought', target: heldPrograms(folder)?.from || folder } as const
      const answer = await this.askPerson(agent, toolName, input, { ...options, finding })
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

/**
 * The folder whose trust counts for a place: one into which programs were brought, the top of another repository than the
 * project's, or else the project's own.
 */
const codeFolder = (project: string, place: string): string => {
  const found = existsSync(place) ? repositoryOf(place) : undefined
  const own = repositoryOf(project)
  const [git = ''] = found?.places ?? []
  // Checkouts of cards and submodules have theirs in the project's.
  const folder = !found || (own && isWithin(own.places.at(-1) ?? '', git)) ? project : found.top
  const brought = broughtAround(place)
  if (brought === undefined) return folder
  const top = realPath(folder) ?? folder
  const real = realPath(place) ?? place
  // The nearer of the two.
  return top === brought || (isWithin(top, real) && !isWithin(top, brought)) ? folder : brought
}

const mayRunIn = (project: string, folder: string): Promise<boolean> =>
  folder === project ? programsMayRun(folder) : mayRunOther(folder)

/** The places that hold programs by what a step has brought there. */
const arrived = async (
  project: string,
  { place, isWhole, isFetched, isPullRequest }: Bringing,
  since: Timestamp,
): Promise<readonly string[]> => {
  if (isFetched) {
    const [git = ''] = repositoryOf(place)?.places ?? []
    const list = join(git, 'FETCH_HEAD')
    const fetched = readIfThere(list) ?? ''
    const counts = isPullRequest
      ? fetched.includes("'refs/pull/") && (await changedSince(list, since))
      : fetched !== ''
    return counts ? [codeFolder(project, place)] : []
  }
  if (isWhole) return (await holdsPrograms(place)) || (await isProgram(place)) ? [place] : []
  const folder = codeFolder(project, place)
  return broughtSince(place, since, {
    ...(isWithin(folder, place) && { project: folder }),
    isMade: path => isMadeByTools(basename(path)),
  })
}
