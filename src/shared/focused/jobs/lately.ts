/** What got done: by one person of late, and by all while the owner was away. */
import { MINUTE } from '../../basics/durations'
import { oncePer } from '../../basics/oncePer'
import type { Timestamp } from '../../basics/timestamp'
import { plural } from '../../basics/words'
import type { BoardCard } from '../../board/board'
import { cardsById, cardsOf } from '../../board/cardIndex'
import { doneByPerson, wasCancelled } from '../../board/doneNotes'
import { isInTheWorks, reviewMark, uncheckedDone } from '../../board/reviewMarks'
import type { Snapshot } from '../../channels/officeEvents'
import { isDocInTheWorks } from '../../documents/forTheOwner'
import type { Note } from '../../documents/notes'
import type { Named } from '../plainWords'

export type DoneItem = {
  readonly key: string
  readonly title: string
  readonly at: Timestamp
  readonly docId?: string | undefined
  readonly cardId?: string | undefined
  /** How its check went. */
  readonly mark: string | undefined
  /** A finished card that nobody checked. */
  readonly checkable: string | undefined
}

type Done = Pick<Snapshot, 'outputs' | 'notes' | 'board' | 'tasks'> &
  Partial<Pick<Snapshot, 'changelog'>> & { readonly agents: Named }

/** A document written between these times before and after a job's end stands for that job. */
const WRITTEN_BEFORE = 30 * MINUTE
const WRITTEN_AFTER = MINUTE

/** The documents that someone wrote and the jobs that they finished, newest first, once nobody works on them. */
export const doneLately = (office: Done, agentId: string, max = 3): readonly DoneItem[] => {
  const { outputs, notes, board, tasks, agents, changelog = [] } = office
  const done = new Map<string, DoneItem>()
  const unfinished = new Set<string>()
  const add = (
    item: Omit<DoneItem, 'mark' | 'checkable'>,
    cards: readonly BoardCard[],
    inTheWorks: boolean,
  ): void => {
    if (done.has(item.key)) return
    if (inTheWorks) unfinished.add(item.key)
    const [mark] = cards.flatMap(card =>
      wasCancelled(card) ? 'Cancelled' : (reviewMark(card, agents) ?? []),
    )
    done.set(item.key, { ...item, mark, checkable: cards.find(card => uncheckedDone(card, tasks))?.id })
  }

  for (const { agentId: writer, tool, docId = '', at } of outputs) {
    const doc = writer === agentId && DOC_TOOLS.has(tool) && notesById(notes).get(docId)
    if (!doc) continue
    const item = { key: `doc:${docId}`, title: doc.title || 'Untitled', at, docId }
    add(item, cardsOf(doc.cardIds, board), isDocInTheWorks(doc, board))
  }
  const written = Array.from(done.values(), ({ at }) => at)
  for (const { id, kind, agentId: worker, cardId, cardTitle, title, at } of changelog) {
    if (kind !== 'finished' || worker !== agentId) continue
    if (written.some(time => time > at - WRITTEN_BEFORE && time <= at + WRITTEN_AFTER)) continue
    // Of a card that was deleted there is nothing to open.
    const card = cardsById(board).get(cardId)
    if (card && doneByPerson(card)) continue
    const job = { key: `job:${cardId ?? id}`, title: cardTitle || title || 'A job', at, cardId: card?.id }
    add(job, card ? [card] : [], card !== undefined && isInTheWorks(card))
  }
  return newestOf(
    [...done.values()].filter(({ key }) => !unfinished.has(key)),
    max,
  )
}

/** The same for several people. What two of them worked on is there once. */
export const doneLatelyBy = (
  office: Done,
  people: readonly { readonly id: string }[],
  max: number,
): readonly DoneItem[] =>
  newestOf(
    people.flatMap(({ id }) => doneLately(office, id, max)),
    max,
  )

const newestOf = (items: readonly DoneItem[], max: number): readonly DoneItem[] =>
  items
    .toSorted((a, b) => b.at - a.at)
    .filter(({ key }, place, all) => all.findIndex(other => other.key === key) === place)
    .slice(0, max)

const DOC_TOOLS: ReadonlySet<string> = new Set(['doc_create', 'doc_update'])

const notesById = oncePer((notes: readonly Note[]) => new Map(notes.map(note => [note.id, note])))

/** For less than this, the owner wasn't away. */
const AWAY_MS = 30 * MINUTE

/** "While you were away: 3 jobs finished, 2 need you." A job that ran twice is one job. */
export const catchUpLine = (
  { tasks, board }: Pick<Snapshot, 'tasks' | 'board'>,
  awayAt: Timestamp,
  backAt: Timestamp,
  needs: number,
): string | undefined => {
  if (backAt - awayAt < AWAY_MS) return undefined
  const finished = tasks.filter(
    ({ id, status, finishedAt = 0 }) =>
      status === 'done' && finishedAt > awayAt && finishedAt <= backAt && cardsById(board).named(id),
  ).length
  const news = [
    finished > 0 && `${plural(finished, 'job')} finished`,
    needs > 0 && `${finished ? needs : plural(needs, 'thing')} ${needs === 1 ? 'needs' : 'need'} you`,
  ].filter(Boolean)
  return news.length ? `While you were away: ${news.join(', ')}.` : undefined
}
