import type { ConnectionMethod } from '../../../shared/accounts/connection'
import { plural } from '../../../shared/basics/words'
import { api } from '../../app/state/api'
import { askFirst } from '../../ui/overlays/askFirst'

/**
 * Asks before another connection pays for what waits for a limit, in whichever project: it would all start at once. Gives
 * whether it stays where it is, or nothing when there is nothing to ask.
 */
export const leavesWaiting = async (method: ConnectionMethod): Promise<boolean | undefined> => {
  if (method === 'claude') return undefined
  const { tasks, projects } = await api.waitingForLimit()
  if (!tasks) return undefined
  const [wait, them] = tasks === 1 ? ['waits', 'it'] : ['wait', 'them']
  const payer = method === 'apiKey' ? 'key' : 'account'
  const starts = await askFirst({
    question: `${plural(tasks, 'task')} in ${plural(projects, 'project')} ${wait} for your plan. Start ${them} on this ${payer}?`,
    text: 'What you leave waiting goes on with your plan, or when you press Carry on.',
    deed: `Start ${them}`,
    refusal: `Leave ${them} waiting`,
  })
  return !starts
}
