/** A small business with a manager and two hires, as the money walk has it. */
import type { Office } from '../../../src/main/office/office'
import { plansOf } from '../../kit/office'
import { TEAM_FILES } from '../../kit/team'
import { Computer } from '../core/computer'

export class Shop {
  readonly computer: Computer

  static async open(): Promise<Shop> {
    const computer = await Computer.start({
      files: TEAM_FILES,
      settings: { isolation: 'shared' },
      // Every word is paid for, so that all caps count.
      options: { plans: plansOf(() => [{ runtime: 'claude', billed: true }]) },
    })
    return new Shop(computer)
  }

  private constructor(computer: Computer) {
    this.computer = computer
  }

  get office(): Office {
    return this.computer.office
  }

  get isOpen(): boolean {
    return this.computer.isOpen
  }

  close(): Promise<void> {
    return this.computer.close()
  }
}
