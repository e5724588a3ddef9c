/**
 * Agents' notes as earlier versions kept them, put where they belong when a project opens. A second run finds
 * nothing to do, and what can't be written stays for the next opening.
 */
import { type BoardCard, isFinishedColumn } from '../../../shared/board/board'
import type { ChangelogEntry } from '../../../shared/board/changelog'
import { isAgentDoc, type Note } from '../../../shared/documents/notes'
import { writeBoard } from '../../files/project/boardFile'
import type { Office } from '../office'
import { withWorkNote } from './notes'

export const tidyNotesMethods = {
  /** Gives notes that an agent made to that agent. */
  adoptAgentNotes(this: Office): void {
    attempt(this, () => {
      for (const note of this.notes) {
        const maker = note.createdBy ?? note.updatedBy
        if (maker === undefined || !this.agents.has(maker) || maker === note.ownerId) continue
        if (!isAgentDoc(note) && !note.individual) this.putNote({ ...note, ownerId: maker })
      }
    })
  },

  /** Moves agents' reports from the notes to their cards, or to the team's notes when none of those is left. */
  migrateReports(this: Office): void {
    attempt(this, () => {
      const isReport = (note: Note): boolean =>
        (isAgentDoc(note) || this.agents.has(note.createdBy ?? '')) &&
        !note.individual &&
        !note.team &&
        !this.isDeliverable(note)
      const cardsOf = ({ cardIds }: Note): readonly BoardCard[] =>
        cardIds.flatMap(id => this.board.get(id) ?? [])
      const reports = this.notes.filter(isReport)
      for (const report of reports) if (!cardsOf(report).length) this.putNote({ ...report, team: true })

      const moved = reports.filter(report => cardsOf(report).length)
      if (!moved.length) return
      for (const report of moved) for (const card of cardsOf(report)) this.board.put(withReport(card, report))
      this.saveBoard()
      // The cards are on disk before a report's own file goes.
      writeBoard(this.folder, this.board.list)
      for (const report of moved) {
        for (const card of cardsOf(report)) this.logReport(card, report)
        this.dropNote(report.id)
      }
    })
  },

  /** Adds a finished card's report to the changelog, unless an earlier run got that far. */
  logReport(this: Office, card: BoardCard, report: Note): void {
    if (!isFinishedColumn(card.column)) return
    const { id: cardId, title: cardTitle, taskId, sprintId } = card
    const entry: Omit<ChangelogEntry, 'id' | 'at'> = {
      kind: 'migrated',
      agentId: authorOf(report),
      cardId,
      taskId,
      cardTitle,
      sprintId,
      title: report.title,
      summary: report.body.trim(),
    }
    const isLogged = this.changelogFor(cardId).some(
      ({ kind, title, summary }) => kind === entry.kind && title === entry.title && summary === entry.summary,
    )
    if (!isLogged) this.logEntry(entry)
  },
}

const attempt = (office: Office, step: () => void): void => {
  try {
    step()
  } catch (error) {
    console.error(`Couldn't put the notes of ${office.projectName} in order`, error)
  }
}

const authorOf = ({ ownerId, createdBy, updatedBy }: Note): string =>
  ownerId ?? createdBy ?? updatedBy ?? 'me'

const withReport = (card: BoardCard, report: Note): BoardCard => ({
  ...card,
  noteIds: card.noteIds.filter(id => id !== report.id),
  workNotes: withWorkNote(card.workNotes, {
    id: report.id,
    title: report.title,
    body: report.body.trim(),
    by: authorOf(report),
    at: report.createdAt,
  }),
})
