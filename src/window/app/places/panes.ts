/** Which panes stand beside a chat. Every chat keeps its own; a new one begins with those used last. */
import { useEffect, useState } from 'react'
import type { View } from '../../../shared/app/view'
import { showsPane } from '../../../shared/app/view'
import { isTextList } from '../../../shared/basics/shapes'
import { recallJson, remember, storageKey } from '../state/local'
import { sameItems, useSame, useStable } from '../state/stable'
import { useStoredMap } from '../state/storedMap'

export const PANES = [
  { id: 'overview', label: 'Overview' },
  { id: 'tasks', label: 'Tasks' },
  { id: 'changes', label: 'Changes' },
  { id: 'editor', label: 'Editor' },
  { id: 'browser', label: 'Browser' },
  { id: 'terminal', label: 'Terminal' },
] as const

export type PaneId = (typeof PANES)[number]['id']

const PANES_BY_CHAT = storageKey('panesByChat')
const OPEN_PANES = storageKey('openPanes')

/** The panes that were open last. */
const loadOpenPanes = (): readonly PaneId[] => {
  const saved = recallJson(OPEN_PANES)
  return isTextList(saved) ? PANES.map(({ id }) => id).filter(id => saved.includes(id)) : ['overview']
}

/** Of the remembered panes, those that exist and that the view has. */
export const panesShown = (remembered: readonly string[], view: View): readonly PaneId[] =>
  remembered.flatMap(id => {
    const pane = PANES.find(known => known.id === id)
    return pane && showsPane(view, id) ? pane.id : []
  })

export type Panes = {
  readonly open: readonly PaneId[]
  readonly setPane: (id: string, on: boolean) => void
  /** Shows the open project's own site beside its page: the one pane that the Focused view has. */
  readonly showSite: () => void
  readonly siteShown: boolean
}

type PanesOf = {
  /** What the main area shows; "home" without a project. */
  readonly chatKey: string
  readonly projectId: string | undefined
  readonly view: View
}

export const usePanes = ({ chatKey, projectId, view }: PanesOf): Panes => {
  const [byChat, putPanes] = useStoredMap(PANES_BY_CHAT, isTextList)
  const [last, setLast] = useState<readonly string[]>(loadOpenPanes)
  const [siteOf, setSiteOf] = useState<string>()
  const remembered = byChat[chatKey]
  const siteShown = view === 'simple' && siteOf !== undefined && siteOf === projectId

  useEffect(() => {
    if (chatKey !== 'home' && !remembered) putPanes(chatKey, last)
  }, [chatKey, remembered, last, putPanes])

  const setPane = useStable((id: string, on: boolean) => {
    if (view === 'simple') {
      if (id === 'browser' && !on) setSiteOf(undefined)
      return
    }
    if (!showsPane(view, id)) return
    const before = remembered ?? last
    const panes = on ? [...new Set(before).add(id)] : before.filter(other => other !== id)
    putPanes(chatKey, panes)
    setLast(panes)
    remember(OPEN_PANES, JSON.stringify(panes))
  })
  const showSite = useStable(() => setSiteOf(projectId))

  const open = useSame<readonly PaneId[]>(
    siteShown ? ['browser'] : panesShown(remembered ?? last, view),
    sameItems,
  )
  return { open, setPane, showSite, siteShown }
}
