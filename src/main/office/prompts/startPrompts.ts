/** What the manager and a new hire are asked while the hire gets started. */
import type { AgentConfig, StartItem } from '../../../shared/agents/agents'
import { roleOf } from '../../../shared/agents/roleOf'
import { cutText } from '../../../shared/basics/cutText'
import { paragraphs } from '../../../shared/basics/words'
import type { Note } from '../../../shared/documents/notes'
import type { Area } from '../../../shared/focused/business'

/** The most rows of a Getting started list. */
export const MAX_ITEMS = 6

/**
 * Asks the manager for a new hire's pack. Blank instructions or an area without knowledge hand
 * `paragraphs` an empty value, so no heading is left with nothing under it.
 */
export const packPrompt = (hire: AgentConfig, instructions: string, area: Area | undefined): string => {
  // May be empty, and then the brackets go too: "Ana (Bookkeeper) just joined the Sales team"
  // becomes "Ana just joined the Sales team".
  const role = roleOf(hire)
  const team = area ? `the ${area.name} team` : 'the team'
  // The instructions are cut at 2000, while what the area knows goes in whole. The form comes
  // last, right before the reply it governs.
  return paragraphs(
    `[New hire] ${hire.name}${role ? ` (${role})` : ''} just joined ${team}. Write their getting-started pack from what you know about the business, so they start the way a good new hire would.`,
    instructions.trim() && `Their instructions:\n${cutText(instructions.trim(), 2000)}`,
    area?.knows && `What ${team} needs to know:\n${area.knows}`,
    PACK_FORM,
  )
}

/**
 * Asks for nothing around the pack because `firstStartPrompt` quotes a pack's whole body to the
 * hire, where a greeting would read as part of it.
 */
const PACK_FORM = `Reply with only the pack, in Markdown, under 300 words, with exactly these four sections:
## The business
About five short lines: what it sells and to whom, how it works, what a good month looks like.
## Your role
What they own, and what they won't touch.
## What good looks like
How their work will be judged, with real numbers where you know them.
## Your first job
The first thing you'll hand them, in two or three sentences.

Use no tools and ask no questions. Where you don't know something, say so in a few words; they'll ask the owner. No greeting, no sign-off, nothing before or after the pack.`

/**
 * The hire's first prompt. With a pack, the body stands in the prompt, and the title and id let
 * the hire find the document again. Without one, `manager` goes unused and the hire is sent to its
 * instructions and the business's files. The checklist request follows in both cases.
 */
export const firstStartPrompt = (manager: string, pack: Note | undefined): string =>
  paragraphs(
    pack
      ? `Welcome to the team. ${manager} wrote your getting-started pack. It's saved as the document “${pack.title}” (id ${pack.id}), and here it is, so there's no need to open it:\n\n<starter-pack>\n${pack.body}\n</starter-pack>`
      : "Welcome to the team. There's no getting-started pack yet: work from your instructions and what the business folder and documents tell you.",
    CHECKLIST_FORM,
  )

/**
 * Filled in when the module loads, so `MAX_ITEMS` must be declared above; the text then reads "at
 * most 6 items". The quoted kinds are values that code compares: `startQuestionsPrompt` marks an
 * item by its kind "read".
 */
const CHECKLIST_FORM = `Then call \`start_checklist\` once, with what you truly need before your first job, at most ${MAX_ITEMS} items. Each is one of:
- "question": something only the owner can answer, in one plain sentence, e.g. "Which customers matter most to you?"
- "tool": a tool or account you need, saying what for in plain words, e.g. "Where you keep your bookings, to see who is coming."
- "read": a document or file to read, e.g. "Last month's newsletter."
Ask only what you can't work out or sensibly assume. If you need nothing, call it with no items. Never ask for passwords, keys or sign-in codes. Don't start any work yet: your first job starts once the owner has answered.

After the call, reply to the owner with one short, friendly sentence.`

/** The manager answers what it can before the owner is asked. */
export const startQuestionsPrompt = (who: string, rows: readonly StartItem[]): string =>
  paragraphs(
    `[Getting started questions] ${who} just joined and listed what they need from the owner. Answer each one from what you actually know (the owner's answers so far, the business facts, documents). Where you would only be guessing, or it is about money, a promise to a customer, sending anything outside the business, or a sign-in, write ASK and it goes to the owner.`,
    rows
      .map(({ kind, text }, at) => `${at + 1}. ${kind === 'read' ? 'Something to read: ' : ''}${text}`)
      .join('\n'),
    `Reply with only one line per item, in order: "1: <your answer, one or two plain sentences>" or "1: ASK". For something to read, answer with where it is (a document's title) or ASK. Don't call any tools.`,
  )

/**
 * Unlike `startQuestionsPrompt`, this leaves no ASK as a way out: the owner has already passed the
 * question over, so the manager must settle it, if need be with a guess that is marked as one.
 */
export const guessPrompt = (hireName: string, question: string): string =>
  `[New hire question] ${hireName} asked the owner: “${question}” The owner skipped it, so it is yours. Reply with only the answer, from what you know about the business, in one or two plain sentences. If you don't know, give the safest sensible assumption and say that it is a guess. Don't call any tools.`
