/**
 * The brief: the Markdown text that tells an agent its work, kept as a card's description or a task's brief.
 * Its sections are Problem, Solution, Done when, Touches and Context, in this order; a plain text has none.
 * A card also holds the first four as fields, and both sides follow each other.
 */
import { cutText } from '../basics/cutText'
import type { BoardCard, CardPatch } from './board'
import { BRIEF_SECTIONS, BRIEF_TEXTS, type BriefParts, type BriefSections } from './jobs'

/** Writes a brief from its parts; empty ones get no section. A context of other sections alone stands as they do. */
export const briefFrom = ({ problem, solution, doneWhen, files, scope, context }: BriefParts): string =>
  Object.entries({
    Problem: problem,
    Solution: solution,
    'Done when': doneWhen,
    Touches: touchesFrom({ files, scope }),
    Context: context,
  })
    .flatMap(([heading, body]) => {
      const text = body?.trim()
      if (!text) return []
      return heading === 'Context' && /^##[ \t]/.test(text) ? text : `## ${heading}\n\n${text}`
    })
    .join('\n\n')

const touchesFrom = ({ files = [], scope }: Pick<BriefParts, 'files' | 'scope'>): string => {
  const paths = files.map(path => path.trim()).filter(Boolean)
  return [scope && `Scope: ${scope}`, ...paths.map(path => `- ${path}`)].filter(Boolean).join('\n')
}

/** Reads a brief's parts back. A text without a Problem, Solution or Done when is no brief but plain text. */
export const partsFromBrief = (text: string): BriefParts | undefined => {
  if (!text.includes('##')) return undefined // Nearly all texts of a long board.
  const { sections } = cutAtHeadings(text)
  const latest = (heading: string) => sections.findLast(section => section.heading === heading)?.body
  const touches = touchesIn(sections)
  const files = touches.flatMap(line => FILE.exec(line)?.[1] ?? [])
  const others = sections.filter(({ heading }) => !OWN_HEADINGS.has(heading)).map(({ whole }) => whole)
  const parts = {
    problem: latest('problem') || undefined,
    solution: latest('solution') || undefined,
    doneWhen: latest('done when') || undefined,
    files: files.length ? files : undefined,
    scope: touches.flatMap(line => SCOPE.exec(line)?.[1] ?? []).at(-1),
    context: [latest('context'), ...others].filter(Boolean).join('\n\n') || undefined,
  }
  return parts.problem || parts.solution || parts.doneWhen ? parts : undefined
}

const FILE = /^[-*]\s+(.+)/
const SCOPE = /^scope:\s*(.+)/i

const touchesIn = (sections: readonly Section[]): readonly string[] =>
  sections
    .filter(({ heading }) => heading === 'touches')
    .flatMap(({ body }) => body.split('\n').map(line => line.trim()))

/** Whether a brief is written in sections. Those follow every edit of them: one that is emptied must not stay in it. */
export const hasOwnSections = (text: string): boolean => {
  const { problem, solution } = partsFromBrief(text) ?? {}
  return Boolean(problem ?? solution)
}

/** What stays of a description when it is written anew from a card's fields: all that none of them holds. */
export const contextOf = (description: string): string | undefined => {
  const parts = partsFromBrief(description)
  if (!parts) return description.trim() || undefined
  const { opening, sections } = cutAtHeadings(description)
  return [opening, parts.context, wordsBelowFiles(sections)].filter(Boolean).join('\n\n') || undefined
}

/** Whoever adds a thought at the end of a brief mostly writes it below the files. */
const wordsBelowFiles = (sections: readonly Section[]): string =>
  touchesIn(sections)
    .filter(line => !FILE.test(line) && !/^scope:/i.test(line))
    .join('\n')
    .trim()

/**
 * Has a description say what a card's fields say now. All else stays where it stands, so that what somebody writes
 * beside it at the same time still finds its place.
 */
export const revisedBrief = (description: string, fields: BriefSections): string => {
  if (!partsFromBrief(description)) return briefFrom({ ...fields, context: contextOf(description) })
  const { problem, solution, doneWhen } = fields
  const { opening, sections } = cutAtHeadings(description)
  const touches = [touchesFrom(fields), wordsBelowFiles(sections)].filter(Boolean).join('\n\n')
  const now = [
    ...cutAtHeadings(briefFrom({ problem, solution, doneWhen })).sections,
    ...(touches ? [{ heading: 'touches', body: touches, whole: `## Touches\n\n${touches}` }] : []),
  ]
  const revised = sections.flatMap((section, at) => {
    const { heading, body } = section
    if (!FIELD_HEADINGS.includes(heading)) return section
    // Of several, the last one counts.
    if (sections.findLastIndex(other => other.heading === heading) !== at) return []
    const next = now.find(other => other.heading === heading)
    return next?.body === body ? section : (next ?? [])
  })
  for (const section of now) {
    if (revised.some(({ heading }) => heading === section.heading)) continue
    const before = FIELD_HEADINGS.slice(0, FIELD_HEADINGS.indexOf(section.heading))
    revised.splice(revised.findLastIndex(({ heading }) => before.includes(heading)) + 1, 0, section)
  }
  return [opening, ...revised.map(({ whole }) => whole)].filter(Boolean).join('\n\n')
}

/** The sections that a card also holds as fields, in their order. */
const FIELD_HEADINGS: readonly string[] = ['problem', 'solution', 'done when', 'touches']

/** All of a brief but its Problem, Solution and Done when, as it is written. */
export const besideSections = (description: string): string => {
  const { opening, sections } = cutAtHeadings(description)
  const others = sections.filter(({ heading }) => !['problem', 'solution', 'done when'].includes(heading))
  return [opening, ...others.map(({ whole }) => whole)].filter(Boolean).join('\n\n')
}

/**
 * Adds a section at the end of a brief. Headings within the added text go one level down: a brief in there
 * would otherwise replace the problem, solution and done-when of the one it is added to.
 */
export const appendSection = (brief: string, heading: string, text: string): string =>
  [brief.trim(), `## ${heading}`, text.trim().replaceAll(/^#{2,5}(?=[ \t])/gm, '$&#')]
    .filter(Boolean)
    .join('\n\n')

/** What a card says of its work to those who know neither the board nor its rounds. */
export const publicBrief = (description: string): string => {
  const { problem, solution, doneWhen } = partsFromBrief(description) ?? {}
  if (problem ?? solution) return briefFrom({ problem, solution, doneWhen })
  return (
    description.split(/^## (?:Touches|Merge conflict|Review notes|Revision|Updated plan)\b/m, 1)[0]?.trim() ??
    ''
  )
}

/** A card's own words within the brief that was written for it. A heading or a list has to begin a line. */
export const quotedCard = (text: string): string =>
  `From the card:${/^(?:[#>|]|[-*+]\s|\d+[.)]\s|```)/.test(text.trim()) ? '\n\n' : ' '}${text.trim()}`

/** The things that a Done when asks for: its lines, without their bullets or numbers. */
export const doneWhenItems = (doneWhen = ''): readonly string[] =>
  doneWhen
    .split('\n')
    .map(line => line.replace(/^\s*(?:[-•]|\*(?!\*)|\d+[.)](?!\d))/, '').trim())
    .filter(Boolean)

/** A title for work that has none: the description's first sentence. */
export const titleFrom = (description: string): string => {
  const [opening = ''] = description.trim().split(/\n|(?<=[.!?])\s/)
  const sentence = opening.trim().replace(/[.!?]+$/, '')
  if (sentence.length > LONGEST_TITLE) return `${cutText(sentence, LONGEST_TITLE - 1).trimEnd()}…`
  return sentence || 'Untitled'
}

const LONGEST_TITLE = 60

type Described = BriefSections & { readonly description: string }

/**
 * Has a card's fields say what its new description says. A description without sections clears them, but not
 * a done-when that stands alone: those are plain acceptance criteria. An unchanged card is the same object.
 */
export const sectionsFollowDescription = <Card extends Described>(card: Card): Card =>
  withSections(card, partsFromBrief(card.description))

/**
 * Brings a card's description and its sections back in line after a patch. Sections that were given rebuild the
 * description once there is a problem and a solution, or when it was built from them; otherwise the sections follow a
 * description that was given.
 */
export const syncSections = (card: BoardCard, patch: CardPatch, descriptionBefore: string): BoardCard => {
  const isDescribed = 'description' in patch
  const isWhole = card.problem && card.solution && BRIEF_SECTIONS.some(section => section in patch)
  const losesSection =
    !isDescribed && BRIEF_TEXTS.some(text => text in patch) && hasOwnSections(descriptionBefore)
  if (isWhole || losesSection) {
    return { ...card, description: revisedBrief(isDescribed ? card.description : descriptionBefore, card) }
  }
  return isDescribed ? sectionsFollowDescription(card) : card
}

/**
 * Brings a card's description and fields back in line when its project opens. Sections in the description
 * win; a plain one under a problem and a solution is outdated, and becomes the context of a new one.
 */
export const repairSections = <Card extends Described>(card: Card): Card => {
  const parts = partsFromBrief(card.description)
  if (parts) return withSections(card, parts)
  if (!card.problem?.trim() || !card.solution?.trim()) return card
  const description = revisedBrief(card.description, card)
  return description === card.description ? card : { ...card, description }
}

const withSections = <Card extends Described>(card: Card, parts: BriefParts | undefined): Card => {
  if (!parts && !card.problem && !card.solution) return card
  const { problem, solution, doneWhen, files, scope }: BriefParts = parts ?? {}
  const changed = { ...card, problem, solution, doneWhen, ...((files || scope) && { files, scope }) }
  return sameSections(card, changed) ? card : changed
}

const sameSections = (a: BriefSections, b: BriefSections) =>
  (['problem', 'solution', 'doneWhen', 'scope'] as const).every(key => (a[key] ?? '') === (b[key] ?? '')) &&
  JSON.stringify(a.files ?? []) === JSON.stringify(b.files ?? [])

const OWN_HEADINGS = new Set([...FIELD_HEADINGS, 'context'])

type Section = { readonly heading: string; readonly body: string; readonly whole: string }

/** Cuts a brief at its level-2 headings; deeper ones belong to the section they stand in. */
const cutAtHeadings = (text: string): { readonly opening: string; readonly sections: readonly Section[] } => {
  const [opening = '', ...pieces] = text.split(/^##[ \t]+/m)
  const sections = pieces.map(piece => {
    const [heading = '', ...body] = piece.split('\n')
    return {
      heading: heading.trim().toLowerCase(),
      body: body.join('\n').trim(),
      whole: `## ${piece.trimEnd()}`,
    }
  })
  return { opening: opening.trim(), sections }
}
