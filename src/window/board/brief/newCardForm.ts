/** The form of a new card, and the card that it makes. */
import type { CardPatch } from '../../../shared/board/board'
import { briefFrom, titleFrom } from '../../../shared/board/briefs'
import type { GeneratedCard } from '../../../shared/channels/board'

export type CardForm = {
  readonly title: string
  readonly problem: string
  readonly solution: string
  readonly doneWhen: string
  /** One path a line. */
  readonly files: string
  readonly scope: string
  /** Empty when the lead plans it. */
  readonly agent: string
}

export type NewCard = CardPatch & { readonly title: string; readonly description: string }

export const emptyForm = (agent = ''): CardForm => ({
  title: '',
  problem: '',
  solution: '',
  doneWhen: '',
  files: '',
  scope: '',
  agent,
})

/** What a model drafted, in the fields. A draft without sections is all problem. */
export const formFrom = (drafted: GeneratedCard, agent: string): CardForm => {
  const { title, brief, problem, solution = '', doneWhen = '', files = [], scope = '' } = drafted
  return {
    title,
    problem: problem || (solution || doneWhen ? '' : brief),
    solution,
    doneWhen,
    files: files.join('\n'),
    scope,
    agent,
  }
}

/** The fields that the person changed while the model wrote. They stay theirs. */
export const typedSince = (before: Readonly<Record<string, string>>, now: CardForm): Partial<CardForm> =>
  Object.fromEntries(Object.entries(now).filter(([name, text]) => text !== before[name]))

/** Paths may be pasted as a list in Markdown. */
const fileList = (text: string): readonly string[] =>
  text.split('\n').flatMap(
    line =>
      line
        .trim()
        .replace(/^[-*]\s+/, '')
        .replaceAll(/^`|`$/g, '') || [],
  )

/** A scope or an agent alone is nothing to save. */
export const hasContent = ({ title, problem, solution, doneWhen, files }: CardForm): boolean =>
  [title, problem, solution, doneWhen, files].some(text => text.trim())

/** The description gives at most the title: a card is made of the fields. */
export const cardFrom = (form: CardForm, description: string): NewCard => {
  const files = fileList(form.files)
  const sections = {
    problem: form.problem.trim() || undefined,
    solution: form.solution.trim() || undefined,
    doneWhen: form.doneWhen.trim() || undefined,
    files: files.length ? files : undefined,
    scope: form.scope || undefined,
  }
  return {
    title: form.title.trim() || titleFrom(sections.problem ?? description),
    ...sections,
    description: briefFrom(sections),
    assignee: form.agent || undefined,
  }
}
