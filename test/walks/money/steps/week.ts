/** The Focused view: standing jobs, and the manager's plans. */
import { setAppView } from '../../../../src/main/basics/appView'
import { step, type Step } from '../../core/walk'
import type { Shop } from '../shop'

const JOBS = ['Post', 'Inbox', 'Invoices']

const jobsOf = ({ isOpen, computer }: Shop) =>
  isOpen ? computer.office.state.areas.flatMap(({ routines = [] }) => routines) : []

export const WEEK_STEPS: readonly Step<Shop>[] = [
  step(
    ({ isOpen }) => [true].filter(() => isOpen),
    async shop => {
      shop.view = shop.view === 'simple' ? 'developer' : 'simple'
      setAppView(shop.view)
      if (shop.view === 'simple') shop.ledger.focusedSince = Date.now()
      await shop.computer.settle()
      return `The person switches to the ${shop.view === 'simple' ? 'Focused' : 'Advanced'} view.`
    },
    2,
  ),
  step(
    shop =>
      shop.isOpen && shop.view === 'simple'
        ? JOBS.filter(title => jobsOf(shop).every(job => job.title !== title))
        : [],
    async ({ office, computer }, title) => {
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
