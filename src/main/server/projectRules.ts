/** Has shared projects keep to their team's rules, and to what is left of its month. */
import { isDeepStrictEqual } from 'node:util'
import type { Project, ProjectShare } from '../../shared/app/projects'
import { offices } from '../app/state'
import { watchRules, workspaceRules } from './rules'
import { monthSpend } from './usage'

type Followed = {
  readonly share: ProjectShare
  readonly stop: () => void
  /** The watch works. One that began while the sign-in couldn't be renewed never does. */
  isLive: boolean
  /** Which read what is in force came with: one that was overtaken doesn't count. */
  rules: number
  spend: number
}

/** The shared projects whose rules are watched, by their ids. Rules come into force only while they are. */
const followed = new Map<string, Followed>()

let reads = 0

/** Loads a project's rules, now and whenever they change. One that isn't shared has none. */
export const followRules = async (project: Project): Promise<void> => {
  const { id, share } = project
  const before = followed.get(id)
  if (share && before?.isLive && isDeepStrictEqual(before.share, share)) return loadWorkspaceRules(project)
  unfollowRules(id)
  if (!offices.has(id)) return
  if (!share) return offices.get(id)?.setWorkspaceRules(undefined)
  const stop = watchRules(share.teamId, () => {
    now.isLive = true
    void loadWorkspaceRules(project)
  })
  const now: Followed = { share, stop, isLive: false, rules: 0, spend: 0 }
  followed.set(id, now)
  await loadWorkspaceRules(project)
}

/** Ends all rules: nobody is signed in any more. */
export const dropRules = (): void => {
  for (const id of followed.keys()) unfollowRules(id)
  for (const office of offices.values()) office.setWorkspaceRules(undefined)
}

/** Ends the watch over a project's rules. */
export const unfollowRules = (id: string): void => {
  followed.get(id)?.stop()
  followed.delete(id)
}

/** Rules that can't be read leave the last ones in force. The watch reads them again once the server is back. */
export const loadWorkspaceRules = async ({ id }: Project): Promise<void> => {
  const project = followed.get(id)
  if (!project) return
  const read = (reads += 1)
  const rules = await workspaceRules(project.share.teamId).catch(() => undefined)
  if (rules && followed.get(id) === project && read > project.rules) {
    project.rules = read
    offices.get(id)?.setWorkspaceRules(rules)
  }
  await refreshTeamSpend({ id })
}

/** Figures that can't be read leave the last ones standing. */
export const refreshTeamSpend = async ({ id }: Pick<Project, 'id'>): Promise<void> => {
  const teamId = followed.get(id)?.share.teamId
  if (teamId === undefined) return
  const read = (reads += 1)
  const spend = await monthSpend(teamId).catch(() => undefined)
  if (!spend) return
  // What the person spends on one of the team's projects counts toward their cap in all of them.
  for (const [projectId, project] of followed) {
    const { share } = project
    const office = offices.get(projectId)
    const isNews = projectId === id || office?.teamSpend?.person !== spend.me
    if (share.teamId !== teamId || read < project.spend || !isNews) continue
    project.spend = read
    office?.setTeamSpend({ person: spend.me, project: spend.projects[share.remoteId] ?? 0 })
  }
}
