/** Writes the files of agents that join a team: those a person or the lead hires, and the app's own. */
import { existsSync } from 'node:fs'
import { basename, join } from 'node:path'
import { DATA_FOLDER } from '../../shared/app/brand'
import { REVIEWER_ID } from '../../shared/agents/reviewer'
import { newId } from '../../shared/basics/newId'
import { freeId, slug } from '../../shared/basics/words'
import type { NewAgent } from '../../shared/channels/team'
import { appView } from '../basics/appView'
import { changeFrontmatter } from '../files/frontmatter'
import { remoteAddresses } from '../files/gitSettings'
import { readAreaNote } from '../files/project/areaNotes'
import { deleteText } from '../files/project/ownTexts'
import { readIfThere } from '../files/readFile'
import { writeText } from '../files/store'
import { agentPaths, mainLead, makeLead, readTeamDir, teamDir } from './agentFiles'
import { iconFor } from './agentIcons'
import { ownText } from './builtInPrompts'

/** Where a new agent stands in the team. */
export type Position = {
  /** It leads a team of its own. */
  readonly lead?: boolean
  /** The agent that it reports to; without one, the project's lead. */
  readonly reportsTo?: string
  /** The id of its team in the business. */
  readonly area?: string
}

/** Writes a new agent's file and gives its id, made from its name. A project is `isShared` that syncs with the team server. */
export const writeAgent = (
  folder: string,
  { name, role, instructions, permissionMode }: NewAgent,
  { lead, reportsTo, area }: Position = {},
  isShared = false,
  isReserved: (id: string) => boolean = () => false,
): string => {
  const id = idFor(folder, name, isShared, isReserved)
  const color = PALETTE[agentPaths(folder).length % PALETTE.length]
  lastHiredAt = Math.max(Date.now(), lastHiredAt + 1)
  const keys = {
    name: name.trim(),
    role: role.trim(),
    color,
    icon: iconFor(`${name} ${role}`),
    lead: lead || undefined,
    reportsTo,
    area,
    hiredAt: lastHiredAt,
    permissionMode,
  }
  keepLead(folder)
  writeNew(folder, id, changeFrontmatter('', keys, `${ownText(instructions)}\n`))
  return id
}

/** A lead whose file doesn't say so would lose its place, and its chat, to whoever comes before it by name. */
const keepLead = (folder: string): void => {
  const { sources, unreadable } = readTeamDir(folder)
  const lead = unreadable.length ? undefined : mainLead(sources)
  if (lead && !lead.values.orchestrator && !lead.values.builtIn) makeLead(lead)
}

/** Agents hired in one go get times of their own, which keep their order. */
let lastHiredAt = 0

/** The colours that new agents take in turn. */
const PALETTE = ['#e0731f', '#1f9e6e', '#2f7fd6', '#c2418f', '#8a6d1f', '#5b6ee1', '#d14d4d', '#3a9fa8']

/** Where others may hire too, the id ends in a code: two people who each hire a "Mia" have a `mia-7f3a` and a `mia-c02e`. */
const idFor = (
  folder: string,
  name: string,
  isShared: boolean,
  isReserved: (id: string) => boolean,
): string => {
  const { logNames } = readTeamDir(folder)
  const isTaken = (id: string): boolean =>
    // Cards name the person "me".
    id === 'me' ||
    logNames.has(id) ||
    // Somebody who left on another computer has noted it.
    readAreaNote(join(folder, DATA_FOLDER), id) !== undefined ||
    isReserved(id)
  const id = slug(name) || 'agent'
  // The reviewer is the same for everybody, whoever hires it.
  if (id === REVIEWER_ID && !isTaken(id)) return id
  const mayMeet = isShared || remoteAddresses(folder).length > 0
  return freeId(mayMeet ? `${id}-${newId().slice(0, 4)}` : id, isTaken)
}

/** Takes back a file that `writeAgent` wrote. */
export const removeAgent = (folder: string, id: string): void => deleteText(fileOf(folder, id))

export const LEAD_ID = 'lead'

/** The file of a new team's lead. */
export const LEAD_FILE = changeFrontmatter('', {
  name: 'Lead',
  role: 'Lead',
  color: '#7c6cf0',
  icon: 'preset:lead',
  orchestrator: true,
})

export const addLead = (folder: string): void => writeNew(folder, LEAD_ID, LEAD_FILE)

const IT_ID = 'it'

const IT_FILE = changeFrontmatter('', {
  name: 'IT',
  role: 'Connects your tools',
  color: '#3a9fa8',
  icon: 'preset:ops',
  builtIn: true,
  permissionMode: 'acceptEdits',
})

/** Adds the agent that connects the person's tools, which every team in the Focused view has. */
export const addIt = (folder: string): void => {
  if (appView() === 'simple' && !hasFile(folder, IT_ID)) writeNew(folder, IT_ID, IT_FILE)
}

const REVIEWER_FILE = changeFrontmatter('', {
  name: 'Reviewer',
  role: 'Checks finished work',
  color: '#6b7280',
  icon: 'preset:qa',
  builtIn: true,
})

/** The files that the app writes by itself, by their names. */
export const MADE_FILES: ReadonlyMap<string, string> = new Map([
  [`${LEAD_ID}.md`, LEAD_FILE],
  [`${IT_ID}.md`, IT_FILE],
  [`${REVIEWER_ID}.md`, REVIEWER_FILE],
])

/**
 * Whether a project's folder has its team. The helpers that the app adds by itself don't make one: git passes by their files,
 * which stay behind when a switch takes everybody else's along.
 */
export const hasTeam = (folder: string): boolean =>
  agentPaths(folder).some(path => {
    const name = basename(path)
    return name === `${LEAD_ID}.md` || !MADE_FILES.has(name) || MADE_FILES.get(name) !== readIfThere(path)
  })

/** Adds the app's own reviewer; false when there is a reviewer already. */
export const addReviewer = (folder: string): boolean => {
  if (hasFile(folder, REVIEWER_ID)) return false
  writeNew(folder, REVIEWER_ID, REVIEWER_FILE)
  return true
}

const fileOf = (folder: string, id: string): string => join(teamDir(folder), `${id}.md`)

const hasFile = (folder: string, id: string): boolean => existsSync(fileOf(folder, id))

const writeNew = (folder: string, id: string, file: string): void => {
  // On a drive that was taken away, writing would make a new project folder with nothing else in it.
  if (!existsSync(folder)) throw new Error(`There is no folder at ${folder}.`)
  writeText(fileOf(folder, id), file)
}
