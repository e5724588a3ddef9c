/**
 * Team packs: a project's specialists as one zip file, for another project. A pack that comes in is somebody else's
 * file. Only agents' Markdown is read from it, and it never says what an agent may do or run.
 */
import { lstatSync, readdirSync, readFileSync } from 'node:fs'
import { copyFile, mkdir, mkdtemp, readFile, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { basename, join } from 'node:path'
import { teamHistory, type TrackRecord } from '../../shared/agents/teamHistory'
import { PRODUCT_ID } from '../../shared/app/brand'
import { cutText } from '../../shared/basics/cutText'
import { messageOf } from '../../shared/basics/messageOf'
import type { BoardCard } from '../../shared/board/board'
import type { AgentPatch } from '../../shared/channels/agents'
import type { NewAgent } from '../../shared/channels/team'
import { withoutAnswers } from '../../shared/focused/ownerTold'
import { changeFrontmatter, parseFrontmatter } from '../files/frontmatter'
import { errorCode, replaceFile } from '../files/replaceFile'
import { type ProgramStart, unzipCommand, zipCommand } from '../runtimes/platform'
import { ProgramFailure, runProgram } from '../runtimes/runProgram'
import { agentFileOf, readTeamDir, teamDir, updateAgentFile } from './agentFiles'
import { removeAgent, writeAgent } from './newAgents'

/** A pack's "team.json". It is for people and other programs; an import doesn't read it. */
type TeamPackManifest = {
  readonly format: 1
  readonly name: string
  readonly description: string
  readonly exportedAt: string
  readonly agents: readonly {
    readonly id: string
    readonly name: string
    readonly role: string
    readonly file: string
    readonly history: TrackRecord
  }[]
}

/** Writes a pack of everybody but the lead, and gives their number. A file that is there stays until the pack is whole. */
export const exportTeam = (
  folder: string,
  projectName: string,
  board: readonly BoardCard[],
  pack: string,
): Promise<number> =>
  inScratchFolder(async scratch => {
    const team = readTeamDir(folder)
      .sources.map(source => ({ ...agentFileOf(source), source, file: `agents/${basename(source.path)}` }))
      .filter(({ orchestrator }) => !orchestrator)
    if (!team.length) throw new Error('This project has no specialists to export yet.')
    await mkdir(join(scratch, 'agents'))
    for (const { file, source, instructions } of team) {
      const keys = { ...source.values, name: source.text('name') }
      await writeFile(join(scratch, file), changeFrontmatter('', keys, `\n${withoutAnswers(instructions)}\n`))
    }
    const manifest: TeamPackManifest = {
      format: 1,
      name: `${projectName} team`,
      description: team.map(({ name, role }) => `${name}: ${role}`).join('; '),
      exportedAt: new Date().toISOString(),
      agents: team.map(({ id, name, role, file }) => ({
        id,
        name,
        role,
        file,
        history: teamHistory(id, board),
      })),
    }
    await writeFile(join(scratch, 'team.json'), `${JSON.stringify(manifest, null, 2)}\n`)
    await runIn(scratch, zipCommand(ZIP, ['team.json', 'agents']))
    replaceFile(pack, await readFile(join(scratch, ZIP)))
    return team.length
  })

/** Adds a pack's specialists to a project, and gives their names. `hire` writes one's file and gives its id. */
export const importTeam = (
  folder: string,
  pack: string,
  hire = (agent: NewAgent): string => writeAgent(folder, agent),
): Promise<readonly string[]> =>
  inScratchFolder(async scratch => {
    // To unzip, a name such as "team[1].zip" is a pattern for other files.
    await copyFile(pack, join(scratch, ZIP))
    await runIn(scratch, unzipCommand(ZIP, 'agents/*.md', '.')).catch((error: unknown) => {
      // What unzip says then is about the copy, which the person has never seen.
      if (error instanceof ProgramFailure && error.exitCode === NO_ZIP)
        throw new Error("That file isn't a zip file.", { cause: error })
      if (!matchedNothing(error)) throw error
    })
    const packed = join(scratch, 'agents')
    if (!lstatSync(packed, { throwIfNoEntry: false })?.isDirectory()) {
      throw new Error("That file isn't a team pack (no agents folder).")
    }
    const specialists = readdirSync(packed)
      .filter(name => name.endsWith('.md'))
      .slice(0, MAX_AGENTS)
      .flatMap(name => specialistIn(join(packed, name)) ?? [])
    if (!specialists.length) throw new Error('That pack has no specialists in it.')
    const added: string[] = []
    try {
      for (const { agent, kept } of specialists) {
        added.push(hire(agent))
        updateAgentFile(join(teamDir(folder), `${added.at(-1)}.md`), kept)
      }
    } catch (error) {
      // The person's next try would add these once more.
      for (const id of added) removeAgent(folder, id)
      throw error
    }
    return specialists.map(({ agent }) => agent.name)
  })

const ZIP = 'pack.zip'
/** Exit codes of unzip. */
const NO_ZIP = 9
const NO_MATCH = 11

const MAX_AGENTS = 50
/** In bytes. */
const MAX_FILE = 200_000

type Specialist = { readonly agent: NewAgent; readonly kept: Pick<AgentPatch, 'icon' | 'color' | 'model'> }

/** Nothing for a link, a file that is too large, a lead, or an agent without instructions. */
const specialistIn = (file: string): Specialist | undefined => {
  const found = lstatSync(file)
  if (!found.isFile() || found.size > MAX_FILE) return undefined
  try {
    const { values, text, body } = parseFrontmatter(readFileSync(file, 'utf8'))
    if (values.orchestrator || values.lead || !body.trim()) return undefined
    const cut = (key: string, length: number): string | undefined =>
      cutText(text(key)?.trim() ?? '', length) || undefined
    const name = cut('name', 60) ?? cutText(basename(file, '.md'), 60)
    return {
      agent: { name, role: cut('role', 200) ?? '', instructions: withoutAnswers(body).trim() },
      kept: {
        icon: cut('icon', 40),
        color: /^#[\da-f]{3,8}$/i.exec(text('color') ?? '')?.[0],
        model: cut('model', 80),
      },
    }
  } catch (error) {
    throw new Error(`Couldn't read ${basename(file)} in that pack. ${messageOf(error)}`, { cause: error })
  }
}

/** As unzip says it, and as the tar of Windows does. */
const matchedNothing = (error: unknown): boolean =>
  error instanceof ProgramFailure &&
  (error.exitCode === NO_MATCH || error.stderr.includes('Not found in archive'))

const runIn = async (folder: string, program: ProgramStart): Promise<void> => {
  try {
    await runProgram(program, { folder, env: process.env, limitMs: 60_000 })
  } catch (error) {
    if (errorCode(error) !== 'ENOENT') throw error
    throw new Error(`Team packs need the program ${program.file}, which isn't installed.`, { cause: error })
  }
}

const inScratchFolder = async <Result>(work: (scratch: string) => Promise<Result>): Promise<Result> => {
  const scratch = await mkdtemp(join(tmpdir(), `${PRODUCT_ID}-pack-`))
  try {
    return await work(scratch)
  } finally {
    await rm(scratch, { recursive: true, force: true, maxRetries: 3 })
  }
}
