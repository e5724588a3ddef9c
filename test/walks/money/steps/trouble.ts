/** What goes wrong, time that passes, and the app's own end. */
import { DAY, HOUR, MINUTE } from '../../../../src/shared/basics/durations'
import { clock } from '../../core/clock'
import { disk } from '../../core/disk'
import { endApp, ENDS, startsApp } from '../../core/ends'
import { model, type Trouble } from '../../core/model'
import { step, type Step } from '../../core/walk'
import type { Shop } from '../shop'

const TROUBLES: readonly Trouble[] = ['limit', 'signed out', 'no credit', 'no network']

/**
 * The milliseconds may be negative, for a clock that is set back.
 */
type Stretch = { readonly ms: number; readonly words: string }

const PASSES: readonly Stretch[] = [
  { ms: MINUTE, words: 'A minute passes.' },
  { ms: HOUR, words: 'An hour passes.' },
  { ms: DAY, words: 'A day passes.' },
  { ms: 7 * DAY, words: 'A week passes.' },
]

/**
 * These move the clock in one jump, while the stretches above are passed through by the computer.
 */
const SHIFTS: readonly Stretch[] = [
  { ms: 8 * HOUR, words: 'The computer sleeps for a night.' },
  { ms: 30 * DAY, words: "Somebody sets the computer's clock a month ahead." },
  { ms: -30 * DAY, words: "Somebody sets the computer's clock a month back." },
]

export const TROUBLE_STEPS: readonly Step<Shop>[] = [
  step(
    ({ isOpen }) => (isOpen && !model.troubleNow() ? TROUBLES : []),
    async ({ computer }, trouble) => {
      model.trouble = trouble
      // The limit ends at the next multiple of five hours. The added millisecond matters on the
      // boundary: at exactly 10 hours, the quotient is just over 2 and rounds up to 3, so the end
      // is at 15 hours and not at once. At 12 hours, it is 15 as well.
      if (trouble === 'limit') model.limitEnds = Math.ceil((Date.now() + 1) / (5 * HOUR)) * 5 * HOUR
      await computer.settle()
      return `From now on, no model answers: ${trouble}.`
    },
  ),
  step(
    shop => (shop.isOpen && model.troubleNow() ? [shop] : []),
    async ({ computer, office }) => {
      const was = model.trouble
      // Cleared before the office hears of the sign-in, so that the trouble is gone already for
      // whatever it tries then.
      model.trouble = undefined
      // As the app says when somebody has signed in.
      if (was === 'signed out' || was === 'no credit') office.signedInAgain()
      await computer.settle()
      return `That is over (${was}).`
    },
    3,
  ),
  step(
    ({ isOpen }) => (isOpen ? PASSES : []),
    async ({ computer }, { ms, words }) => {
      await computer.pass(ms)
      return words
    },
    6,
  ),
  step(
    ({ isOpen }) => (isOpen ? SHIFTS : []),
    async ({ computer, ledger }, { ms, words }) => {
      // Told for a jump ahead, the night's sleep included, but not for one back.
      if (ms > 0) ledger.clockGoesAhead()
      clock.shift(ms)
      // What was noted under the wrong time counts for nothing, so a week may begin anew.
      if (Math.abs(ms) > DAY) ledger.askAgain(/^\[(Plan|Look back on) the week\]/)
      await computer.pass(5 * MINUTE)
      return words
    },
  ),
  step(
    ({ isOpen }) => [isOpen].filter(Boolean),
    async ({ computer, ledger, office }) => {
      // This flips the disk's state, so the checks below ask about the new one.
      disk.setFull(!disk.isFull)
      // So long until the app has written what waited for that.
      if (!disk.isFull) await computer.pass(MINUTE)
      if (disk.isFull)
        ledger.noteFull(
          computer.turns.map(({ call }) => call),
          office.checking.keys(),
        )
      return disk.isFull ? 'The disk is full.' : 'The disk has room again.'
    },
  ),
  step(
    ({ isOpen }) => [isOpen].filter(Boolean),
    async ({ computer, office }) => {
      // The folder's path takes the drive away, undefined brings it back.
      disk.setAway(disk.isAway ? undefined : computer.folder)
      // As the system tells whoever watches the folder.
      if (!disk.isAway) office.readChangedFiles(new Set())
      await computer.settle()
      return `The project's drive is ${disk.isAway ? 'disconnected' : 'there again'}.`
    },
  ),
  step(
    ({ isOpen }) => (isOpen && !disk.isAway ? ENDS : []),
    async ({ computer, ledger, office }, how) => {
      // The checks under way are read while the app still runs, before its end can clear them.
      ledger.noteEnd(office.checking.keys())
      return endApp(computer, how)
    },
    2,
  ),
  startsApp(),
]
