/** Turns a project's agent files into its team, which always has exactly one lead. */
import { join, resolve } from 'node:path'
import type { AgentConfig } from '../../shared/agents/agents'
import { parseFrontmatter } from '../files/frontmatter'
import {
  agentFileOf,
  cleanAgentFile,
  mainLead,
  readTeamDir,
  teamDir,
  toNumber,
  type AgentSource,
  type TeamDir,
  type UnreadableFile,
} from './agentFiles'
import type { TeamCopy } from '../files/project/teamCopy'
import { composePrompt } from './builtInPrompts'
import { addIt, addLead, hasTeam, LEAD_FILE, LEAD_ID } from './newAgents'

export type Team = {
  /** The project's lead first, then by name. */
  readonly agents: readonly AgentConfig[]
  /** The files that don't count until somebody mends them. */
  readonly unreadable: readonly UnreadableFile[]
}

export type LoadOptions = {
  /** No file is written. */
  readonly asIs?: boolean
  /** The team's files as they were: it goes on by these while the folder has none, and no file is written then either. */
  readonly kept?: TeamCopy | undefined
}

/** Reads a project's team, and makes it first in a new project. */
export const loadTeam = (
  folder: string,
  projectName: string,
  { asIs = false, kept }: LoadOptions = {},
): Team => {
  const copies = kept?.size && !hasTeam(folder) ? kept : undefined
  try {
    if (!asIs && !copies) ensureTeam(folder, projectName)
  } catch (error) {
    // A full or read-only disk doesn't keep a team from working that is there already.
    if (!hasTeam(folder)) throw error
    console.error(`Couldn't update the agent files in ${folder}`, error)
  }
  const dir = readTeamDir(folder, copies)
  const sources = withLead(folder, dir)
  const main = mainLead(sources)
  const leads = new Map(
    sources.filter(source => source === main || source.values.lead).map(lead => [lead.id, lead]),
  )
  const named = (source: AgentSource): AgentSource | undefined => leads.get(source.text('reportsTo') ?? '')
  /** Files can name leads in a circle, which the main lead would never reach. Then all of it reports to the main lead. */
  const superiorOf = (source: AgentSource): string | undefined => {
    const above = new Set<AgentSource>()
    for (let next = named(source); next && next !== main && !above.has(next); next = named(next))
      above.add(next)
    return (above.has(source) ? main : (named(source) ?? main))?.id
  }

  const toConfig = (source: AgentSource): AgentConfig => {
    const { instructions, path, library: _, color = '#888888', ...agent } = agentFileOf(source)
    const orchestrator = source === main
    const kind = orchestrator ? 'orchestrator' : agent.lead ? 'lead' : 'specialist'
    return {
      ...agent,
      color,
      orchestrator,
      lead: kind === 'lead',
      reportsTo: orchestrator ? undefined : superiorOf(source),
      area: source.text('area') || undefined,
      hiredAt: toNumber(source.values.hiredAt),
      prompt: composePrompt(kind, instructions, projectName),
      cwd: resolve(folder, source.text('cwd') ?? ''),
      file: path,
    }
  }
  const agents = sources
    .map(toConfig)
    .toSorted((a, b) => Number(b.orchestrator) - Number(a.orchestrator) || a.name.localeCompare(b.name))
  return { agents, unreadable: dir.unreadable }
}

/** Makes a new project's team, and brings the files of an older one up to date. */
export const ensureTeam = (folder: string, projectName?: string): void => {
  const { sources, unreadable } = readTeamDir(folder)
  for (const { path } of sources) {
    if (!unreadable.some(file => file.path === path)) cleanAgentFile(path, projectName)
  }
  if (!hasTeam(folder)) addLead(folder)
  addIt(folder)
}

/**
 * While the lead's file can't be read, the lead works without instructions of its own. Another agent in its
 * place would get its work, and the person would miss its chat.
 */
const withLead = (folder: string, { sources, unreadable }: TeamDir): readonly AgentSource[] => {
  const path = join(teamDir(folder), `${LEAD_ID}.md`)
  const isKnown = sources.some(source => source.path === path)
  const isLost = !sources.length || (!isKnown && unreadable.some(file => file.path === path))
  if (!isLost || sources.some(({ values }) => values.orchestrator)) return sources
  return [{ ...parseFrontmatter(LEAD_FILE), id: LEAD_ID, path }, ...sources]
}
