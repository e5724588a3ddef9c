import { useEffect, useLayoutEffect, useRef } from 'react'
import { raise } from '../../app/appEvents'
import type { PaneProps } from '../panes/bodies'
import { browserElement, park } from './places'

/** The pane's place for the project's browser, which `BrowserHost` draws and keeps. */
export const BrowserSlot = ({ project: { id } }: Pick<PaneProps, 'project'>) => {
  const slot = useRef<HTMLDivElement>(null)
  useLayoutEffect(() => {
    const browser = browserElement(id)
    slot.current?.append(browser)
    return () => park(browser)
  }, [id])
  // Where the window starts with this pane, its host, which stands before it, listens by now.
  useEffect(() => raise('app:browser-shown', id), [id])
  return <div ref={slot} className="browser-slot" />
}
