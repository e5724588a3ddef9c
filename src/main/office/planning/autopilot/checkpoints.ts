/** A run stops to show its work. The person has it go on, with other cards ticked if they like, or takes the work back. */
import { plural } from '../../../../shared/basics/words'
import type { BoardCard } from '../../../../shared/board/board'
import type { TurnChanges } from '../../../../shared/chat/work'
import type { CheckpointResult } from '../../../../shared/planning/autopilot'
import { checkpointDone, NOTICES } from '../../../../shared/planning/notices'
import { checkpointResults, type DueCheckpoint } from '../../../../shared/planning/run/checkpoints'
import { entriesOf } from '../../../../shared/planning/run/runRules'
import { applySelection } from '../../../../shared/planning/run/selection'
import { appView } from '../../../basics/appView'
import type { Office } from '../../office'
import { RAN_WITH } from '../../tasks/cardRuns'

/**
 * Saves a checkpoint on the run when cards are due to be shown, and then either lets the run go on
 * or puts files back and reopens cards. Stopping writes the status that both continuing and
 * undoing require, so neither does anything before it. An undo narrows the shown cards twice:
 * first to work that hasn't landed and whose checkout still exists, then to work that can go
 * without harming other work. It leaves the run at its checkpoint, so the person still has to
 * continue from there.
 */
export const checkpointsMethods = {
  stopAtCheckpoint(this: Office, due: DueCheckpoint): void {
    const { autopilot: run } = this.state
    const results = checkpointResults(run, due, this.board, ({ taskId }) => this.taskById(taskId))
    const work = unlanded(this, this.board.withIds(due.cardIds))
    // With nothing left to undo, the checkpoint carries the reason in `kept` from the start.
    const checkpoint = { ...results, ...(!work.length && { kept: ALL_LANDED }) }
    const checked = [...(run.checked ?? []), ...due.cardIds]
    this.saveRun({ status: 'checkpoint', checkpoint, checked, summary: undefined })
    this.tellTechnical(
      `${checkpointDone(checkpoint)}. Autopilot stopped to show you the results: Continue, Undo or Adjust in the Autopilot tab.`,
    )
    this.callPerson(NOTICES[appView()].checkpoint(checkpoint), `autopilot:${Date.now()}`)
  },

  continueAutopilot(this: Office): void {
    const { autopilot: before } = this.state
    if (before.status !== 'checkpoint') return
    // Checked before anything is saved, so a run at its cap stays at its checkpoint and can be
    // continued later.
    if (this.capReached())
      return this.tellTechnical('Autopilot is at its cap. Raise the cap first, then continue.', 'error')
    const selected = applySelection(this.withExclusions(before, { keepCap: true }), this.doneInRun())
    // An entry skipped in the old plan but not in the new selection goes through `adoptEntries`,
    // and the result takes its place. The old plan has to be asked, since the new entry no longer
    // shows the skip.
    const plan = selected.plan.flatMap(entry => {
      const isBack = !entry.skipped && entriesOf(before.plan).get(entry.cardId)?.skipped
      return isBack ? this.adoptEntries([entry]) : entry
    })
    // An account hold without `agentIds` keeps the whole run paused. One that lists agents lets it
    // run.
    const status = before.account && !before.account.agentIds ? 'paused' : 'running'
    this.saveRun({ status, plan, checkpoint: undefined, pausedAtCap: false })
    this.tellTechnical('Autopilot continued.')
    this.pumpAutopilot()
  },

  /** Puts back the files of the cards that a checkpoint shows, and has those cards to be done again. */
  undoCheckpoint(this: Office): void {
    const { status, checkpoint, checked = [] } = this.state.autopilot
    // `undone` is set only when no turn got stuck, so a partial undo can be tried again.
    if (status !== 'checkpoint' || !checkpoint || checkpoint.undone) return
    const shown = this.board
      .withIds(checkpoint.cards.map(({ cardId }) => cardId))
      .filter(({ column }) => column === 'done')
    const notLanded = unlanded(this, shown)
    const work = undoable(this, notLanded)
    if (!work.length) {
      const why = this.whyNotUndo(notLanded.flatMap(({ turns }) => turns))
      return this.tellTechnical(why ? `Nothing was undone: ${why}` : ALL_LANDED, 'error')
    }
    const { undone, stuck } = this.undoTurns(work.flatMap(({ turns }) => turns))
    // A set, because two turns that changed the same file count as one file.
    const files = new Set(undone.flatMap(turn => turn.files.map(({ path }) => path)))
    const restored = new Set(undone.flatMap(turn => (turn.files.length ? turn.taskId : [])))
    // A card reopens only if each of its turns was undone: with two of three undone it stays done.
    // One without turns passes too. Riders follow their card, having no task of their own.
    const reopened = work
      .filter(({ turns }) => turns.every(turn => undone.includes(turn)))
      .flatMap(({ card, riders }) => [card, ...riders])
      .map(({ id }) => id)
    for (const id of reopened) {
      this.saveCard({ id, column: 'todo', doneNote: undefined }, this.leadId)
      this.refreshOutcome({ id })
    }
    this.flushBoard()
    // Saved before the return for stuck turns, so that a partial undo also takes its reopened
    // cards out of `checked`.
    this.saveRun({ checked: checked.filter(id => !reopened.includes(id)) })
    // The others can still be undone.
    if (stuck.length) return this.tellTechnical(this.notPutBack(stuck), 'error')

    const changedFiles = (id: string) =>
      checkpoint.cards.some(card => card.cardId === id && card.files.length)
    // Cards that the checkpoint lists with files, though no undone turn of their task held any.
    const missing = work.flatMap(({ card: { id, taskId } }) =>
      changedFiles(id) && !restored.has(taskId) ? id : [],
    )
    const kept = shown.flatMap(({ id }) => (reopened.includes(id) ? [] : id))
    const note = [
      undone.some(({ ranCommands }) => ranCommands) && "Commands they ran can't be undone from here.",
      missing.length && `No saved copies for ${this.titles(missing)}.`,
      kept.length > 0 &&
        `Couldn't undo ${this.titles(kept)}: that work has landed, other work builds on it or is changing its files, or its copies are gone.`,
    ]
      .filter(Boolean)
      .join(' ')
    this.saveRun({ checkpoint: { ...checkpoint, undone: { files: files.size, ...(note && { note }) } } })
    this.tellTechnical(undoneText(checkpoint, files.size, note))
  },
}

const ALL_LANDED = 'All of this has landed already, so it can only be changed by new work.'

/** A card with its sub-cards' turns and its own, and the cards that were done in its task. */
type Work = {
  readonly card: BoardCard
  readonly turns: readonly TurnChanges[]
  readonly riders: readonly BoardCard[]
}

/** The work that hasn't landed. An undo in a checkout that is gone would write into nothing. */
const unlanded = (office: Office, shown: readonly BoardCard[]): readonly Work[] => {
  const turns = office.state.turns.filter(({ undone }) => !undone)
  const done = office.board.withIds(office.doneInRun())
  // Without a title this matches a rider of any card. The caller's title includes its closing
  // quote, so “Log” doesn't match “Login”.
  const isRider = ({ taskId, doneNote = '' }: BoardCard, title = ''): boolean =>
    !taskId && doneNote.startsWith(RAN_WITH + title)
  const ranInCheckout = ({ id, taskId }: BoardCard): boolean =>
    office.changelogFor(id).some(entry => entry.taskId === taskId && entry.diff)
  return shown
    .filter(card => card.column === 'done' && !isRider(card) && !ranInCheckout(card))
    .map((card): Work => {
      const own = office.board.list.filter(({ id, parentId }) => id === card.id || parentId === card.id)
      return {
        card,
        turns: turns.filter(turn => turn.taskId && own.some(({ taskId }) => taskId === turn.taskId)),
        riders: done.filter(other => isRider(other, `“${card.title}”`)),
      }
    })
    .filter(({ turns }) => !turns.some(turn => office.isInLostCheckout(turn)))
}

/** What of it can be taken back now without losing other work. */
const undoable = (office: Office, notLanded: readonly Work[]): readonly Work[] => {
  let work = notLanded
  // A card that stays is other work too, for those that wrote to its files before it.
  for (let known = Infinity; work.length < known;) {
    // Repeats until a pass drops nothing. Say C can't be undone and B's files were changed by C
    // later: three cards become two, then one as B now clashes with C, and the next pass stays at
    // one and ends the loop.
    known = work.length
    const together = work.flatMap(each => each.turns)
    work = work.filter(each => !office.whyNotUndo(each.turns, together))
  }
  return work
}

const undoneText = ({ kind, title }: CheckpointResult, files: number, note: string): string =>
  [
    `Undid ${kind === 'phase' ? 'phase ' : ''}“${title}”: ${plural(files, 'file')} back as they were, and its cards are in To do.`,
    note,
    'Continue runs them again unless you uncheck them in Adjust.',
  ]
    .filter(Boolean)
    .join(' ')
