/** In which order the team's rows stand. The person drags them, each among those who report to the same agent. */
import type { AgentInfo } from '../../shared/agents/agents'
import { isTextList } from '../../shared/basics/shapes'
import { recallJson, remember, storageKey } from '../app/state/local'
import { windowMap } from '../app/state/windowMap'

type Ids = readonly string[]
type Ranked = Pick<AgentInfo, 'id' | 'orchestrator' | 'reportsTo'>

/** Who reports to an agent. Those who were never dragged follow the others. */
export const reportsOf = <Agent extends Ranked>(
  agents: readonly Agent[],
  leadId: string,
  order: Ids,
): readonly Agent[] => {
  const rankOf = ({ id }: Agent): number => (order.includes(id) ? order.indexOf(id) : order.length)
  return agents
    .filter(({ orchestrator, reportsTo }) => !orchestrator && reportsTo === leadId)
    .toSorted((a, b) => rankOf(a) - rankOf(b))
}

export type Drop = { readonly targetId: string; readonly after: boolean }

/** The order once an agent was dropped beside another of its group, given as it stands now. */
export const orderAfterDrop = (order: Ids, group: Ids, draggedId: string, { targetId, after }: Drop): Ids => {
  const others = group.filter(id => id !== draggedId)
  const place = others.indexOf(targetId)
  if (place < 0) return order
  const dropped = others.toSpliced(after ? place + 1 : place, 0, draggedId)
  return [...dropped, ...order.filter(id => !dropped.includes(id))]
}

const orderKey = (projectId: string): string => storageKey(`agentOrder:${projectId}`)

const orders = windowMap<Ids>([], {
  read: projectId => {
    const saved = recallJson(orderKey(projectId))
    return isTextList(saved) ? saved : null
  },
  write: (projectId, order) => remember(orderKey(projectId), JSON.stringify(order)),
})

/** The order of a project's rows, and what replaces it now and for later. */
export const useRowOrder = (projectId: string): readonly [order: Ids, setOrder: (order: Ids) => void] => [
  orders.useValue(projectId),
  order => orders.change(projectId, () => order),
]
