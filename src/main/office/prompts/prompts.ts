/**
 * Each agent's instructions. What changes least stands first and nothing in them changes from turn to turn, so that
 * the model's service keeps their beginning. What changes meanwhile reaches an agent with its turns: see `withContext`.
 */
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { isOwnReviewer } from '../../../shared/agents/reviewer'
import { isAcp } from '../../../shared/accounts/plans'
import type { AgentConfig } from '../../../shared/agents/agents'
import { lessonsBlock } from '../../../shared/agents/lessons'
import { CHECKER_ROLE } from '../../../shared/agents/names'
import { roleOf } from '../../../shared/agents/roleOf'
import { cutText } from '../../../shared/basics/cutText'
import { paragraphs } from '../../../shared/basics/words'
import { guarded } from '../../agents/builtInPrompts'
import { appView } from '../../basics/appView'
import { readCodemap, refreshCodemap } from '../../code/map/codemap'
import { readAreaNote, writeAreaNote } from '../../files/project/areaNotes'
import { ANY_TEXT, textInFolder } from '../../files/inFolder'
import type { LiveAgent } from '../agents/liveAgent'
import type { Office } from '../office'
import { appGuide } from './appGuide'
import { areaNoteDraftPrompt, capDraft } from './areaNoteDraft'
import {
  SIMPLE_HIRE_INSTRUCTION,
  SIMPLE_IT_INSTRUCTION,
  SIMPLE_LEAD_INSTRUCTION,
  SIMPLE_REVIEWER_INSTRUCTION,
} from './focusedInstructions'
import {
  AREA_NOTE_GUIDANCE,
  BOARD_AND_NOTES,
  CARD_RULES,
  CODEMAP_GUIDANCE,
  CODENAV_GUIDANCE,
  LEAD_TEAM,
  MENTIONING_FILES,
  SUB_LEAD_TEAM,
} from './promptTexts'

/** How much of a project's instructions file an agent is given. */
const MOST_INSTRUCTIONS = 20_000

export const promptsMethods = {
  /** An agent's whole instructions, with or without the codebase map. */
  systemPromptFor(this: Office, config: AgentConfig, map = true): string {
    const isSimple = appView() === 'simple'
    if (checksForOwner(config)) {
      const asked = this.projectInstructions('The owner set these for everyone working on this business:')
      return guarded(paragraphs(checkerIntro(config), SIMPLE_REVIEWER_INSTRUCTION, asked))
    }
    const { orchestrator } = config
    const file = this.otherInstructions(config)
    return guarded(
      paragraphs(
        this.whoYouAre(config),
        rolePromptFor(config),
        orchestrator ? BOARD_AND_NOTES : `${BOARD_AND_NOTES}\n${CARD_RULES}`,
        MENTIONING_FILES,
        !orchestrator && !this.runner() && this.codenav.available(this.folder) && CODENAV_GUIDANCE,
        viewText(config),
        file && `## ${file.name}\n\n${INSTRUCTIONS_FILE_HEADER}\n\n${file.text}`,
        map && this.codemapBlock(),
        this.areaNoteBlock(config),
        isSimple && isHire(config) && lessonsBlock(this.state.agents.get(config.id)?.lessons ?? []),
        this.projectInstructions('The user set these for everyone working on this project:'),
      ),
    )
  },

  projectInstructions(this: Office, header: string): string {
    const text = this.settings.instructions.trim()
    return text && `## Project instructions\n\n${header}\n\n${text}`
  },

  /** In the Focused view hires are people, who call one another by their names. */
  whoYouAre(this: Office, config: AgentConfig): string {
    if (appView() !== 'simple' || !isHire(config)) return ''
    const role = roleOf(config)
    const you = role ? `You are ${config.name}, ${role}.` : `You are ${config.name}.`
    return `## Your name\n\n${you} Call your teammates and the manager by their names. The manager is ${this.managerName()}.`
  },

  /** What the project's own file of instructions says, for the calls that no agent's program makes. */
  instructionsFile(this: Office): string | undefined {
    const read = (name: string) => textInFolder(this.folder, name, { first: 4 * MOST_INSTRUCTIONS })
    return read('AGENTS.md') ?? read('CLAUDE.md')
  },

  /** The project's instructions file when it is the one that the agent's own program doesn't read. */
  otherInstructions(
    this: Office,
    config: AgentConfig,
  ): { readonly name: string; readonly text: string } | undefined {
    const [own, name] = isAcp(config)
      ? (['AGENTS.md', 'CLAUDE.md'] as const)
      : (['CLAUDE.md', 'AGENTS.md'] as const)
    const text = existsSync(join(this.folder, own)) ? undefined : textInFolder(this.folder, name, ANY_TEXT)
    return text === undefined ? undefined : { name, text: cutText(text, MOST_INSTRUCTIONS) }
  },

  /** What every source file is for; empty while there is no map. */
  codemapBlock(this: Office): string {
    const map = readCodemap(this.dataDir)
    if (!map) return ''
    const text = map.replace(/^\s*# Codebase map\n+/, '').replaceAll(/^## /gm, '### ')
    return `## Codebase map\n\n${CODEMAP_GUIDANCE}\n\n${text.trim()}`
  },

  async refreshCodemap(this: Office): Promise<void> {
    // A new file would keep git from bringing the team's back.
    if (this.isTeamElsewhere() || this.leavesLists()) return
    if (!this.disposed && this.hasFolder()) await refreshCodemap(this.folder, this.dataDir)
  },

  // What an agent knows of its part of the code

  areaNoteBlock(this: Office, config: AgentConfig): string {
    if (!keepsAreaNote(config)) return ''
    const note = readAreaNote(this.dataDir, config.id)
    const isDraft = note?.draft ? ` ${DRAFT_NOTE}` : ''
    const text = note?.text.replaceAll(/^##? /gm, '### ') ?? "You haven't written one yet."
    return `## Your area note\n\n${AREA_NOTE}${isDraft}\n\n${text}\n\n${AREA_NOTE_GUIDANCE}`
  },

  /** Has an agent's first area note drafted, once in its life and as soon as there is a codebase map to draft it from. */
  ensureAreaNote(this: Office, { config }: LiveAgent): Promise<void> | undefined {
    const saved = this.state.agents.get(config.id)
    if (!saved || saved.areaNoteDrafted || !keepsAreaNote(config) || checksForOwner(config)) return undefined
    const hasNote = readAreaNote(this.dataDir, config.id) !== undefined
    const map = hasNote ? '' : (readCodemap(this.dataDir) ?? '')
    if (!hasNote && !/^- /m.test(map)) return undefined
    this.saveAgent(config.id, { areaNoteDrafted: true })
    return hasNote ? undefined : this.draftAreaNote(config, map)
  },

  async draftAreaNote(this: Office, config: AgentConfig, map: string): Promise<void> {
    try {
      const text = capDraft(await this.onSide(this.areaNoteAsk)(areaNoteDraftPrompt(config, map)))
      // The agent may have written its own meanwhile.
      if (!text || this.disposed || readAreaNote(this.dataDir, config.id)) return
      writeAreaNote(this.dataDir, config.id, text, { draft: true })
    } catch (error) {
      console.error(`Couldn't draft ${config.id}'s area note`, error)
    }
  },
}

const INSTRUCTIONS_FILE_HEADER = "This project's instructions file (shared by every agent, whatever runs it):"

const AREA_NOTE =
  'This is your own short map of how your area of the code fits together. Where the two disagree, the code is right.'

const DRAFT_NOTE =
  'The app wrote it from the codebase map, not from the code, so rewrite it once you know the area.'

/** Whoever leads coordinates the work and owns no part of the code. */
export const keepsAreaNote = ({ orchestrator, lead }: AgentConfig): boolean => !orchestrator && !lead

const isHire = ({ orchestrator, builtIn }: AgentConfig): boolean => !orchestrator && !builtIn

/** Whether this is a business's checker, whose instructions have nothing of how code fits together. */
const checksForOwner = (config: AgentConfig): boolean => appView() === 'simple' && isOwnReviewer(config)

/** The name that the owner and the team see below checked work. */
const checkerIntro = ({ name }: AgentConfig): string =>
  name && name !== 'Reviewer'
    ? `You are ${name}, ${CHECKER_ROLE}. The owner and the team see "Checked by ${name}" on the work you check.`
    : ''

/** An agent's own instructions, and how to work with its team for those that have one. */
const rolePromptFor = ({ prompt, orchestrator, lead, builtIn }: AgentConfig): string => {
  if (orchestrator) return paragraphs(prompt, LEAD_TEAM)
  return lead && !builtIn ? paragraphs(prompt, SUB_LEAD_TEAM) : prompt
}

/** What holds only in the view that the person uses. */
const viewText = ({ orchestrator, builtIn }: AgentConfig): string => {
  const view = appView()
  if (orchestrator) return paragraphs(view === 'simple' && SIMPLE_LEAD_INSTRUCTION, appGuide(view))
  if (view !== 'simple') return ''
  return builtIn ? SIMPLE_IT_INSTRUCTION : SIMPLE_HIRE_INSTRUCTION
}
