import type { ConnectionMethod, ConnectionStatus } from '../../../shared/accounts/connection'
import { plural } from '../../../shared/basics/words'
import { api } from '../../app/state/api'
import { askFirst } from '../../ui/overlays/askFirst'

/**
 * Whether another connection may take the plan's place. It would start at once what waits for the plan's limit, in whichever
 * project, so the person is asked first where there is any.
 */
export const mayConnect = async (
  method: ConnectionMethod,
  { method: current }: Pick<ConnectionStatus, 'method'>,
): Promise<boolean> => {
  if (method === 'claude' || method === current) return true
  const { tasks, projects } = await api.waitingForLimit()
  if (!tasks) return true
  const [wait, them] = tasks === 1 ? ['waits', 'it'] : ['wait', 'them']
  const deed = `Start ${them} on this ${method === 'apiKey' ? 'key' : 'account'}`
  const question = `${plural(tasks, 'task')} in ${plural(projects, 'project')} ${wait} for your plan. ${deed}?`
  return askFirst({ question, deed })
}
