/** The Focused view: standing jobs, and the manager's plans. */
import { setAppView } from '../../../../src/main/basics/appView'
import { step, type Step } from '../../core/walk'
import type { Shop } from '../shop'

const JOBS = ['Post', 'Inbox', 'Invoices']

const jobsOf = ({ isOpen, computer }: Shop) =>
  isOpen ? computer.office.state.areas.flatMap(({ routines = [] }) => routines) : []

export const WEEK_STEPS: readonly Step<Shop>[] = [
  step(
    ({ isOpen }) => (isOpen ? [true, false] : []),
    async (shop, isShown) => {
      const { office, ledger, computer } = shop
      shop.view = shop.view === 'simple' ? 'developer' : 'simple'
      setAppView(shop.view)
      // As the app does for each project.
      office.followView({ isShown })
      office.resumeAfterBudget()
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
]
