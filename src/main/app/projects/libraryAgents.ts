/** A project's agents that came from a team's library, or went there. */
import type { Timestamp } from '../../../shared/basics/timestamp'
import { ADVANCED_ONLY_NOTICE } from '../../../shared/app/view'
import type { AgentFile } from '../../../shared/channels/agents'
import { withAnswersOf } from '../../../shared/focused/ownerTold'
import type { LibraryFields, LibraryUpdate } from '../../../shared/server/teamServer'
import { agentFileById, readAgentFiles, updateAgentFile } from '../../agents/agentFiles'
import { appView } from '../../basics/appView'
import { libraryAgent, libraryVersions, publishAgent, type LibraryVersion } from '../../server/library'
import { offices } from '../state'
import { folderOf } from './projects'
import { hire } from './roster'

/** Shares an agent as its file says it is now. */
export const shareAgent = async (projectId: string, agentId: string, teamId: string): Promise<void> => {
  const folder = folderOf(projectId)
  const file = agentFileById(folder, agentId)
  if (!file) throw new Error("That agent isn't in this project.")
  const library = await publishAgent(teamId, file)
  // It may have been let go meanwhile.
  const path = agentFileById(folder, agentId)?.path
  if (path) updateAgentFile(path, { library })
}

/** Adds a copy of an entry to the project's agents. */
export const addFromLibrary = async (
  projectId: string,
  libraryId: string,
  seen?: Timestamp,
): Promise<void> => {
  const folder = folderOf(projectId)
  const entry = await libraryAgent(libraryId)
  const { icon, color, model, permissionMode } = entry.agent
  checkSeen(entry, seen)
  checkMode(entry)
  const id = hire(projectId, entry.agent)
  const path = agentFileById(folder, id)?.path
  const library = { id: libraryId, version: entry.updatedAt }
  if (path) updateAgentFile(path, { icon, color, model, permissionMode, library })
  offices.get(projectId)?.takeInChoice([id])
}

/** What is newer in the library than in the project. */
export const libraryUpdates = async (projectId: string): Promise<readonly LibraryUpdate[]> =>
  (await offersOf(projectId)).map(({ file, entry }) => ({
    agentId: file.id,
    libraryId: entry.id,
    name: entry.agent.name,
    updatedAt: entry.updatedAt,
    updatedByName: entry.updatedByName,
    mine: fieldsOf(file),
    theirs: fieldsOf(entry.agent),
  }))

/** Takes the library's version of an agent, or keeps the agent as it is until the next one. */
export const decideUpdate = async (
  projectId: string,
  agentId: string,
  apply: boolean,
  seen?: Timestamp,
): Promise<void> => {
  const offer = (await offersOf(projectId)).find(({ file }) => file.id === agentId)
  if (!offer) return
  const { file, entry } = offer
  const library = { id: entry.id, version: entry.updatedAt }
  checkSeen(entry, seen)
  if (!apply) return updateAgentFile(file.path, { library })
  checkMode(entry, file)
  const { permissionMode = '', ...fields } = fieldsOf(entry.agent)
  updateAgentFile(file.path, { ...fields, permissionMode, library })
  offices.get(projectId)?.takeInChoice([agentId])
}

type Offer = { readonly file: AgentFile; readonly entry: LibraryVersion }

const offersOf = async (projectId: string): Promise<readonly Offer[]> => {
  const folder = folderOf(projectId)
  const linked = readAgentFiles(folder).flatMap(({ library }) => library?.id ?? [])
  const entries = new Map((await libraryVersions([...new Set(linked)])).map(entry => [entry.id, entry]))
  // The files are read again: much may have happened to them while the server answered.
  return readAgentFiles(folder).flatMap(file => {
    const entry = file.library && entries.get(file.library.id)
    if (!entry || !file.library || entry.updatedAt <= file.library.version) return []
    const instructions = withAnswersOf(file.instructions, entry.agent.instructions)
    return { file, entry: { ...entry, agent: { ...entry.agent, instructions } } }
  })
}

const fieldsOf = ({
  role,
  instructions,
  model,
  permissionMode,
  icon,
  color,
}: LibraryFields): LibraryFields => ({
  role,
  instructions,
  model,
  permissionMode,
  icon,
  color,
})

/** An agent from the library runs on the person's computer, so nothing is taken over that they haven't seen. */
const checkSeen = ({ updatedAt }: LibraryVersion, seen: Timestamp | undefined): void => {
  if (seen !== undefined && seen !== updatedAt) throw new Error('It changed again. Look at the new version.')
}

/** The Focused view lets no agent do everything unasked. */
const checkMode = ({ agent }: LibraryVersion, before?: AgentFile): void => {
  const isLooser =
    agent.permissionMode === 'bypassPermissions' && before?.permissionMode !== 'bypassPermissions'
  if (isLooser && appView() === 'simple') throw new Error(ADVANCED_ONLY_NOTICE)
}
