import { useEffect, useState } from 'react'
import { createPortal } from 'react-dom'
import type { Project } from '../../../shared/app/projects'
import { api } from '../../app/state/api'
import { useAppEvent } from '../../app/appEvents'
import { atFirstUse } from '../../app/atFirstUse'
import { useStable } from '../../app/state/stable'
import { browserElement } from './places'

const BrowserPane = atFirstUse(async () => (await import('./BrowserPane')).BrowserPane)

type BrowserHostProps = {
  readonly projects: readonly Project[]
  /** The project on screen. */
  readonly currentId: string | undefined
  /** The start page. */
  readonly home: string
}

/**
 * Keeps a browser for each project that needed one, in its pane or out of sight. It is made when its pane first shows,
 * or when an agent or an address asks for it, whichever comes first.
 */
export const BrowserHost = ({ projects, currentId, home }: BrowserHostProps) => {
  const [browsers, setBrowsers] = useState<ReadonlyMap<string, Browser>>(new Map())
  const change = (id: string, next: (before: Browser | undefined) => Browser): void =>
    setBrowsers(all => {
      const before = all.get(id)
      const now = next(before)
      return now === before ? all : new Map(all).set(id, now)
    })

  const showFor = useStable((id: string) => change(id, running))
  useEffect(() => api.onShowBrowser(showFor), [showFor])
  useAppEvent('app:browser-shown', id => change(id, before => before ?? { run: 1, start: home }))
  useAppEvent('app:browser-open', address => {
    if (currentId) change(currentId, before => ({ ...running(before), wanted: { address } }))
  })

  return projects.map(({ id, name }) => {
    const browser = browsers.get(id)
    if (!browser) return null
    const { run, start, wanted, ended } = browser
    return createPortal(
      <BrowserPane
        key={run}
        projectId={id}
        label={`Browser of ${name}`}
        {...{ home, start, wanted }}
        onReady={pageId => {
          api.attachBrowser(id, pageId)
          if (ended) change(id, () => ({ ...browser, ended: false }))
        }}
        onEnd={() => change(id, () => ({ ...browser, ended: true }))}
      />,
      browserElement(id),
      id,
    )
  })
}

type Browser = {
  /** Another one is another page. */
  readonly run: number
  /** Its first address. One that wasn't made for its pane begins blank: nobody chose the start page there. */
  readonly start?: string
  /** An address to load, another object each time. */
  readonly wanted?: { readonly address: string }
  /** Its page ended by itself. Out of sight nobody can open it again. */
  readonly ended?: boolean
}

/** The browser with a page that runs. */
const running = (before: Browser | undefined): Browser =>
  !before || before.ended ? { run: (before?.run ?? 0) + 1 } : before
