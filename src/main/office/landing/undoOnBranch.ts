/**
 * Undoing a turn in a card's checkout. Its branch may have taken in what others have landed since, and to put the files back
 * as they were would take that out of the project when the card lands.
 */
import { relative, sep } from 'node:path'
import type { UndoLoss, UndoOutlook } from '../../../shared/chat/undo'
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
    await onceUpToDate(this, turnId, () => {
      if (this.undoTurn(turnId, giveUp).length) this.forgetKept()
    })
  },

  /** Before they are asked about that: see `turn:before-undo`. */
  beforeUndo(this: Office, turnId: string): Promise<UndoOutlook | undefined> {
    return onceUpToDate(this, turnId, () => this.turnOutlook(turnId))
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
    if (heads.size) this.persist()
    return undefined
  },
}

/**
 * Takes a step towards undoing a turn once that goes by what its branch has taken in since. Where the two clash, the person is
 * told, and the step isn't taken.
 */
const onceUpToDate = async <Result>(
  office: Office,
  turnId: string,
  step: () => Result,
): Promise<Result | undefined> => {
  const turn = office.state.turns.find(({ id }) => id === turnId)
  const record = turn && !turn.undone && office.checkoutOfTurn(turn)
  if (!record) return step()
  return lockCheckout(record, async () => {
    const clash = await office.bringOriginalsUpToDate(record, turn)
    if (clash === undefined) return step()
    const file = relative(topOf(record), clash)
    office.refuseTurn(turn, `the same lines of ${file} have changed in ${record.base} since.`)
    return undefined
  })
}
