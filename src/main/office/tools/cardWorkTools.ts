/** The tools that serve an agent while it works on a card: waiting, asking, checking, and saying how it ended. */
import { join } from 'node:path'
import { z } from 'zod'
import { DATA_FOLDER } from '../../../shared/app/brand'
import { cutText } from '../../../shared/basics/cutText'
import type { ChangelogEntry } from '../../../shared/board/changelog'
import { CHECK_STEPS, runQuickChecks } from '../../checks/quickChecks'
import { screenshotContent } from '../../checks/screenshots'
import { areaNoteProblem, writeAreaNote } from '../../files/project/areaNotes'
import { entryText } from '../../files/project/changelog'
import { refusal } from '../../tools/toolReply'
import { keepsAreaNote } from '../prompts/prompts'
import { maybeText, texts } from './inputs'
import { type Caller, defineTool } from './tool'

/**
 * The request is passed on under the asking agent's name. The office can still turn it down at the
 * time of the call, even though the tool was offered, and the agent then gets a refusal instead of
 * a promise to repeat to the owner.
 */
const askIt = defineTool({
  name: 'ask_it',
  description:
    "Hand something to IT, the business's built-in helper for connecting tools, accounts and data sources and for tech trouble. It starts right away, with no approval needed, and the owner talks to IT in its chat. Say what the owner wants, in their words, and what they told you.",
  input: {
    request: z
      .string()
      .describe(
        'What needs connecting or fixing, with what you know: which tool, what the team wants to do with it',
      ),
  },
  alwaysLoad: true,
  // The id alone isn't enough: the agent under "it" must also be a built-in one, so another agent
  // that happens to have this id doesn't count. Built-in agents aren't offered the tool, which
  // also keeps IT from handing work to itself.
  offered: ({ office, agent }) => office.agents.get('it')?.config.builtIn === true && !agent.config.builtIn,
  run: ({ office, agent }, { request }) =>
    office.handToIt(agent.info.name, request)
      ? {
          text: `IT has it. Tell the owner "I've asked IT to help you connect that" and that IT's chat (under Tools) is where they'll be taken through it.`,
        }
      : refusal("IT isn't available."),
})

const changelogAdd = defineTool({
  name: 'changelog_add',
  description:
    "Add a work note to the changelog for the card you're working on (or cardId): a finding, a handoff for whoever picks it up, a decision you made. The app already records what the card did when it is done, so don't repeat that. Entries are permanent.",
  input: { title: z.string().describe('A few words'), body: z.string(), cardId: z.string().optional() },
  run: ({ office, agent }, { title, body, cardId }) => {
    // A cardId that is given wins over the card of the current turn. Without either, card stays
    // undefined and the note is logged without a card.
    const card = cardId ? office.cardByAnyId(cardId) : office.turnWork(agent)?.card
    // Refuses only an id that was given and matches nothing. Without this check, a mistyped id
    // would be filed as a note that belongs to no card.
    if (cardId && !card) return refusal(`No card ${cardId}.`)
    // The card's ids and title go into the entry itself. The sprintId matters for finding it
    // again: changelog_read compares the entry's own sprintId, and doesn't look it up through the
    // card.
    const { id } = office.logEntry({
      kind: 'note',
      agentId: agent.info.id,
      cardId: card?.id,
      taskId: card?.taskId,
      cardTitle: card?.title,
      sprintId: card?.sprintId,
      title,
      summary: body,
    })
    return { text: `Added to the changelog (${id})${card ? ` for “${card.title}”` : ''}.` }
  },
})

const changelogRead = defineTool({
  name: 'changelog_read',
  description:
    'Read the changelog: what finished cards did (their reports, files, reviews and work notes), newest first. Filter by card, agent or sprint.',
  input: {
    cardId: z.string().optional(),
    agentId: z.string().optional(),
    sprintId: z.string().optional(),
    limit: z.number().int().min(1).max(50).optional(),
  },
  readOnly: true,
  run: ({ office }, { cardId, agentId, sprintId, limit = 20 }) => {
    // The id given may be of another kind, so it is first turned into the card's own id. If no
    // card matches, the lookup uses the id as it was given, and an id without entries ends in the
    // "Nothing in the changelog" answer, not in a refusal.
    const entries = cardId ? office.changelogFor(office.cardByAnyId(cardId)?.id ?? cardId) : office.changelog
    // A filter that is left out, or empty, lets every entry pass. When both are given, an entry
    // has to match both.
    const isAsked = (entry: ChangelogEntry): boolean =>
      (!agentId || entry.agentId === agentId) && (!sprintId || entry.sprintId === sprintId)
    // Entries are stored oldest first, so the newest are at the end. Filtering comes before
    // cutting, so that the limit counts matching entries only: with 30 matches and a limit of 20,
    // the first 10 are dropped and the answer runs from the 30th down to the 11th.
    const found = entries.filter(isAsked).slice(-limit).toReversed()
    const text = found.map(entry => entryText(entry, office.nameOf(entry.agentId))).join('\n\n')
    return { text: text || 'Nothing in the changelog for that yet.' }
  },
})

const waitFor = defineTool({
  name: 'wait_for',
  description:
    "Park the card you're working on until other cards are done, when you can't continue without them. Your turn ends, and you get a new one, with what they did, once they are all done. Don't work around the gap or end the task instead.",
  input: {
    cardIds: texts.min(1).describe('The cards (or task ids) you need done first'),
    reason: z.string().describe('One short line on what you need from them'),
  },
  alwaysLoad: true,
  // The office does the parking and words the answer, which goes to the agent as it stands. The
  // schema asks for at least one id, since a wait for nothing would have no end to look for.
  run: ({ office, agent }, { cardIds, reason }) => office.waitFor(agent, cardIds, reason),
})

const claimFiles = defineTool({
  name: 'claim_files',
  description:
    'Claim files your card needs beyond its Touches, before you edit them. Free files are yours at once. If another running card is editing one, the answer says what to do: on your own branch you edit your copy anyway; in a shared folder you finish everything else and end your turn, and your card picks up by itself once that card is done. Never ask the other card to make your change.',
  input: {
    paths: texts.min(1).describe('Project-relative paths of the files you need to edit'),
    why: z.string().describe('One short line on why'),
  },
  alwaysLoad: true,
  // The office decides per agent what is free and what to do about the rest; its answer is
  // returned unchanged.
  run: ({ office, agent }, { paths }) => office.claimFilesFor(agent, paths),
})

/**
 * Shared by ask_user and finish_card, so both offer at most six buttons. In zod, describe returns
 * a new schema, so the text that each tool adds doesn't show up in the other.
 */
const answers = texts.max(6).optional()

const askUser = defineTool({
  name: 'ask_user',
  description:
    "Ask the user for something only a person can provide (signing in, a key or secret, a payment, a manual step, a decision that's theirs), when working a card. The card waits for their answer and your turn ends; you get the answer in a new turn on the card. Don't guess or end the task instead.",
  input: {
    question: z.string().describe('What you need, in a sentence or two the user can act on'),
    options: answers.describe(
      `Answers to offer as buttons, if the choice is between a few; they can always type their own. Mark the one you'd pick with "(recommended)": an unattended run takes it.`,
    ),
  },
  alwaysLoad: true,
  run: ({ office, agent }, { question, options }) => office.askUser(agent, question, options),
})

/**
 * The longest doubt that is saved on a card, in the sense of cutText.
 */
const LONGEST_DOUBT = 120

/**
 * The order of steps matters: the doubt and the stakes are saved on the card first, then the
 * office ends the card, and the work note is added last, only if that succeeded.
 */
const finishCard = defineTool({
  name: 'finish_card',
  description:
    'Say how your card ended, as the last thing you do on it. "done" means the work is finished. "needs_input" means work is left and you need the user (whether to carry on, which way to go): give the question, and the card waits for the answer. Never end a report with a question instead. The app moves the card to its next column itself, so don\'t move it with board_update_card. note saves a handoff on the card\'s Work notes in the same call, instead of a notes_write first.',
  input: {
    status: z.enum(['done', 'needs_input']),
    question: maybeText('needs_input: what you need from the user, in a sentence or two'),
    options: answers.describe('needs_input: answers to offer as buttons; Carry on and Stop when left out'),
    note: z
      .object({ title: z.string(), body: z.string() })
      .optional()
      .describe("A work note for whoever picks the card up next: what's left, a finding, a trap"),
    sure: z
      .boolean()
      .optional()
      .describe(
        "done: true when you're sure the result is right; false when you aren't sure about some part (say which in unsureAbout). Be honest: it decides whether someone checks it.",
      ),
    unsureAbout: maybeText(
      "done with sure false: what you're not sure about, in a few words (e.g. the pricing line)",
    ),
    stakes: z
      .enum(['low', 'normal', 'high'])
      .optional()
      .describe(
        'Only to correct how much this job matters, if it was set wrong: high when it goes to a customer, money or the public',
      ),
  },
  alwaysLoad: true,
  run: async ({ office, agent }, { status, question, options, note, sure, unsureAbout = '', stakes }) => {
    // Looked up before the card is ended, because the note below still needs it afterwards. For an
    // agent that has parked, the card is left undefined: no doubt, stakes or note is saved, but
    // the office is still asked and gives the reply.
    const card = office.hasParked(agent) ? undefined : office.turnWork(agent)?.card
    // Saved before office.finishCard is called, so that the values are on the card by the time it
    // is ended. With needs_input, sure and stakes are ignored.
    if (card && status === 'done') {
      // Only an explicit false counts as a doubt; leaving sure out has the same effect as true. A
      // doubt without words still has to be visible, so an unsureAbout of "  " is trimmed to
      // nothing and becomes "part of it". The unsure key is passed in either case, while stakes is
      // passed only when it was given.
      const unsure = sure === false ? cutText(unsureAbout.trim(), LONGEST_DOUBT) || 'part of it' : undefined
      office.saveCard({ id: card.id, unsure, ...(stakes && { stakes }) })
    }
    const reply = await office.finishCard(agent, status, question, options)
    // When the office refuses, the note isn't saved. The agent can then correct the call and send
    // the same note again without leaving two copies.
    if (!note || !card || reply.isError) return reply
    return { text: `${reply.text} Saved work note ${office.saveWorkNote(card, note, agent.info.id).id}.` }
  },
})

/** The files of another computer aren't here to be run or looked at. */
const isLocal = ({ office, agent: { turn } }: Caller): boolean => !(turn ? turn.runner : office.runner())

/**
 * The turn's own folder comes first, because a turn can work in another folder than the one the
 * agent is set up with. Outside a turn, the configured folder is used.
 */
const folderOf = ({ agent }: Caller): string => agent.turn?.cwd ?? agent.config.cwd

const runChecks = defineTool({
  name: 'run_checks',
  description:
    'Check your change in one call: the typecheck, the unit tests related to the files you changed, then only the e2e specs that touch them (after the build they need). It answers with the failures only (file, test, error, saved screenshots), nothing that passed. Use it instead of running tsc, vitest and playwright yourself. After fixing, "failed: true" re-runs just what failed.',
  input: {
    only: z.array(z.enum(CHECK_STEPS)).optional().describe('Just these steps; all three when left out'),
    failed: z.boolean().optional().describe('Re-run only what failed in the last run_checks'),
    files: texts
      .optional()
      .describe('Project-relative files to check against, instead of what git says changed'),
    specs: texts.optional().describe('E2E specs to run, instead of the ones picked from your changes'),
  },
  alwaysLoad: true,
  offered: isLocal,
  run: async (caller, options) => {
    const { turn, abort } = caller.agent
    // Only a turn with a wtCard gets the work branch as its base. In other cases base is
    // undefined, and it is left to runQuickChecks what to compare with.
    const base = turn?.wtCard ? caller.office.settings.workBranch : undefined
    // Set before the checks start, so that the turn is marked even when they fail, throw or are
    // aborted.
    if (turn) turn.ranCommands = true
    // The base is spread in last and isn't part of the tool's input, so the agent can't choose it.
    // The signal lets the checks be stopped along with the agent.
    const { ok, text } = await runQuickChecks(folderOf(caller), { ...options, base }, abort?.signal)
    // Failed checks are returned as a refusal, so the agent sees the call itself as failed and not
    // as a plain text to read past.
    return ok ? { text } : refusal(text)
  },
})

/**
 * Relative to the folder that the agent works in. The tool's description shows it in this form,
 * and the full path is joined together only when the tool runs.
 */
const SCREENSHOTS = `${DATA_FOLDER}/screenshots`

const viewScreenshots = defineTool({
  name: 'view_screenshots',
  description: `See the screenshots an e2e run saved (${SCREENSHOTS}), several in one call, newest first. Without match you get those of the latest run. Use it instead of reading them one at a time.`,
  input: {
    match: maybeText(`Words the path must contain, like a spec's folder or "dark"`),
    limit: z.number().int().min(1).max(8).optional().describe('How many, at most (4 when left out)'),
  },
  readOnly: true,
  alwaysLoad: true,
  offered: isLocal,
  // The folder is worked out at each call, since it depends on the turn. The relative path is
  // passed along as well, next to the full one that is read from.
  run: async (caller, options) => ({
    content: [...(await screenshotContent(join(folderOf(caller), SCREENSHOTS), options, SCREENSHOTS))],
  }),
})

const updateAreaNote = defineTool({
  name: 'update_area_note',
  description:
    "Replace your area note: your short map of how your area of the code fits together (its structure, key files and their roles, conventions, traps), at most 600 words. It is in your instructions at the start of every card. Call this only when a card changed your area's structure (a new module, a responsibility that moved, a new convention), not after every card. Send the whole note: it replaces the old one.",
  input: { content: z.string().describe('The whole note, in Markdown') },
  offered: ({ agent }) => keepsAreaNote(agent.config),
  run: ({ office, agent }, { content }) => {
    // A blank note is caught first, with a message of its own: because the content replaces the
    // old note, saving it would wipe out what was there. areaNoteProblem judges only notes that
    // have some text.
    const problem = content.trim() ? areaNoteProblem(content) : 'The note is empty. Send the whole note.'
    if (problem) return refusal(problem)
    // Stored under the agent's id, without merging in the old note. That is why the description
    // insists on the whole text.
    writeAreaNote(office.dataDir, agent.config.id, content)
    return { text: 'Area note saved. You and your next cards start from it.' }
  },
})

/**
 * The tools above aren't exported one by one, so a new one has to be added here to be used outside
 * this module. Being listed doesn't mean being offered: some have an offered check that depends on
 * the caller.
 */
export const CARD_WORK_TOOLS = [
  askIt,
  changelogAdd,
  changelogRead,
  waitFor,
  claimFiles,
  askUser,
  finishCard,
  runChecks,
  viewScreenshots,
  updateAreaNote,
]
