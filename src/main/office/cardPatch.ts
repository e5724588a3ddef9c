/** How a card is made, and what a change does to it. */
import type { BoardCard, CardPatch } from '../../shared/board'
import { briefFrom, contextOf, sectionsFollowDescription, titleFrom } from '../../shared/briefs'
import type { GeneratedCard } from '../../shared/channels/board'
import { difficultyOfSize } from '../../shared/jobs'

/** A new card. It takes from the patch only what a card can have before it has been worked on. */
export const newCard = (
  patch: CardPatch,
  { id, createdBy, order }: Pick<BoardCard, 'id' | 'order'> & { readonly createdBy: string },
): BoardCard => {
  const { assignee, taskId, parentId, blockedBy, issueUrl, sprintId, reviewer, estimate } = patch
  const { problem, solution, doneWhen, files, scope, size, kind, sensitive, stakes } = patch
  const now = Date.now()
  const card: BoardCard = {
    id,
    title: patch.title?.trim() || 'Untitled',
    description: patch.description ?? '',
    ...{ problem, solution, doneWhen, files, scope },
    column: patch.column ?? 'todo',
    order,
    noteIds: patch.noteIds ?? [],
    difficulty: patch.difficulty ?? difficultyOfSize(size),
    ...{ assignee, taskId, parentId, blockedBy, issueUrl, sprintId, reviewer, estimate },
    ...{ size, kind, sensitive: sensitive || undefined, stakes },
    createdBy,
    createdAt: now,
    updatedAt: now,
  }
  return syncSections(card, patch, card.description)
}

/** A card with a patch on it. A field given without a value is removed, unless every card has it. */
export const patchedCard = (card: BoardCard, patch: CardPatch): BoardCard => {
  const given = Object.entries(patch).filter(([field, value]) => value !== undefined || !NEEDED.has(field))
  const patched = { ...card, ...Object.fromEntries(given), updatedAt: Date.now() }
  return syncSections(patched, patch, card.description)
}

/**
 * Brings a card's description and its sections back in line after a patch. Sections that were given rebuild the
 * description once there is a problem and a solution; otherwise the sections follow a description that was given.
 */
export const syncSections = (card: BoardCard, patch: CardPatch, descriptionBefore: string): BoardCard => {
  const isDescribed = 'description' in patch
  if (SECTIONS.some(section => section in patch) && card.problem && card.solution) {
    const context = contextOf(isDescribed ? card.description : descriptionBefore)
    return { ...card, description: briefFrom({ ...card, context }) }
  }
  return isDescribed ? sectionsFollowDescription(card) : card
}

/** The card of a quick to-do, from what a model made of the person's note. */
export const todoCard = (summary: GeneratedCard, note: string): CardPatch => {
  const { title, brief, problem, solution, doneWhen, files, scope } = summary
  return {
    title: title.trim() || titleFrom(note),
    description: brief.trim() || note.trim(),
    column: 'todo',
    ...(problem && { problem }),
    ...(solution && { solution }),
    ...(doneWhen && { doneWhen }),
    ...(files?.length && { files }),
    ...(scope && { scope }),
  }
}

const SECTIONS = ['problem', 'solution', 'doneWhen', 'files', 'scope'] as const

const NEEDED: ReadonlySet<string> = new Set([
  ...['id', 'title', 'description', 'column', 'order', 'noteIds', 'createdAt', 'updatedAt'],
])
