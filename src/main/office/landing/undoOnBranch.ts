/**
 * Undoing a turn in a card's checkout. Its branch may have taken in what others have landed since, and to put the files back
 * as they were would take that out of the project when the card lands.
 */
import { relative, sep } from 'node:path'
import type { UndoLoss } from '../../../shared/chat/undo'
import type { TurnChanges, WorktreeRecord } from '../../../shared/chat/work'
import { withoutChange } from '../../../shared/documents/withoutChange'
import { isWithin } from '../../files/isWithin'
import { changeLeft, changeOriginal, isKept, leftText, originalText } from '../../files/project/checkpoints'
import { lockCheckout } from '../../git/checkouts/lock'
import { topOf } from '../../git/checkouts/places'
import { takenInSince } from '../../git/checkouts/takenIn'
import type { Office } from '../office'

export const undoOnBranchMethods = {
  /** The person undoes a turn, and gives up what they have edited since in some of its files. */
  async undoByHand(this: Office, turnId: string, giveUp?: readonly UndoLoss[]): Promise<void> {
    const turn = this.state.turns.find(({ id }) => id === turnId)
    const record = turn && !turn.undone && this.checkoutOfTurn(turn)
    const undo = (): void => {
      if (this.undoTurn(turnId, giveUp).length) this.forgetKept()
    }
    if (!record) return undo()
    await lockCheckout(record, async () => {
      const clash = await this.bringOriginalsUpToDate(record, turn)
      if (clash === undefined) return undo()
      const text = `Nothing was undone: the same lines of ${relative(topOf(record), clash)} have changed in ${record.base} since.`
      this.addMessage(this.agents.has(turn.agentId) ? turn.agentId : this.leadId, {
        kind: 'note',
        tone: 'error',
        text,
      })
    })
  },

  checkoutOfTurn(this: Office, { files }: TurnChanges): WorktreeRecord | undefined {
    return [...this.state.worktrees.values()].find(record =>
      files.some(({ path }) => isWithin(topOf(record), path)),
    )
  },

  /**
   * Has what was kept of the files that a turn and all later ones edited, from before and after, take in what their branch
   * has taken in since. Gives a file where that clashes, and then nothing has changed.
   */
  async bringOriginalsUpToDate(
    this: Office,
    record: WorktreeRecord,
    first: TurnChanges,
  ): Promise<string | undefined> {
    const top = topOf(record)
    const turns = this.state.turns.slice(this.state.turns.indexOf(first))
    const heads = new Map<string, string>()
    const changes: (() => void)[] = []
    const marks = new Map<TurnChanges['files'][number], string>()
    for (const { id, head, files, undone } of turns) {
      const own = files.filter(({ path }) => isWithin(top, path))
      if (!head || undone || !own.length) continue
      const nameOf = (path: string): string => relative(top, path).replaceAll(sep, '/')
      const taken = await takenInSince(
        record,
        head,
        own.map(({ path }) => nameOf(path)),
      )
      if (!taken) continue
      heads.set(id, taken.to)
      for (const file of own) {
        const theirs = taken.texts.get(nameOf(file.path))
        if (!theirs || !isKept(this.checkpointDir, id, file)) continue
        const kept = file.existed ? originalText(this.checkpointDir, id, file) : undefined
        const text = kept === undefined ? undefined : withoutChange(theirs.now, theirs.before, kept)
        if (text === undefined) return file.path
        changes.push(() => changeOriginal(this.checkpointDir, id, file.path, text))
        const left = leftText(this.checkpointDir, id, file)
        // What came in during the turn is in it already.
        const leftNow = left === undefined ? undefined : withoutChange(theirs.now, theirs.before, left)
        if (leftNow === undefined) continue
        changes.push(() => marks.set(file, changeLeft(this.checkpointDir, id, file.path, leftNow)))
      }
    }
    for (const change of changes) change()
    this.state.turns = this.state.turns.map(turn => {
      if (!heads.has(turn.id)) return turn
      const files = turn.files.map(file => ({ ...file, left: marks.get(file) ?? file.left }))
      return { ...turn, head: heads.get(turn.id), files }
    })
    return undefined
  },
}
