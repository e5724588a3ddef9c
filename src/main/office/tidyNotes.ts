/** Puts right, when a project opens, where agents' notes from earlier versions are kept. A second run finds nothing. */
import type { BoardCard } from '../../shared/board'
import { isAgentDoc, type Note } from '../../shared/notes'
import { deleteNote } from '../noteFiles'
import { withNote } from './notes'
import type { Office } from './office'

export const tidyNotesMethods = {
  /** Gives notes that an agent made to that agent. */
  adoptAgentNotes(this: Office): void {
    for (const note of this.notes) {
      const maker = note.createdBy ?? note.updatedBy
      if (isAgentDoc(note) || note.individual || note.ownerId === maker || !this.agents.has(maker ?? '')) continue
      this.tryToPutNote({ ...note, ownerId: maker })
    }
  },

  /**
   * Moves agents' reports from the notes to their cards, or to the team's notes when none of their cards is left. The
   * cards are on disk before a report's own file goes.
   */
  migrateReports(this: Office): void {
    const reports = this.notes.filter(
      note =>
        (isAgentDoc(note) || this.agents.has(note.createdBy ?? '')) &&
        !note.individual &&
        !note.team &&
        !this.isDeliverable(note),
    )
    const cardsOf = ({ cardIds }: Note): readonly BoardCard[] => cardIds.flatMap(id => this.board.get(id) ?? [])
    const moved = reports.filter(report => cardsOf(report).length)
    for (const report of reports) if (!moved.includes(report)) this.tryToPutNote({ ...report, team: true })
    if (!moved.length) return
    for (const report of moved) for (const card of cardsOf(report)) this.board.put(withReport(card, report))
    try {
      this.saveBoardNow()
      for (const report of moved) {
        for (const card of cardsOf(report)) if (FINISHED.has(card.column)) this.logReport(card, report)
        deleteNote(this.folder, report.id)
        this.notes = this.notes.filter(note => note !== report)
      }
    } catch (error) {
      console.error(`Couldn't move the reports of ${this.projectName} to their cards`, error)
    }
  },
}
