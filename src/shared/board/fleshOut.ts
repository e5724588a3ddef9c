/** A brief for a card that says too little to work from, drafted by a model. */
import { cutText } from '../basics/cutText'
import { textOf } from '../basics/modelAnswers'
import { isRecord, isText } from '../basics/shapes'
import { BRIEF_SECTIONS, type BriefSections, SCOPES } from './jobs'

export const isThin = ({ problem, solution, doneWhen }: BriefSections): boolean =>
  [problem, solution, doneWhen].some(section => !section?.trim())

/** What is left of a card's drafted brief after an edit: what somebody wrote counts over it, and a whole brief ends it. */
export const draftAfter = (
  draft: BriefSections,
  before: BriefSections,
  card: BriefSections,
): BriefSections | undefined => {
  if (isThin(before) && !isThin(card)) return undefined
  const written = BRIEF_SECTIONS.filter(key => card[key]?.length && String(card[key]) !== String(before[key]))
  return written.length ? { ...draft, ...Object.fromEntries(written.map(key => [key, card[key]])) } : draft
}

/** A card after an edit, with what is left of its drafted brief. */
export const withDraftAfter = <Card extends BriefSections & { readonly draftBrief?: BriefSections }>(
  before: BriefSections,
  card: Card,
): Card => (card.draftBrief ? { ...card, draftBrief: draftAfter(card.draftBrief, before, card) } : card)

type ThinCard = {
  readonly title: string
  readonly description: string
  readonly team: readonly { readonly id: string; readonly name: string; readonly role: string }[]
  /** What the project tells every agent. */
  readonly instructions?: string | undefined
}

/** Asks for a draft, and once more when the answer can't be used. */
export const fleshOut = async (
  card: ThinCard,
  ask: (prompt: string) => Promise<string>,
): Promise<BriefSections> => {
  const first = parseDraft(await ask(fleshOutPrompt(card)))
  const last = 'error' in first ? parseDraft(await ask(fleshOutPrompt(card, first.error))) : first
  if ('draft' in last) return last.draft
  throw new Error(`Couldn't flesh out the card: ${last.error}. Try again, or write the brief yourself.`)
}

const LONGEST_INSTRUCTIONS = 8000

const fleshOutPrompt = (
  { title, description, team, instructions = '' }: ThinCard,
  problem?: string,
): string => {
  const members = team.map(({ id, name, role }) => `- ${id}: ${name}, ${role}`)
  const rules = cutText(instructions.trim(), LONGEST_INSTRUCTIONS)
  return [
    'Turn this board card into a structured brief an agent can work from without guessing.',
    `Card title: ${title}\nCard text: ${description.trim() || '(none)'}`,
    `Team:\n${members.join('\n') || '- (none)'}`,
    rules && `Project instructions:\n${rules}`,
    RULES,
    problem && `Your last answer couldn't be used: ${problem}. Answer again with the JSON only.`,
  ]
    .filter(Boolean)
    .join('\n\n')
}

const RULES = `Rules:
- problem says what is wrong or missing, as a spec, not as a narration.
- solution says what to build or change in this project.
- doneWhen says what must be true for a reviewer to pass it.
- files are the paths or areas that it likely touches; there may be none.
- scope is "app", "project" or "website".
- Invent no requirement, and keep it as small as the card asks.
- Output JSON only: {"problem": "...", "solution": "...", "doneWhen": "...", "files": ["..."], "scope": "app"}`

/** Reads the model's answer: the draft, or what is wrong with it. */
const parseDraft = (answer: string): { readonly draft: BriefSections } | { readonly error: string } => {
  const [start, end] = [answer.indexOf('{'), answer.lastIndexOf('}')]
  if (start < 0 || end < start) return { error: "it wasn't JSON" }
  let parsed: unknown
  try {
    parsed = JSON.parse(answer.slice(start, end + 1))
  } catch {
    return { error: "it wasn't valid JSON" }
  }
  const { files, scope, ...given } = isRecord(parsed) ? parsed : {}
  const texts = {
    problem: textOf(given.problem),
    solution: textOf(given.solution),
    doneWhen: textOf(given.doneWhen),
  }
  const empty = Object.entries(texts).flatMap(([name, text]) => (text ? [] : name))
  if (empty.length) return { error: `${empty.join(', ')} ${empty.length === 1 ? 'was' : 'were'} empty` }
  if (!Array.isArray(files) || !files.every(isText)) return { error: "files wasn't a list of strings" }
  if (!isText(scope) || !SCOPES.some(each => each === scope))
    return { error: `scope wasn't one of ${SCOPES.join(', ')}` }
  return { draft: { ...texts, files: files.map(textOf).filter(Boolean), scope } }
}
