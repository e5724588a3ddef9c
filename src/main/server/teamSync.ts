/** Keeps a project and the team server in step: its board, the team's rules and this month's spend. */
import type { Project } from '../../shared/app/projects'
import type { EngineEvent } from '../../shared/channels/officeEvents'
import { getProject, replaceProject } from '../app/projects/projects'
import { offices } from '../app/state'
import type { Office } from '../office/office'
import { monthSpend, personalProject, startSync, watchRules, workspaceRules } from '../office/pending'
import { openDm, postMessage } from './chat'
import { isSignedIn } from './client'
import { teamMembers } from './teams'

/** What stops the watch over a shared project's rules, by the project's id. */
const ruleWatches = new Map<string, () => void>()

export const stopRuleWatches = (): void => {
  for (const stop of ruleWatches.values()) stop()
  ruleWatches.clear()
}

/** Starts, or starts again, a shared project's sync, or the backup of one of the person's own. */
export const startProjectSync = async (project: Project): Promise<void> => {
  ruleWatches.get(project.id)?.()
  ruleWatches.delete(project.id)
  const office = offices.get(project.id)
  if (!office) return
  const { share } = project
  if (!share) {
    office.setWorkspaceRules(undefined)
    return backUpProject(project, office)
  }
  try {
    office.setSync(await startSync(share.remoteId, office.syncTarget()))
    office.setTeamMembers(await teamMembers(share.teamId).catch(() => []))
  } catch (error) {
    console.error(`Couldn't sync ${project.name}`, error)
  }
  await loadWorkspaceRules(project)
  ruleWatches.set(
    project.id,
    watchRules(share.teamId, () => void loadWorkspaceRules(project)),
  )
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

/** Rules and spend that can't be read count as none. */
export const loadWorkspaceRules = async (project: Project): Promise<void> => {
  const office = offices.get(project.id)
  if (!project.share) return office?.setWorkspaceRules(undefined)
  office?.setWorkspaceRules(await workspaceRules(project.share.teamId).catch(() => undefined))
  await refreshTeamSpend(project)
}

export const refreshTeamSpend = async ({ id, share }: Project): Promise<void> => {
  const office = offices.get(id)
  if (!office || !share) return
  const spend = await monthSpend(share.teamId).catch(() => undefined)
  office.setTeamSpend(spend && { person: spend.me, project: spend.projects[share.remoteId] ?? 0 })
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
