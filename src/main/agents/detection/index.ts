/** Guesses about a folder, from the names of its files and a few manifests. Their rules load when first asked for. */
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import type { DetectedPart } from '../../../shared/agents/projectProfile'
import type { ProjectGuess, ProjectParts } from '../../../shared/channels/branches'

export const detectProject = async (folder: string): Promise<ProjectGuess> =>
  (await import('./detectProject')).detectProject(folder)

export const detectParts = async (folder: string): Promise<readonly DetectedPart[]> =>
  (await import('./detectParts')).detectParts(folder)

/** Which files of instructions for agents the folder has. */
export const instructionFiles = (folder: string): Omit<ProjectParts, 'parts'> => ({
  agentsMd: existsSync(join(folder, 'AGENTS.md')),
  claudeMd: existsSync(join(folder, 'CLAUDE.md')),
})
