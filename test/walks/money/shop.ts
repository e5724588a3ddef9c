/** A small business, as the money walk has it: Sam leads Ada, who leads the Sales team, and Ben. */
import type { LiveAgent } from '../../../src/main/office/agents/liveAgent'
import type { Office } from '../../../src/main/office/office'
import type { View } from '../../../src/shared/app/view'
import type { OfficeAction } from '../../../src/shared/channels/actions'
import type { BoardCard } from '../../../src/shared/board/board'
import { plansOf } from '../../kit/office'
import { clock } from '../core/clock'
import { Computer } from '../core/computer'
import { disk } from '../core/disk'
import { type HeldTurn, model } from '../core/model'
import { DAY_CAP, TASK_CAP } from './caps'
import { Ledger } from './ledger'

const FILES = {
  '.halvo/agents/lead.md': '---\nname: Sam\norchestrator: true\n---\n',
  '.halvo/agents/ada.md': '---\nname: Ada\nrole: Writer\narea: sales\nhiredAt: 1\n---\n',
  '.halvo/agents/ben.md': '---\nname: Ben\nrole: Scout\narea: sales\nhiredAt: 2\n---\n',
}

const BRIEF = JSON.stringify({
  problem: 'It is missing.',
  solution: 'Make it.',
  doneWhen: 'It is there.',
  files: [],
  scope: 'app',
})

export class Shop {
  readonly computer: Computer
  readonly ledger = new Ledger()
  view: View = 'developer'
  /** How many cards and messages there were, which gives each a name of its own. */
  cards = 0
  messages = 0

  static async open(): Promise<Shop> {
    const computer = await Computer.start({
      files: FILES,
      settings: {
        isolation: 'shared',
        budget: { perTaskUsd: TASK_CAP, dailyUsd: DAY_CAP },
        checks: { command: 'make', auto: true, maxFixes: 1 },
      },
      // Every word is paid for, so that all caps count.
      options: { plans: plansOf(() => [{ runtime: 'claude', billed: true }]) },
    })
    const shop = new Shop(computer)
    shop.office.state.areas = [{ id: 'sales', name: 'Sales', covers: 'Finding customers' }]
    shop.office.persistNow()
    return shop
  }

  #isSound = true
  #soundSince = 0

  private constructor(computer: Computer) {
    this.computer = computer
    model.begun = call => this.ledger.begun(this.office, call)
    model.answer = async ({ role, callTool }) => {
      if (role.startsWith('You turn short task notes')) return BRIEF
      const { planner } = this.office
      if (!role.includes('Autopilot runs') || !planner) return ''
      const cards = planner.cardIds.map((cardId, at) => ({
        cardId,
        tag: at % 4 === 3 ? 'needs-you' : 'auto',
        agent: this.#workerOf(cardId),
        estimateUsd: 0.3,
      }))
      return callTool('autopilot', 'autopilot_plan', { phases: [{ goal: 'All of it', budgetUsd: 5, cards }] })
    }
  }

  /** Whatever the person does in the window, they do with the business on screen. */
  readonly act = async (action: OfficeAction): Promise<void> => {
    if (this.view === 'simple') this.ledger.see()
    await this.computer.act(action)
  }

  get office(): Office {
    return this.computer.office
  }

  get isOpen(): boolean {
    return this.computer.isOpen
  }

  get agents(): readonly LiveAgent[] {
    return this.isOpen ? [...this.office.agents.values()] : []
  }

  /** Those that can go on. */
  get turns(): readonly HeldTurn[] {
    return this.computer.turns.filter(({ isAsking }) => !isAsking)
  }

  /** The turns that work on a card. */
  get cardTurns(): readonly HeldTurn[] {
    return this.turns.filter(({ call }) => call.asker?.item.taskId)
  }

  cardsIn(...columns: readonly BoardCard['column'][]): readonly BoardCard[] {
    return this.isOpen ? this.office.board.list.filter(({ column }) => columns.includes(column)) : []
  }

  #workerOf(cardId: string): string {
    return this.office.board.get(cardId)?.assignee || 'ada'
  }

  /** For how long nothing has kept work from going on: the app is open, models answer, and there is room and a budget. */
  get soundFor(): number {
    return this.#isSound ? clock.awake - this.#soundSince : 0
  }

  async rest(): Promise<void> {
    // The app sees to that every now and then, in all projects.
    if (this.isOpen) this.office.resumeAfterBudget()
    await this.computer.pass(1000)
    const wasSound = this.#isSound
    // Of a limit that is lifted early, the app hears only when it would have ended.
    const mayAsk = !model.troubleNow() && Date.now() >= Math.max(model.limitEnds, model.toldEnds)
    const maySave = !disk.isFull && !disk.isAway
    const isAnswered = this.turns.length === this.computer.turns.length
    this.#isSound = this.isOpen && mayAsk && maySave && isAnswered && !this.office.budgetStop()
    if (!wasSound) this.#soundSince = clock.awake
  }

  close(): Promise<void> {
    return this.computer.close()
  }
}
