/** Where a plan pays for the work, no budget in dollars brakes the manager. A day's count of automatic turns does. */
import { today } from '../../../shared/basics/localDay'
import type { Office } from '../office'
import type { Learning } from './driveState'

/** So many turns a day, and as many more with each Keep going. */
const ALLOWANCE = 40

const NOTICE = 'auto-pause'

export const allowanceMethods = {
  countAutoTurn(this: Office): void {
    this.beginAutoDay()
    const { autoCount: before = 0, autoAllowed = ALLOWANCE } = this.state.learning
    const autoCount = before + 1
    this.saveLearning({ autoDay: today(), autoCount, autoAllowed })
    if (autoCount !== autoAllowed || !this.dollarCapOff()) return
    const text = `Your team has started ${autoCount} things on its own today. Keep going?`
    this.emit({ type: 'attention', agentId: this.leadId, reason: 'needs_you', text, key: NOTICE })
    this.emitSnapshot()
  },

  /** After midnight the count begins anew, and a pause is over. */
  beginAutoDay(this: Office): void {
    const { learning } = this.state
    if (!learning.autoDay || learning.autoDay === today()) return
    this.saveLearning({ autoDay: today(), autoCount: 0, autoAllowed: ALLOWANCE })
    if (isUsedUp(learning)) this.endAutoPause()
  },

  /** The automatic turns that started today. */
  autoToday(this: Office): number {
    const { autoDay, autoCount = 0 } = this.state.learning
    return autoDay === today() ? autoCount : 0
  },

  autoPausedNow(this: Office): boolean {
    return this.autoToday() > 0 && isUsedUp(this.state.learning) && this.dollarCapOff()
  },

  /** The owner's Keep going. */
  autoContinue(this: Office): void {
    // The window may still show yesterday's pause.
    if (this.state.learning.autoDay !== today()) return this.beginAutoDay()
    this.saveLearning({ autoAllowed: this.autoToday() + ALLOWANCE })
    this.endAutoPause()
  },

  endAutoPause(this: Office): void {
    this.emit({ type: 'attention_resolved', key: NOTICE })
    this.driveChanged()
  },
}

const isUsedUp = ({ autoCount = 0, autoAllowed = ALLOWANCE }: Learning): boolean => autoCount >= autoAllowed
