/** Keeps a project and the team server in step: its board, who is in the team, and its rules. */
import type { Project } from '../../shared/app/projects'
import type { EngineEvent } from '../../shared/channels/officeEvents'
import { getProject, replaceProject } from '../app/projects/projects'
import { offices } from '../app/state'
import type { Office } from '../office/office'
import { personalProject, startSync } from '../office/pending'
import { openDm, postMessage } from './chat'
import { isSignedIn } from './client'
import { followRules } from './projectRules'
import { teamMembers } from './teams'

/** Starts, or starts again, a shared project's sync, or the backup of one of the person's own. */
export const startProjectSync = async (project: Project): Promise<void> => {
  const office = offices.get(project.id)
  const { share } = project
  const ruled = followRules(project)
  if (!office) return
  if (!share) return backUpProject(project, office)
  try {
    office.setSync(await startSync(share.remoteId, office.syncTarget()))
    office.setTeamMembers(await teamMembers(share.teamId).catch(() => []))
  } catch (error) {
    console.error(`Couldn't sync ${project.name}`, error)
  }
  await ruled
}

/** Keeps a project that isn't shared on the person's own account, so that a lost computer loses nothing. */
export const backUpProject = async (project: Project, office: Office): Promise<void> => {
  if (!(await isSignedIn())) return office.setSync(undefined)
  try {
    const remoteId = await personalProject(project.name, project.backup?.remoteId)
    if (!remoteId) return
    if (remoteId !== project.backup?.remoteId)
      replaceProject({ ...getProject(project.id), backup: { remoteId } })
    office.setSync(await startSync(remoteId, office.syncTarget()))
  } catch (error) {
    console.error(`Couldn't back up ${project.name}`, error)
  }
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
