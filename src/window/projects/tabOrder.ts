/** Which projects have a tab, and in which order. The order is kept on this computer. */
import { useState } from 'react'
import type { Project } from '../../shared/app/projects'
import { isText } from '../../shared/basics/shapes'
import { recallJson, remember, storageKey } from '../app/state/local'
import { useStable } from '../app/state/stable'

const ORDER_KEY = storageKey('tabOrder')

type Ids = readonly string[]

/** The order that the person dragged the tabs into, and what replaces it. */
export const useTabOrder = (): readonly [order: Ids, reorder: (ids: Ids) => void] => {
  const [order, setOrder] = useState(loadOrder)
  const reorder = useStable((ids: Ids) => {
    setOrder(ids)
    remember(ORDER_KEY, JSON.stringify(ids))
  })
  return [order, reorder]
}

const loadOrder = (): Ids => {
  const saved = recallJson(ORDER_KEY)
  return Array.isArray(saved) ? saved.filter(isText) : []
}

/** The pinned projects and, while it isn't pinned, the open one. */
export const tabProjects = (
  projects: readonly Project[],
  currentId: string | undefined,
  order: Ids = [],
): readonly Project[] => {
  const pinned = projects.filter(project => project.pinned)
  const preview = projects.filter(({ id, pinned }) => id === currentId && !pinned)
  return orderTabs([...pinned, ...preview], order)
}

/** Tabs that the order doesn't know stand behind the others, as they came. */
export const orderTabs = <Tab extends { readonly id: string }>(
  tabs: readonly Tab[],
  order: Ids,
): readonly Tab[] => {
  const places = new Map(order.map((id, place) => [id, place]))
  const placeOf = ({ id }: Tab): number => places.get(id) ?? order.length
  return tabs.toSorted((a, b) => placeOf(a) - placeOf(b))
}

/** The ids with one of them moved to a place among the others. */
export const moveTab = (ids: Ids, id: string, to: number): Ids => {
  if (!ids.includes(id)) return ids
  return ids.filter(other => other !== id).toSpliced(Math.max(to, 0), 0, id)
}

/** The place of a tab that is dragged to `x`, by the middles of the others. */
export const dropIndex = (middles: readonly number[], x: number): number =>
  middles.filter(middle => middle < x).length

/** The tab so many steps on, round the ends. From home it is the first one, either way. */
export const tabOn = (tabs: readonly Project[], currentId: string | undefined, steps: 1 | -1) => {
  const here = tabs.findIndex(({ id }) => id === currentId)
  return here < 0 ? tabs[0] : tabs[(here + steps + tabs.length) % tabs.length]
}

/** What shows once a tab is closed: the one before it, or the new first one; nothing after the last. */
export const tabAfterClosing = (tabs: readonly Project[], closedId: string): Project | undefined => {
  const others = tabs.filter(({ id }) => id !== closedId)
  return others[Math.max(tabs.findIndex(({ id }) => id === closedId) - 1, 0)]
}
