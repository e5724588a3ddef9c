/** Keeps a project and the team server in step: its board, who is in the team, and its rules. */
import type { Project, ProjectShare } from '../../shared/app/projects'
import { SYSTEM } from '../../shared/app/systemWords'
import type { EngineEvent } from '../../shared/channels/officeEvents'
import { takingTurns } from '../../shared/basics/takingTurns'
import { getProject, replaceProject } from '../app/projects/projects'
import { app, offices } from '../app/state'
import type { Office } from '../office/office'
import { forgetAgreed } from './agreed'
import { openDm, postMessage } from './chat'
import { isSignInKept, me, myId } from './client'
import { revokeAll } from './codrive'
import { LiveSync, startSync, waitAfter } from './liveSync'
import { nameAsTeam } from './names'
import { followRules } from './projectRules'
import { createSharedProject, moveToTeam, personalProject } from './sharedProjects'
import { teamMembers } from './teams'
import { teamState } from './teamState'

/** Each project's starts, and what changes the copy it follows, one after another. */
const turns = new Map<string, ReturnType<typeof takingTurns>>()
/** The start of each project that hasn't begun: it does for everyone who asks meanwhile. */
const waiting = new Map<string, Promise<void>>()
/** The next start of each project whose last one failed, and how many did in a row. */
const failed = new Map<string, { readonly times: number; readonly next: NodeJS.Timeout }>()
let signOuts = 0

const inTurn = <T>(id: string, work: () => Promise<T>): Promise<T> => {
  const take = turns.get(id) ?? takingTurns()
  turns.set(id, take)
  return take(work)
}

/** Has a project follow its copy on the team server: its team's, or the backup on the person's own account. */
export const startProjectSync = ({ id }: Pick<Project, 'id'>): Promise<void> => {
  const start =
    waiting.get(id) ??
    inTurn(id, () => {
      waiting.delete(id)
      return followCopy(id)
    })
  waiting.set(id, start)
  return start
}

/**
 * Somebody joined a team or left one: the people of its projects change, and what failed until now may go on. Whoever
 * is in it again has heard of nothing meanwhile.
 */
export const followMembers = (): void => {
  for (const project of app.projects) {
    if (!project.share) continue
    void startProjectSync(project).then(async () => {
      const sync = offices.get(project.id)?.sync
      if (sync instanceof LiveSync) await sync.catchUp({ mayHaveMissed: true })
    })
  }
}

/** Nobody is signed in any more. What starts just now ends too. */
export const endProjectSyncs = (): void => {
  signOuts += 1
  for (const office of offices.values()) {
    office.setSync(undefined)
    office.setTeamMembers([])
  }
}

/** Shares a project with a team, or joins one that the team shares already. */
export const shareProject = (id: string, teamId: string, sharedProjectId?: string): Promise<void> =>
  inTurn(id, async () => {
    const { name, backup, share } = getProject(id)
    // Asked twice, it would leave the first shared copy behind.
    if (share?.teamId === teamId && (sharedProjectId ?? share.remoteId) === share.remoteId) return
    const isLinked = ({ id: other, share }: Project): boolean =>
      other !== id && sharedProjectId !== undefined && share?.remoteId === sharedProjectId
    const linked = app.projects.find(isLinked)
    // Each would take the other's changes for its own, and write old cards over new ones.
    if (linked) throw new Error(`“${linked.name}” on this ${SYSTEM.computer} is linked to it already.`)
    const teamName = (await teamState()).teams.find(team => team.id === teamId)?.name ?? 'Team'
    const isMoved =
      !sharedProjectId && backup !== undefined && (await moveToTeam(backup.remoteId, teamId, name))
    const remoteId = sharedProjectId ?? (isMoved ? backup.remoteId : await createSharedProject(teamId, name))
    replaceProject({
      ...getProject(id),
      share: { teamId, remoteId, teamName },
      formerShare: undefined,
      backup: undefined,
    })
    await followCopy(id)
    const before = share?.remoteId ?? backup?.remoteId
    if (before !== remoteId) forgetCopy(before)
  })

/** The team keeps its copy, to which the project may come back, and the project is backed up anew. */
export const unshareProject = (id: string): Promise<void> =>
  inTurn(id, async () => {
    const { share, ...project } = getProject(id)
    replaceProject({ ...project, ...(share && { share: undefined, formerShare: share }) })
    const office = offices.get(id)
    office?.setSync(undefined)
    office?.setTeamMembers([])
    forgetCopy(share?.remoteId)
    await followCopy(id)
  })

/** For when a project follows another copy: what was kept to merge with this one, and who drives its agents, ends. */
const forgetCopy = (remoteId: string | undefined): void => {
  if (remoteId === undefined) return
  void revokeAll(remoteId).catch((error: unknown) => console.error("Couldn't end a loan", error))
  forgetAgreed(remoteId)
}

const followCopy = async (id: string): Promise<void> => {
  const project = app.projects.find(listed => listed.id === id)
  const office = offices.get(id)
  if (!project || !office) return
  if (!(await isSignInKept())) {
    office.setWorkspaceRules(undefined)
    return office.setSync(undefined)
  }
  const ruled = followRules(project)
  clearTimeout(failed.get(id)?.next)
  try {
    await (project.share ? joinTeam(project.share, office) : backUpProject(project, office))
    failed.delete(id)
  } catch (error) {
    console.error(`Couldn't ${project.share ? 'sync' : 'back up'} ${project.name}`, error)
    startLater(id)
  }
  await ruled
}

const startLater = (id: string): void => {
  const times = failed.get(id)?.times ?? 0
  const next = setTimeout(() => void startProjectSync({ id }), waitAfter(times)).unref()
  failed.set(id, { times: times + 1, next })
}

const joinTeam = async ({ teamId, remoteId }: ProjectShare, office: Office): Promise<void> => {
  nameAsTeam(remoteId, teamId)
  await follow(remoteId, office)
  office.setTeamMembers(await teamMembers(teamId))
}

/** Keeps a project of one's own on the person's account too, so that a lost computer loses nothing. */
const backUpProject = async ({ id, name, backup }: Project, office: Office): Promise<void> => {
  const userId = await myId()
  // What the person who signed in here before keeps on their account is none of this one's.
  if (backup?.userId && backup.userId !== userId) return office.setSync(undefined)
  const remoteId = await personalProject(name, backup?.remoteId)
  if (remoteId !== backup?.remoteId || !backup.userId) {
    replaceProject({ ...getProject(id), backup: { remoteId, ...(userId && { userId }) } })
  }
  await follow(remoteId, office)
}

/** A sync that follows the right copy already goes on: it makes up for what it misses by itself. */
const follow = async (remoteId: string, office: Office): Promise<void> => {
  const before = signOuts
  const user = await me()
  if (!user) return office.setSync(undefined)
  if (office.sync instanceof LiveSync && office.sync.follows(remoteId, user.id)) return office.sync.catchUp()
  const sync = await startSync(remoteId, office.syncTarget())
  // Meanwhile the person may have signed out, or removed the project.
  if (signOuts === before && !office.disposed) office.setSync(sync)
  else sync.stop()
}

type ReviewRequest = Omit<Extract<EngineEvent, { readonly type: 'review_request' }>, 'type'>

/** Asks a teammate, by a direct message, to review a card. */
export const requestReview = async ({ id, name, share }: Project, asked: ReviewRequest): Promise<void> => {
  const office = offices.get(id)
  if (!share || !office) return
  const members = await teamMembers(share.teamId)
  office.setTeamMembers(members)
  const sameName = (member: { readonly name: string }): boolean =>
    member.name.toLowerCase() === asked.name.toLowerCase()
  const userId = asked.userId ?? members.find(sameName)?.userId
  if (!userId) return office.reviewerUnreachable(asked.title, asked.name)
  // Brackets in the title would end the link's text early.
  const title = asked.title.replaceAll(/[[\]]/g, '')
  await postMessage(
    await openDm(share.teamId, userId),
    `Can you review [#${title}](ref:card:${asked.cardId})? It's in Review on ${name}.`,
  )
}
