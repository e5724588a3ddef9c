/** The projects on the team server: a team's shared ones, and the person's private copies. */
import type { SharedProject } from '../../shared/server/teamServer'
import { db, fail, myId } from './client'
import { loadNames, nameInTeam } from './names'

/** Makes a project that the whole team shares, and answers its id. */
export const createSharedProject = async (
  teamId: string,
  name: string,
  repoUrl?: string,
): Promise<string> => {
  const id = await addProject({ team_id: teamId, name, ...(repoUrl && { repo_url: repoUrl }) })
  await addChannel(id, teamId, name)
  return id
}

/** Gives a private copy to the team, with all that is in it. Answers false when there is no such copy any more. */
export const moveToTeam = async (remoteId: string, teamId: string, name: string): Promise<boolean> => {
  const projects = (await db()).from('projects')
  // An update that matches nothing is no error. The answer to an earlier try may have been lost.
  const { data, error } = await projects
    .update({ team_id: teamId })
    .eq('id', remoteId)
    .is('team_id', null)
    .select('id')
  fail(error)
  if (!data?.length && !(await isIn(remoteId, teamId))) return false
  await addChannel(remoteId, teamId, name)
  return true
}

/** Whether a project is a team's that the person is in. */
export const isIn = async (remoteId: string, teamId: string): Promise<boolean> => {
  const projects = (await db()).from('projects')
  const { data, error } = await projects.select('id').match({ id: remoteId, team_id: teamId })
  fail(error)
  return data?.length === 1
}

/** The person's private copy of a project: the known one while it is there and private, or else a new one. */
export const personalProject = async (name: string, remoteId?: string): Promise<string> => {
  if (remoteId) {
    const projects = (await db()).from('projects')
    const { data, error } = await projects.select('id').eq('id', remoteId).is('team_id', null).maybeSingle()
    fail(error)
    if (data) return remoteId
  }
  return addProject({ name })
}

type Row = { readonly id: string; readonly name: string; readonly repo_url: string | null }

type SharedRow = Row & { readonly created_by: string; readonly created_at: string }

export const teamProjects = async (teamId: string): Promise<readonly SharedProject[]> => {
  const projects = (await db()).from('projects')
  const [{ data, error }, me] = await Promise.all([
    projects
      .select('id, name, repo_url, created_by, created_at')
      .eq('team_id', teamId)
      .order('created_at')
      .overrideTypes<SharedRow[], { merge: false }>(),
    myId(),
    loadNames(),
  ])
  fail(error)
  return (data ?? []).map(({ id, name, repo_url: repoUrl, created_by: maker, created_at: at }) => ({
    id,
    name,
    ...(repoUrl && { repoUrl }),
    sharedAt: Date.parse(at),
    ...(maker !== me && { sharedBy: nameInTeam(teamId, maker) }),
  }))
}

const addProject = async (row: Partial<Row> & { readonly team_id?: string }): Promise<string> => {
  const projects = (await db()).from('projects')
  const { data, error } = await projects.insert(row).select('id').single<Pick<Row, 'id'>>()
  fail(error)
  return data?.id ?? ''
}

/** The project's own place in the team's chat. Without one the project is shared all the same. */
const addChannel = async (projectId: string, teamId: string, name: string): Promise<void> => {
  await (
    await db()
  )
    .from('channels')
    .insert({ team_id: teamId, project_id: projectId, kind: 'project', name })
}
