/** The Focused view: standing jobs, and the manager's plans. */
import { setAppView } from '../../../../src/main/basics/appView'
import { step, type Step } from '../../core/walk'
import type { Shop } from '../shop'

/**
 * The title is what tells these jobs apart: one that an area already has isn't offered again.
 */
const JOBS = ['Post', 'Inbox', 'Invoices']

/**
 * An area without routines counts as having none, and a closed shop has no jobs at all.
 */
const jobsOf = ({ isOpen, computer }: Shop) =>
  isOpen ? computer.office.state.areas.flatMap(({ routines = [] }) => routines) : []

export const WEEK_STEPS: readonly Step<Shop>[] = [
  step(
    ({ isOpen }) => (isOpen ? [true, false] : []),
    async (shop, isShown) => {
      const { office, ledger, computer } = shop
      // The view changes first, since what the ledger hears and what the sentence says go by the
      // new one.
      shop.view = shop.view === 'simple' ? 'developer' : 'simple'
      setAppView(shop.view)
      // As the app does for each project.
      office.followView({ isShown })
      office.resumeAfterBudget()
      // The person sees the business anew only in the simple view and with this project on screen.
      // In the simple view behind another business, as in the developer view, they see nothing of
      // it.
      ledger.see(shop.view === 'simple' && isShown ? 'anew' : 'not at all')
      await computer.settle()
      const where = isShown ? '' : ', while another business is on screen'
      return `The person switches to the ${shop.view === 'simple' ? 'Focused' : 'Advanced'} view${where}.`
    },
    2,
  ),
  step(
    shop => (shop.isOpen && shop.view === 'simple' ? [shop] : []),
    async ({ office, ledger, computer }) => {
      office.noteSeen()
      ledger.see()
      await computer.settle()
      return 'The person looks at the business.'
    },
  ),
  step(
    shop =>
      shop.isOpen && shop.view === 'simple'
        ? JOBS.filter(title => jobsOf(shop).every(job => job.title !== title))
        : [],
    async ({ office, computer, ledger }, title) => {
      // Whoever agrees to a job has the business before them, so the office and the ledger both
      // note the look, before the new job changes anything.
      office.noteSeen()
      ledger.see()
      office.addRoutine('sales', {
        title,
        brief: `Do the ${title}.`,
        hireId: title === 'Inbox' ? 'ben' : 'ada',
        every: 'day',
      })
      office.driveChanged()
      await computer.settle()
      return `The person agrees to “${title}” every day.`
    },
    2,
  ),
  step(
    ({ turns }) => turns.filter(({ call }) => call.prompt.startsWith('[Plan the week]')),
    async (shop, turn) => {
      shop.cards += 1
      const title = `Job ${shop.cards}`
      // An odd number makes a job that comes back, an even one a job for once. Spreading undefined
      // adds nothing, so the row of “Job 6” has no rhythm at all, while that of “Job 5” has one
      // for every day.
      const rhythm = shop.cards % 2 ? { every: 'day' } : undefined
      const row = { hire: 'ada', title, brief: `Do ${title}.`, ...(rhythm && { rhythm }) }
      await turn.callTool('office', 'propose_week', { rows: [row] })
      turn.reply('There is a plan.')
      await shop.computer.settle()
      return `Sam plans “${title}”${rhythm ? ', to come back every day' : ''}.`
    },
    3,
  ),
  step(
    ({ isOpen, computer }) => {
      const week = isOpen ? computer.office.state.week : undefined
      return week?.status === 'open' ? [week] : []
    },
    async ({ act, ledger }, { id, rows }) => {
      // The ledger goes by titles, the action by the ids of the rows. All rows are started.
      ledger.agree(rows.map(({ title }) => title))
      await act({ type: 'week_start', planId: id, rows: rows.map(row => row.id), choices: {} })
      return `The person starts the plan for the week: ${rows.map(({ title }) => `“${title}”`).join(', ')}.`
    },
    2,
  ),
  step(
    ({ turns, view }) => turns.filter(({ call }) => view === 'simple' && call.asker?.agentId === 'lead'),
    async (shop, turn) => {
      shop.cards += 1
      const title = `Idea ${shop.cards}`
      const suggestions = [{ title, brief: `Try ${title}.`, area: 'Sales' }]
      await turn.callTool('office', 'suggest_next', { suggestions })
      await shop.computer.settle()
      return `Sam suggests “${title}”.`
    },
  ),
  step(
    ({ isOpen, computer }) => (isOpen ? computer.office.state.suggestions : []),
    async ({ act, ledger }, { id, title }) => {
      ledger.agree([title])
      await act({ type: 'suggestion_start', id })
      return `The person starts the suggestion “${title}”.`
    },
  ),
  step(
    ({ isOpen, computer }) => (isOpen ? computer.office.state.suggestions : []),
    async ({ act, ledger }, { id, title }) => {
      ledger.agree([title], 'not now')
      await act({ type: 'suggestion_dismiss', id })
      return `The person says Not now to “${title}”.`
    },
  ),
  step(
    shop => jobsOf(shop),
    async ({ act, ledger, office }, { id: routineId, title, paused }) => {
      // A job whose paused is undefined counts as going on. The ledger and the action get the same
      // new state, the opposite of the old one.
      ledger.pause(office, routineId, !paused)
      await act({ type: 'routine_pause', areaId: 'sales', routineId, paused: !paused })
      return `The person ${paused ? 'has the standing job' : 'pauses the standing job'} “${title}”${paused ? ' go on' : ''}.`
    },
  ),
]
