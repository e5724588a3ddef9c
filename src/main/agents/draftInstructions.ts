/** A specialist's instructions, written or changed by a model. */
import { cutText } from '../../shared/basics/cutText'
import { messageOf } from '../../shared/basics/messageOf'
import { unfenced } from '../../shared/basics/modelAnswers'
import { paragraphs } from '../../shared/basics/words'
import type { AgentSketch } from '../../shared/channels/agents'
import { ANY_TEXT, textInFolder } from '../files/inFolder'
import { stripBuiltIns } from './builtInPrompts'

type Member = { readonly name: string; readonly role: string }

/**
 * Sends one prompt to a model and resolves to its raw answer. A rejection is reworded in
 * instructionsFrom.
 */
type Ask = (prompt: string) => Promise<string>

/** What the model knows of where the agent will work. */
type DraftContext = {
  /** What the project tells every agent. */
  readonly project?: string | undefined
  /** The other agents. */
  readonly team?: readonly Member[]
}

/**
 * Takes the first file that has text after trimming, so a blank AGENTS.md gives way to CLAUDE.md.
 * With neither, project stays undefined and contextText leaves out its heading.
 */
export const draftContext = (folder: string, team: readonly Member[]): DraftContext => {
  const project = ['AGENTS.md', 'CLAUDE.md']
    .map(name => textInFolder(folder, name, ANY_TEXT)?.trim())
    .find(Boolean)
  // Exactly 6000 still goes in whole. The ellipsis is added only to a text that was cut, so the
  // model can tell that there was more.
  const isLong = project !== undefined && project.length > MAX_PROJECT
  return { project: isLong ? `${cutText(project, MAX_PROJECT)}\n…` : project, team }
}

const MAX_PROJECT = 6000

/**
 * Blank names and roles are refused before the model is asked, so no request is spent on a sketch
 * that can't give a useful answer.
 */
export const draftAgent = async (sketch: AgentSketch, context: DraftContext, ask: Ask): Promise<string> => {
  if (!sketch.name.trim() || !sketch.role.trim())
    throw new Error('Give the specialist a name and a role first.')
  return instructionsFrom(agentDraftPrompt(sketch, context), ask)
}

/**
 * A blank change returns the very text that came in, without asking and without the cleaning that
 * an answer gets.
 */
export const changeAgent = async (
  instructions: string,
  change: string,
  agent: Member,
  context: DraftContext,
  ask: Ask,
): Promise<string> =>
  change.trim()
    ? instructionsFrom(agentChangePrompt(instructions, change, agent, context), ask)
    : instructions

/**
 * Blank notes drop out twice: rules() filters the empty rule, and the paragraph with the notes
 * isn't written. The rule and the notes it speaks of therefore appear together or not at all.
 */
export const agentDraftPrompt = ({ name, role, rough = '' }: AgentSketch, context: DraftContext): string =>
  paragraphs(
    'Write the instructions for a new specialist agent on an AI team.',
    rules(
      ...SHAPE,
      'Fit them to this project: its words, folders and conventions.',
      'Stay under 300 words, in plain Markdown and the second person.',
      rough.trim() && "Keep everything the user's notes ask for.",
      'Output the instructions only, without preamble, explanation or code fence.',
    ),
    `Name: ${name.trim()}\nRole: ${role.trim()}`,
    rough.trim() && `The user's notes:\n${rough.trim()}`,
    contextText(context),
  )

/**
 * The current instructions go in whole, since the answer replaces them rather than being merged
 * into them.
 */
const agentChangePrompt = (
  instructions: string,
  change: string,
  { name, role }: Member,
  context: DraftContext,
): string =>
  paragraphs(
    "Rewrite this specialist agent's instructions as instructed.",
    rules(
      'Change only what is asked and keep the rest, Markdown included.',
      NOTHING_BUILT_IN,
      'Output the new instructions only, without preamble, explanation or code fence.',
    ),
    `Instruction: ${change.trim()}\nAgent: ${name} (${role || NO_ROLE})`,
    `Instructions:\n${instructions}`,
    contextText(context),
  )

const NO_ROLE = 'no role given'

/**
 * Both prompts carry this rule, but nothing relies on the model keeping it: instructionsFrom takes
 * such a section out of the answer anyway.
 */
const NOTHING_BUILT_IN =
  'Add no section on working with the lead, reporting, briefs, the board or asking the user: the app adds that itself.'

/**
 * Each string becomes one bullet under "Rules:", so none may hold a line break of its own.
 */
const SHAPE = [
  'Begin with one or two sentences on who they are and what they own in this project.',
  'Then "## How to work": short, concrete rules for the role (scope, method, which sources or tools to trust and how to cite them, what to check before handing back).',
  'Then "## Good output": what a finished piece of work looks like, and where it is saved.',
  NOTHING_BUILT_IN,
]

/**
 * The separator carries the dash, so the heading gets none: rules('a', '', 'b') gives "Rules:", "-
 * a" and "- b" on three lines.
 */
const rules = (...given: readonly string[]): string => ['Rules:', ...given.filter(Boolean)].join('\n- ')

/**
 * An empty context is allowed: without a team the list defaults to empty and its heading is left
 * out too. A blank role is written out, so that no line ends in a bare colon.
 */
const contextText = ({ project, team = [] }: DraftContext): string => {
  const members = team.map(({ name, role }) => `- ${name}: ${role || NO_ROLE}`)
  return paragraphs(
    project && `The project's instructions:\n${project}`,
    members.length > 0 && ["The rest of the team (don't overlap their work):", ...members].join('\n'),
  )
}

/** Models repeat what the app adds to every agent's instructions, however they are asked. */
const instructionsFrom = async (prompt: string, ask: Ask): Promise<string> => {
  // The message of the failure is put behind a plain sentence for the person, and the original
  // error stays reachable as the cause.
  const answer = await ask(prompt).catch((error: unknown) => {
    throw new Error(`Couldn't write the instructions: ${messageOf(error)}`, { cause: error })
  })
  // The section goes first: its heading is one of the app's own texts too.
  const sections = unfenced(answer)
    .split(/^(?=#+[ \t])/m)
    .filter(section => !/^#+[ \t]+working with the lead/i.test(section))
  // The split looks ahead without consuming anything, so each heading stays at the start of its
  // section and joining restores the text minus what was filtered. A section reaches to the next
  // heading of whatever level.
  const instructions = stripBuiltIns(sections.join('')).trim()
  // An answer can consist of nothing but what was just removed. Throwing keeps a caller from
  // taking an empty text for the new instructions.
  if (!instructions) throw new Error('The instructions came back empty. Try again.')
  return instructions
}
