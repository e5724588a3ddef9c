/** A project whose cards get branches of their own, and what every walk on one has in common. */
import type { Office } from '../../../src/main/office/office'
import type { BoardCard } from '../../../src/shared/board/board'
import type { Computer } from './computer'
import type { HeldTurn } from './model'

export class CardShop {
  readonly computer: Computer
  cards = 0

  constructor(computer: Computer) {
    this.computer = computer
  }

  get office(): Office {
    return this.computer.office
  }

  get folder(): string {
    return this.computer.folder
  }

  get isOpen(): boolean {
    return this.computer.isOpen
  }

  get cardTurns(): readonly HeldTurn[] {
    return this.computer.turns.filter(({ call }) => call.asker?.item.taskId)
  }

  cardsIn(...columns: readonly BoardCard['column'][]): readonly BoardCard[] {
    return this.isOpen ? this.office.board.list.filter(({ column }) => columns.includes(column)) : []
  }

  async settle(): Promise<void> {
    if (this.isOpen) await this.computer.settle()
  }

  async start(cardId: string): Promise<void> {
    // Why it can't start would stand below the button.
    await this.office.startCardFromBoard(cardId).catch(() => undefined)
    await this.settle()
  }

  /** The card's work isn't wanted, or is kept apart from it. */
  putAway(_cardId: string, _has: 'been taken out' | 'been set aside'): void {}

  close(): Promise<void> {
    return this.computer.close()
  }
}
