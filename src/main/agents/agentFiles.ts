/**
 * A project's agents as plain files: one Markdown file for each, whose frontmatter says who the agent is and
 * whose text is its own instructions. People, git and other programs read and change these files too.
 */
import { existsSync, readdirSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'
import { DATA_FOLDER } from '../../shared/app/brand'
import { messageOf } from '../../shared/basics/messageOf'
import type { AgentFile, AgentPatch } from '../../shared/channels/agents'
import { PERMISSION_MODES } from '../../shared/permissions/permissions'
import { changeFrontmatter, parseFrontmatter, type Frontmatter } from '../files/frontmatter'
import type { TeamCopy } from '../files/project/teamCopy'
import { readRegular } from '../files/readFile'
import { writeText } from '../files/store'
import { iconFor } from './agentIcons'
import { ownText } from './builtInPrompts'

/** The folder of a project's agent files. */
export const teamDir = (folder: string): string => join(folder, DATA_FOLDER, 'agents')

/** Every agent file that can be read, as the settings show it. */
export const readAgentFiles = (folder: string): readonly AgentFile[] =>
  readTeamDir(folder).sources.map(agentFileOf)

export const agentFileById = (folder: string, agentId: string): AgentFile | undefined =>
  readAgentFiles(folder).find(({ id }) => id === agentId)

/** Changes some fields of an agent's file. Whatever else it holds stays as it is. */
export const updateAgentFile = (path: string, patch: AgentPatch): void => {
  const { name, role, instructions, library } = patch
  const given = OPTIONAL_KEYS.filter(key => patch[key] !== undefined)
  const changes = {
    ...(name?.trim() && { name: name.trim() }),
    ...(role !== undefined && { role: role.trim() }),
    ...Object.fromEntries(given.map(key => [key, patch[key] || undefined])),
    ...(library !== undefined && { library: library?.id, libraryVersion: library?.version }),
  }
  rewrite(path, changes, body => ownText(instructions ?? body))
}

const OPTIONAL_KEYS = ['model', 'permissionMode', 'icon', 'color', 'runtime', 'command'] as const

/** Takes out the app's own instructions, which earlier versions wrote into the files. */
export const cleanAgentFile = (path: string, projectName?: string): void =>
  rewrite(path, {}, body => ownText(body, projectName))

/** Has an agent stay the lead of the project, whoever joins. */
export const makeLead = ({ path }: Pick<AgentSource, 'path'>): void =>
  rewrite(path, { orchestrator: true }, body => body.trim())

/** Puts an agent into another team of the business. */
export const moveAgent = (path: string, area: string): void => rewrite(path, { area }, body => body.trim())

const rewrite = (
  path: string,
  changes: Readonly<Record<string, unknown>>,
  textFrom: (body: string) => string,
): void => {
  const file = readRegular(path).toString()
  const { body } = parseSource(file)
  const text = textFrom(body)
  const below = text === body.trim() ? undefined : text && `\n${text}\n`
  const changed = changeFrontmatter(file, changes, below)
  if (changed !== file) writeText(path, changed)
}

/** One agent's file as it was read, with the id that the agent has. */
export type AgentSource = Frontmatter & { readonly id: string; readonly path: string }

/** The lead of the project: the agent whose file says so; without one, the first that isn't the app's own. */
export const mainLead = (sources: readonly AgentSource[]): AgentSource | undefined =>
  sources.find(({ values }) => values.orchestrator) ??
  sources.find(({ values }) => !values.builtIn) ??
  sources[0]

export type TeamDir = {
  readonly sources: readonly AgentSource[]
  /** What these say now doesn't count. Those that could be read before are among the sources as they were then. */
  readonly unreadable: readonly UnreadableFile[]
  /** The names under which the chats of all agents are kept, also of those whose file can't be read. */
  readonly logNames: ReadonlySet<string>
}

export type UnreadableFile = { readonly path: string; readonly reason: string }

/** Every file as it could be read last, by folder: a merge that is under way must not take an agent from its work. */
const readable = new Map<string, ReadonlyMap<string, Frontmatter>>()

/** Reads the agents folder, in the order in which the system lists it, or the copies `kept` of what was in it. */
export const readTeamDir = (folder: string, kept?: TeamCopy): TeamDir => {
  const copies = new Map(kept && Array.from(kept, ([path, text]) => [join(folder, path), text] as const))
  const paths = kept
    ? [...copies.keys()].filter(path => dirname(path) === teamDir(folder))
    : agentPaths(folder)
  const before = readable.get(folder)
  const found = new Map<string, Frontmatter>()
  const logNames = new Set(paths.map(path => logName(nameOf(path))))
  const unreadable: UnreadableFile[] = []
  for (const path of paths) {
    try {
      found.set(path, parseSource(copies.get(path) ?? readRegular(path).toString()))
    } catch (error) {
      unreadable.push({ path, reason: messageOf(error) })
      const known = before?.get(path)
      if (known) found.set(path, known)
    }
  }
  readable.set(folder, found)
  const files = [...found]
  const sources = files
    .filter(([path, source]) => !files.some(original => isCopy(path, source, original)))
    .map(([path, source]) => ({ ...source, path, id: idOf(path, source.text('id')?.trim(), logNames) }))
  return { sources, unreadable, logNames }
}

/** The paths of a project's agent files; none while there is no agents folder. */
export const agentPaths = (folder: string): readonly string[] => {
  const dir = teamDir(folder)
  if (!existsSync(dir)) return []
  return readdirSync(dir)
    .filter(name => name.endsWith('.md'))
    .map(name => join(dir, name))
}

/** An agent's file in the form that the settings show. */
export const agentFileOf = ({ id, path, values, text, body }: AgentSource): AgentFile => {
  const name = text('name')?.trim() || id
  const role = text('role') ?? ''
  const orchestrator = Boolean(values.orchestrator)
  const library = text('library')
  return {
    id,
    name,
    role,
    instructions: ownText(body),
    model: text('model') || undefined,
    runtime: text('runtime') || undefined,
    command: text('command') || undefined,
    permissionMode: PERMISSION_MODES.find(mode => mode === values.permissionMode),
    icon: text('icon') || (orchestrator ? 'preset:lead' : iconFor(`${name} ${role}`)),
    color: text('color') || undefined,
    orchestrator,
    lead: Boolean(values.lead),
    builtIn: values.builtIn ? true : undefined,
    path,
    library: library ? { id: library, version: toNumber(values.libraryVersion) ?? 0 } : undefined,
  }
}

/**
 * Whether a file is the copy that a cloud folder leaves beside one which two computers changed: "lead 2.md", "lead
 * (conflicted copy).md". It would join the team as a second agent, and the lead's would take the lead's place.
 */
const isCopy = (
  path: string,
  source: Frontmatter,
  [original, other]: readonly [string, Frontmatter],
): boolean =>
  nameOf(path).startsWith(nameOf(original)) &&
  /^(?:[ .(]|-[A-Z])/.test(nameOf(path).slice(nameOf(original).length)) &&
  source.text('name') === other.text('name') &&
  source.values.hiredAt === other.values.hiredAt

/** A number other than 0, or nothing. */
export const toNumber = (value: unknown): number | undefined =>
  typeof value === 'number' && Number.isFinite(value) && value ? value : undefined

/** The name under which an agent's chat is kept, in lower case: some systems don't tell letter cases apart. */
const logName = (id: string): string => id.replaceAll(/[^\w.-]/g, '_').toLowerCase()

/** A file that was emptied, cut off or wrapped in the marks of a conflict would read as an agent without a name. */
const parseSource = (file: string): Frontmatter => {
  const source = parseFrontmatter(file)
  if (!Object.keys(source.values).length && /^(\s*$|---|<{7} )/.test(source.body)) {
    throw new Error('It is empty, cut off or in a merge conflict.')
  }
  return source
}

/** An id in the file counts unless it is another agent's, shares its chat, or could lead out of a folder. */
const idOf = (path: string, wanted: string | undefined, logNames: Set<string>): string => {
  const name = nameOf(path)
  if (!wanted || /[/\\]/.test(wanted)) return name
  if (logNames.has(logName(wanted)) && logName(wanted) !== logName(name)) return name
  logNames.add(logName(wanted))
  return wanted
}

const nameOf = (path: string): string => basename(path, '.md')
