/** How a card is made, and what a change does to it. */
import type { BoardCard, CardPatch } from '../../../shared/board/board'
import { syncSections, titleFrom } from '../../../shared/board/briefs'
import { withDraftAfter } from '../../../shared/board/fleshOut'
import { difficultyOfSize } from '../../../shared/board/jobs'
import type { GeneratedCard } from '../../../shared/channels/board'

/** A new card. It takes from the patch only what a card can have before it has been worked on. */
export const newCard = (
  patch: CardPatch,
  {
    id,
    createdBy,
    plannedBy,
    order,
  }: Pick<BoardCard, 'id' | 'order' | 'plannedBy'> & { readonly createdBy: string },
): BoardCard => {
  const { title, description = '', column = 'todo', noteIds = [] } = patch
  const now = Date.now()
  const card: BoardCard = {
    id,
    title: title?.trim() || 'Untitled',
    description,
    problem: patch.problem,
    solution: patch.solution,
    doneWhen: patch.doneWhen,
    files: patch.files,
    scope: patch.scope,
    column,
    order,
    sprintId: patch.sprintId,
    parentId: patch.parentId,
    blockedBy: patch.blockedBy,
    assignee: patch.assignee,
    reviewer: patch.reviewer,
    createdBy,
    plannedBy,
    difficulty: patch.difficulty ?? difficultyOfSize(patch.size),
    size: patch.size,
    kind: patch.kind,
    sensitive: patch.sensitive || undefined,
    stakes: patch.stakes,
    estimate: patch.estimate,
    issueUrl: patch.issueUrl,
    taskId: patch.taskId,
    noteIds,
    createdAt: now,
    updatedAt: now,
  }
  return syncSections(card, patch, card.description)
}

/** A card with a patch on it. A field given without a value is removed, unless every card has it. */
export const patchedCard = (card: BoardCard, patch: CardPatch): BoardCard => {
  const given = Object.entries(patch).filter(([field, value]) => value !== undefined || !NEEDED.has(field))
  const patched = {
    ...card,
    ...(patch.assignee && { unassigned: undefined }),
    ...Object.fromEntries(given),
    updatedAt: Date.now(),
  }
  const synced = syncSections(patched, patch, card.description)
  return 'draftBrief' in patch ? synced : withDraftAfter(card, synced)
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

const NEEDED: ReadonlySet<string> = new Set(
  'id title description column order noteIds createdAt updatedAt'.split(' '),
)
