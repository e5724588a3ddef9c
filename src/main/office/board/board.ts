/**
 * Keeping the board: every change of a card ends in `saveBoard`, which tells the window and the team what changed
 * and has it written. The board's file lies in the project's folder, where a checkout or a sync can replace it at
 * any moment, so a copy is kept outside.
 */
import { existsSync, lstatSync } from 'node:fs'
import { join } from 'node:path'
import { DATA_FOLDER } from '../../../shared/app/brand'
import type { BoardCard } from '../../../shared/board/board'
import { isUnderWay } from '../../../shared/tasks/taskStates'
import { boardCopy } from '../../files/dataDir'
import { boardFile, boardPath, writeBoard } from '../../files/project/boardFile'
import { readRegular } from '../../files/readFile'
import { listFileContent } from '../../files/recordJson'
import { fileMark } from '../../files/replaceFile'
import { sprintList } from '../../files/project/sprintsFile'
import { flushSave, hurrySave, saveTextSoon, saving, writeText, writeTextSoon } from '../../files/store'
import { timeInName } from '../../files/timeInName'
import { broughtBy, difference, isOlder, stamped } from '../../files/versions'
import { deletedRecords } from '../../git/deletedRecords'
import type { Office } from '../office'

/** How long a burst of changes is gathered into one write. */
const BOARD_SAVE_MS = 100

export const boardMethods = {
  /**
   * Tells the window and the team what changed on the board, and has it saved. Whoever changes `board` calls this.
   * Cards that were just received from the team aren't sent back.
   */
  saveBoard(this: Office, received?: ReadonlySet<string>): void {
    if (this.disposed) return
    this.refreshNewCards()
    const { cards, rearranged } = this.settleCards(received)
    const isMissing = !existsSync(boardPath(this.folder)) && !this.isTeamElsewhere()
    if (cards.length || rearranged || isMissing) this.writeBoardSoon()
    this.soonOnce('write the claims', () => this.writeClaims())
    if (rearranged) this.emit({ type: 'cards', cards, ids: this.board.ids })
    else if (cards.length) this.emit({ type: 'cards', cards })
    this.notifyMyReviews(rearranged ? undefined : cards)
    // Where a card changed, its sprint gets the point. Each of a team's computers would send one of its own.
    if (!received) this.sampleBurndowns()
    this.flushSoon()
  },

  /** Adds to the burndown of every active sprint. */
  sampleBurndowns(this: Office): void {
    const active = this.sprints.filter(({ status }) => status === 'active')
    if (active.map(sprint => this.sampleBurndown(sprint)).includes(true)) this.saveSprints()
  },

  /** Gives the cards that changed since this was last asked, with new time stamps, and marks them for the team. */
  settleCards(
    this: Office,
    received?: ReadonlySet<string>,
  ): { readonly cards: readonly BoardCard[]; readonly rearranged: boolean } {
    const { cards, rearranged } = this.board.changes()
    const changed = cards.flatMap(({ card, before }) => {
      const kind = difference(before, card)
      if (kind === 'none') return []
      if (received?.has(card.id)) {
        this.pushCards.delete(card.id)
        return [card]
      }
      // With a clock that is slow, it would pass for an older version.
      if (kind === 'stamps')
        return [before && isOlder(card, before) ? { ...card, updatedAt: before.updatedAt } : card]
      this.pushCards.add(card.id)
      return [stamped(before, card)]
    })
    for (const card of changed) this.board.put(card)
    this.board.settle()
    return { cards: changed, rearranged }
  },

  writeBoardSoon(this: Office): void {
    if (this.leavesLists()) return this.keepGoodBoard()
    const write = (): Uint8Array => {
      if (!this.hasFolder()) {
        this.keepGoodBoard() // The app may quit before the folder is back.
        throw new Error("the project's folder is gone")
      }
      if (!boardFile.isHalfWritten(this.folder)) this.takeInBoard()
      return this.boardText()
    }
    // Writing takes a moment, in which a pull may bring cards.
    const isUntouched = (): boolean => {
      const changed = boardFile.isHalfWritten(this.folder) || this.takeInBoard() || this.leavesLists()
      if (changed) this.writeBoardSoon()
      return !changed
    }
    saveTextSoon(boardPath(this.folder), write, BOARD_SAVE_MS, {
      mayReplace: isUntouched,
      onFailure: reason => {
        this.persist() // Or the next opening would take the file for the latest board.
        this.tellUnsaved('The board', reason)
      },
    })
  },

  /** What the board's file is to hold now. The copy outside the folder gets it too. */
  boardText(this: Office): Uint8Array {
    const text = boardFile.content(this.folder, this.board.list)
    this.keepGoodBoard(text)
    return text
  },

  /**
   * Writes the board and the sprints now, if a save of them waits. A file that another program is still writing is
   * left to that save, unless the project closes.
   */
  flushBoard(this: Office): void {
    const save = this.disposed ? flushSave : hurrySave
    const isFree = (file: typeof boardFile | typeof sprintList): boolean => {
      if (file.isHalfWritten(this.folder)) return false
      this.takeInBoard() // A stash may have set it back just now.
      return !this.leavesLists()
    }
    for (const file of [boardFile, sprintList]) {
      if (this.disposed || isFree(file)) save(file.path(this.folder))
      // Right behind the board: together they tell at the next opening who wrote it.
      if (file === boardFile) save(this.goodBoardFile())
    }
  },

  /**
   * Takes in the cards that a pull, an editor or a sync changed in the board's file, beside what changed here and
   * isn't saved yet. Gives whether the board is another one now.
   */
  takeInBoard(this: Office): boolean {
    if (!this.hasFolder() || !boardFile.changedOutside(this.folder)) return false
    if (this.isBoardElsewhere()) {
      // Git would refuse to go back to the team's branch over a new file. The copy outside has the board.
      boardFile.read(this.folder)
      return false
    }
    const isBack = this.board.size > 0 && boardFile.wasEmpty(this.folder)
    if (!this.leavesLists() && this.guardBoard()) return true
    const before = this.board.list
    const known = boardFile.held(this.folder)
    const hasConflict = boardFile.hasConflict(this.folder)
    const onDisk = isBack ? boardFile.read(this.folder) : boardFile.merge(this.folder, before)
    const found = broughtBy(onDisk ?? before, before, isBack || this.isShared())
    const merged = this.withRunsHere(this.withoutDeleted(found, before), before)
    if (isBack || merged.some(boardFile.isNewsTo(this.folder))) this.writeBoardSoon()
    const isSame = merged.length === before.length && merged.every((card, at) => card === before[at])
    if (!isBack) this.askForDeleted(merged, known)
    if (isSame && !hasConflict) return false
    this.takeBrought(merged)
    if (hasConflict) this.settleConflict()
    return true
  },

  /** Whether the board is missing with all that the team has in the folder. */
  isBoardElsewhere(this: Office): boolean {
    // A file in the data folder's place comes from no branch, and the person has to hear of it.
    const hasFolder = lstatSync(this.dataDir, { throwIfNoEntry: false })?.isDirectory() !== false
    return hasFolder && !existsSync(boardPath(this.folder)) && this.isTeamElsewhere()
  },

  /** Goes on with the cards that something outside has made of the board. */
  takeBrought(this: Office, brought: readonly BoardCard[]): void {
    const before = this.board.list
    this.board.replaceAll(brought)
    this.hasBroughtCards = true
    this.emit({ type: 'cards', cards: this.settleCards().cards, ids: this.board.ids })
    this.followBrought(brought, before)
    this.landBrought(brought, before)
    this.replanBrought(before)
    this.keepGoodBoard()
    this.notifyMyReviews()
    this.flushSoon()
    this.refreshNewCards()
    this.freeWaiting()
    this.pumpSoon()
  },

  /**
   * A tracked file that lacks cards takes none away at first: git may have set it back. Those that a teammate deleted
   * go once git has said so.
   */
  askForDeleted(this: Office, here: readonly BoardCard[], known: readonly BoardCard[]): void {
    const { folder } = this
    const found = new Set(boardFile.held(folder).map(({ id }) => id))
    const hasConflict = boardFile.hasConflict(folder)
    const lacksNone = !hasConflict && here.every(({ id }) => found.has(id))
    if (lacksNone || this.isShared() || !boardFile.mayBeGits(folder)) return
    const text = contentOf(boardPath(folder))?.toString() ?? ''
    const isNews = boardFile.isNewsTo(folder)
    const asked = deletedRecords(folder, boardFile, {
      text,
      here,
      known: known.filter(card => !isNews(card)),
    })
    const takeAway = (deleted: readonly BoardCard[]): void => {
      // Those of a conflict are in the file by now, which git takes as it is.
      if (this.takeAway(deleted) && hasConflict) writeBoard(folder, this.board.list)
    }
    // When git can't say, they stay.
    void asked.then(takeAway).catch(() => undefined)
  },

  /** Takes cards away that were deleted elsewhere, but for those that have changed since, or have work here. Gives whether it did. */
  takeAway(this: Office, deleted: readonly BoardCard[]): boolean {
    const before = this.board.list
    const gone = new Set(deleted)
    const left = this.withRunsHere(
      before.filter(card => !gone.has(card)),
      before,
    )
    if (this.disposed || left.length === before.length) return false
    this.takeBrought(left)
    const ids = new Set(this.board.ids)
    const isThere = boardFile.held(this.folder).some(({ id }) => !ids.has(id))
    if (isThere || saving(boardPath(this.folder))) this.writeBoardSoon()
    return true
  },

  goodBoardFile(this: Office): string {
    return boardCopy(this.stateFile)
  },

  /** Keeps a copy of the board outside the project's folder, but never of an empty one. */
  keepGoodBoard(this: Office, text?: Uint8Array): void {
    if (!this.board.size) return
    void writeTextSoon(this.goodBoardFile(), text ?? listFileContent('cards', this.board.list))
  },

  /** At opening: brings the board back when the folder lost it since the copy was made, or renews the copy. */
  compareWithGoodBoard(this: Office): void {
    const { boardMark } = this.state
    if (boardMark && boardMark === fileMark(boardPath(this.folder))) return // Nobody touched it.
    const copy = this.goodBoardFile()
    const onDisk = contentOf(boardPath(this.folder))
    if (onDisk && contentOf(copy)?.equals(onDisk)) return this.undoLostStarts()
    const before = boardFile.listIn(copy) ?? []
    if (this.isBoardElsewhere() || (!existsSync(boardPath(this.folder)) && this.leavesLists())) {
      this.board.replaceAll(before)
      this.hasBroughtCards = true
      this.board.settle()
      return this.undoLostStarts()
    }
    if (this.guardBoard(before)) return
    const stays = boardFile.mayBeGits(this.folder) || this.isShared() || boardFile.isNewsTo(this.folder)
    const found = broughtBy(this.board.list, before, stays)
    const brought = this.withRunsHere(this.withoutDeleted(found, before), before)
    const isOlder =
      brought.length !== this.board.size || brought.some((card, at) => card !== this.board.list[at])
    if (isOlder) {
      this.board.replaceAll(brought)
      this.hasBroughtCards = true
      this.board.settle()
      this.writeBoardSoon()
    }
    this.askForDeleted(brought, before)
    this.soon(() => {
      this.followBrought(brought, before)
      this.landBrought(brought, before)
      this.replanBrought(before)
    })
    if (boardFile.hasConflict(this.folder)) this.settleConflict()
    else this.keepGoodBoard(isOlder ? undefined : onDisk)
  },

  /** The cards of a file without those that its team has deleted, which an older branch still has. */
  withoutDeleted(
    this: Office,
    found: readonly BoardCard[],
    before: readonly BoardCard[],
  ): readonly BoardCard[] {
    if (!this.isShared()) return found
    const deleted = new Set(this.state.deletedCards)
    for (const { id } of before) deleted.delete(id)
    return found.filter(({ id }) => !deleted.has(id))
  },

  /**
   * The cards of a board's file, which git may have set back to an older state. One that was worked on since stays as
   * it is: its work is still there, would be done and paid for again, or would go on in the project's own folder. So
   * does one that a live run has taken, or the run would end without it, and one in Review whose work was done here. A
   * computer that lacks a card's work may have it ask about that, but not where the work is.
   */
  withRunsHere(
    this: Office,
    found: readonly BoardCard[],
    before: readonly BoardCard[],
  ): readonly BoardCard[] {
    const known = new Map(before.map(card => [card.id, card]))
    const kept = found.map(card => {
      const mine = known.get(card.id)
      known.delete(card.id)
      const isTaken = mine?.taskId !== undefined || this.isInRun(card.id)
      if (mine && isTaken && mine.updatedAt > card.updatedAt) return mine
      const lacksWork = card.needsInput?.reason === 'elsewhere' && this.state.worktrees.has(card.id)
      return lacksWork ? { ...card, needsInput: mine?.needsInput } : card
    })
    const hasWork = ({ id, taskId, column }: BoardCard): boolean => {
      const task = this.taskById(taskId)
      const isToApprove = column === 'review' && task !== undefined
      return this.state.worktrees.has(id) || isUnderWay(task) || isToApprove || this.isInRun(id)
    }
    return [...kept, ...[...known.values()].filter(hasWork)]
  },

  /** Writes the board, which has the cards of both sides by now, in the place of a merge conflict, and says so. */
  settleConflict(this: Office): void {
    // One that can't be read is a damaged file, which the person has heard of.
    if (!boardFile.listIn(boardPath(this.folder))) return
    const kept =
      'The board file had a merge conflict. I kept the cards of both sides, and the newer one where both had the same'
    const { backup, isWritten } = this.writeBack()
    const text = isWritten
      ? `${kept}, so git can take the file as it is now. The conflict is saved in ${backup}.`
      : `${kept}, but can't write them back yet.`
    this.addMessage(this.leadId, { kind: 'note', tone: isWritten ? 'info' : 'error', text })
  },

  /**
   * Brings the board back when its file is gone, damaged, or lost most of its cards, and tells the person. Gives
   * whether it did. Without cards given, those in memory are kept.
   */
  guardBoard(this: Office, given?: readonly BoardCard[]): boolean {
    const kept = given ?? this.board.list
    const file = boardPath(this.folder)
    if (!kept.length || !this.hasFolder()) return false
    const found = boardFile.listIn(file)?.length
    // Beside a file that comes back, nothing is lost: the cards of both are kept.
    const isBack = !given && found !== undefined && boardFile.wasEmpty(this.folder)
    if (isBack || !isLost(kept.length, found)) return false
    this.board.replaceAll(kept)
    this.hasBroughtCards = true
    this.board.settle()
    this.addMessage(this.leadId, { kind: 'note', tone: 'error', text: this.bringBackBoard(found) })
    this.emit({ type: 'board', cards: this.board.list })
    this.emit({
      type: 'attention',
      agentId: this.leadId,
      reason: 'needs_you',
      text: 'The board was restored',
      key: `board-guard:${Date.now()}`,
    })
    return true
  },

  /** Writes the board in the place of what a checkout or a sync left of it, and gives what the person reads. */
  bringBackBoard(this: Office, found: number | undefined): string {
    const { size } = this.board
    const kept = `I kept the ${size} cards I had`
    const why = 'likely from a git stash, checkout or sync'
    const what =
      found === undefined && boardFile.hasConflict(this.folder)
        ? "had a merge conflict whose sides I couldn't read"
        : `dropped from ${size} cards to ${found ?? 0}, ${why}`
    const { backup, isWritten } = this.writeBack()
    if (!isWritten) return `The board file lost its cards, ${why}. ${kept}, but can't write them back yet.`
    return backup
      ? `The board file ${what}. ${kept} and wrote them back; what was on disk is saved in ${backup}.`
      : `The board file disappeared, ${why}. ${kept} and wrote them back.`
  },

  /** Writes the board now, and keeps what its file held. Gives where, when there was one. */
  writeBack(this: Office): { readonly isWritten: boolean; readonly backup?: string } {
    const file = boardPath(this.folder)
    try {
      const name = `board.backup-${timeInName()}.json`
      const isThere = existsSync(file)
      if (isThere) writeText(join(this.dataDir, name), readRegular(file))
      writeBoard(this.folder, this.board.list)
      this.keepGoodBoard()
      return { isWritten: true, ...(isThere && { backup: `${DATA_FOLDER}/${name}` }) }
    } catch (error) {
      console.error(`Couldn't write back the board of ${this.projectName}`, error)
      boardFile.read(this.folder) // What it holds now is known, so the person is told once.
      this.writeBoardSoon()
      return { isWritten: false }
    }
  },
}

/** Whether a board's file lost its cards, not just some of them. Nothing is found in one that can't be read. */
export const isLost = (kept: number, found: number | undefined): boolean =>
  kept > 0 && (found === undefined || (found < kept / 2 && kept - found >= 3))

const contentOf = (file: string): Buffer | undefined => {
  try {
    return readRegular(file)
  } catch {
    return undefined // Whoever needs what it holds has told the person already.
  }
}
