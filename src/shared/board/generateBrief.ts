/** A new card from the person's own words: a model fills in its sections, which the person then checks. */
import { unique } from '../basics/lists'
import { unfenced } from '../basics/modelAnswers'
import type { GeneratedCard } from '../channels/board'
import { briefFrom, partsFromBrief, titleFrom } from './briefs'
import { SCOPES } from './jobs'

/**
 * Up to this many paths are shown as they are; the folded outline of a larger project is cut to
 * the same length.
 */
const MAX_OUTLINE = 150

/**
 * Asks once, without a retry: a blank request or answer throws, and a failure of the model passes
 * through to the caller. An answer in an unexpected shape is no error, because the parser falls
 * back to what text there is.
 */
export const generateBrief = async (
  description: string,
  paths: readonly string[],
  ask: (prompt: string) => Promise<string>,
): Promise<GeneratedCard> => {
  if (!description.trim()) throw new Error('Describe your issue first.')
  const answer = await ask(newCardPrompt(description, paths))
  if (!answer.trim()) throw new Error('The card came back empty. Try again.')
  return parseNewCard(answer, description)
}

/** What the model sees of a project: all its files or, of a large one, the folders two deep and the files at the top. */
export const projectOutline = (paths: readonly string[]): readonly string[] => {
  if (paths.length <= MAX_OUTLINE) return paths
  // Takes one or two leading folders, so "src/ui/deep/1.ts" gives "src/ui/" and "z/a.ts" gives
  // "z/". A file at the top matches nothing and drops out here, to be added after the folders.
  const folders = paths.flatMap(path => /^(?:[^/]*\/){1,2}/.exec(path)?.[0] ?? [])
  // Folders come first, so the cut drops files at the top before it drops a folder.
  return [...unique(folders).toSorted(), ...paths.filter(path => !path.includes('/'))].slice(0, MAX_OUTLINE)
}

const newCardPrompt = (description: string, paths: readonly string[] = []): string => {
  const outline = projectOutline(paths)
  const which = outline.length
    ? "Use only paths from the project's files below."
    : 'Name folders only when the request does.'
  return [
    'Turn this request into a task card for a software team.',
    `Rules:
- The first line is "Title: " and a short title: under 60 characters, sentence case, no full stop.
- Then an empty line and the card, with exactly the sections "## Problem", "## Solution", "## Done when" and "## Touches", in this order.
- Problem is what is wrong or missing, in a sentence or two. Solution is what to build or change. Done when is a short list of outcomes that can be checked.
- Touches begins with a scope line: "Scope: project" (work in this project), "Scope: app" (the product's app, shipped to everyone) or "Scope: website" (the marketing site). Then it lists the files or folders it will likely touch, one per line as "- path". ${which}
- Use only what the request says or clearly implies. Invent no numbers or requirements.
- Output the title and the card only: no preamble, explanation or code fence.`,
    ...(outline.length ? [["The project's files:", ...outline].join('\n')] : []),
    `Request:\n${description.trim()}`,
  ].join('\n\n')
}

/** Reads the model's answer. One of any other shape still gives a card, with that text as its brief. */
export const parseNewCard = (answer: string, description: string): GeneratedCard => {
  // The fence has to go first, since the title is only looked for at the very start of the text.
  const text = unfenced(answer)
  // A single "#" counts as a title but "##" doesn't, or an answer that begins with "## Problem"
  // would lose that heading. Without a match both parts are empty, and the whole text stays as the
  // rest.
  const [line = '', said = ''] = /^(?:title:|#(?!#))(.*)/i.exec(text) ?? []
  const title = said.trim().replaceAll(/^["“]|["”]$/g, '') || titleFrom(description)
  const rest = text.slice(line.length).trim()
  const parts = partsFromBrief(rest)
  // An answer of only "Title: Fix it" leaves no rest, so the person's own words become the brief.
  if (!parts) return { title, brief: rest || description.trim() }

  const { problem, solution, doneWhen, context } = parts
  const files = parts.files?.map(path => path.replaceAll(/^`|`$/g, '')).filter(Boolean)
  // "App" becomes "app", while an unknown scope such as "moon" is dropped and doesn't fail the
  // card.
  const scope = SCOPES.find(each => each === parts.scope?.trim().toLowerCase())
  // Spreading undefined or 0 adds nothing, so absent files or scope leave no key behind.
  const sections = { problem, solution, doneWhen, ...(files?.length && { files }), ...(scope && { scope }) }
  // The brief is rebuilt from the cleaned sections, so a dropped scope is missing there too. The
  // context goes into the brief alone, not into a field of its own.
  return { title, brief: briefFrom({ ...sections, context }), ...sections }
}
