/** What the team has written for the owner, by the team of who wrote it. */
import type { AgentInfo } from '../../../shared/agents/agents'
import { cardsById, cardsOf } from '../../../shared/board/cardIndex'
import { isBeingChecked, reviewMark } from '../../../shared/board/reviewMarks'
import { asSought } from '../../../shared/basics/words'
import { findNotes } from '../../../shared/documents/findNotes'
import { ABOUT_THE_TEAM, isDocInTheWorks } from '../../../shared/documents/forTheOwner'
import type { Note } from '../../../shared/documents/notes'
import { everyone } from '../../agents/everyone'
import type { OfficeState } from '../../app/state/officeState'
import { officeNeeds } from '../../focused/needs/officeNeeds'
import { authorOf } from '../docPeople'

export type FinishedFilter = 'needs' | 'ready' | 'all'

export type FinishedRow = {
  readonly doc: Note
  readonly author: AgentInfo | undefined
  /** How the check of its job went. */
  readonly checked: string | undefined
  /** Its job waits for the owner. */
  readonly needs: boolean
}

type FinishedGroup = { readonly team: string; readonly rows: readonly FinishedRow[] }

/** What the manager writes about the team itself. */
const TEAM_NOTES = 'Team notes'

/** Each team stands where its newest document does; the team's own notes come last. */
export const finishedGroups = (
  office: OfficeState,
  docs: readonly Note[],
  search: string,
  filter: FinishedFilter,
): readonly FinishedGroup[] => {
  const sought = asSought(search)
  const found = new Set(findNotes(docs, search))
  const waiting = waitingDocs(office)
  const people = everyone(office)
  const groups = new Map<string, FinishedRow[]>()
  for (const doc of docs.toSorted((a, b) => b.updatedAt - a.updatedAt)) {
    const needs = waiting(doc)
    if (filter === 'needs' && !needs) continue
    if (filter === 'ready' && (needs || isDocInTheWorks(doc, office.board))) continue
    const author = authorOf(doc, people)
    const team = teamOf(doc, author, office)
    if (!found.has(doc) && !asSought(`${author?.name ?? ''} ${team}`).includes(sought)) continue
    const [checked] = cardsOf(doc.cardIds, office.board).flatMap(card =>
      isBeingChecked(card) ? 'Being checked' : (reviewMark(card, office.agents) ?? []),
    )
    const rows = groups.get(team) ?? []
    rows.push({ doc, author, checked, needs })
    groups.set(team, rows)
  }
  const own = groups.get(TEAM_NOTES)
  groups.delete(TEAM_NOTES)
  if (own) groups.set(TEAM_NOTES, own)
  return Array.from(groups, ([team, rows]) => ({ team, rows }))
}

export const needsOwner = (office: OfficeState, docs: readonly Note[]): number =>
  docs.filter(waitingDocs(office)).length

/** Says whether a document belongs to a job that waits for the owner; either of the two may name the other. */
const waitingDocs = (office: OfficeState): ((doc: Note) => boolean) => {
  const { cardIds } = officeNeeds(office)
  const noteIds = new Set([...cardIds].flatMap(id => cardsById(office.board).get(id)?.noteIds ?? []))
  return doc => noteIds.has(doc.id) || doc.cardIds.some(id => cardIds.has(id))
}

const teamOf = ({ title }: Note, author: AgentInfo | undefined, { areas }: OfficeState): string => {
  if (ABOUT_THE_TEAM.test(title)) return TEAM_NOTES
  if (author?.orchestrator) return author.name
  return areas?.find(({ id }) => id === author?.area)?.name ?? 'Other'
}
