import { lazy, Suspense, useEffect, useState } from 'react'
import { browserPartition } from '../../../shared/app/brand'
import type { Project } from '../../../shared/app/projects'
import { api } from '../../app/api'
import './BrowserHost.css'

const EmbeddedPage = lazy(async () => ({ default: (await import('../../ui/EmbeddedPage')).EmbeddedPage }))

/** Keeps a page, out of sight, for each project whose agents have asked for their browser. */
export const BrowserHost = ({ projects }: { readonly projects: readonly Project[] }) => {
  const [opened, setOpened] = useState<ReadonlyMap<string, Opened>>(new Map())
  useEffect(() => api.onShowBrowser(id => setOpened(all => withOpen(all, id))), [])

  return projects.map(({ id, name }) => {
    const run = opened.get(id)?.run
    return (
      run && (
        <div key={`${id} ${run}`} className="browser-parked" inert>
          <Suspense>
            <EmbeddedPage
              partition={browserPartition(id)}
              label={`Browser of ${name}`}
              onReady={pageId => api.attachBrowser(id, pageId)}
              onEnd={() => setOpened(all => new Map(all).set(id, { run, ended: true }))}
            />
          </Suspense>
        </div>
      )
    )
  })
}

/** Nobody sees a parked page end, so it opens again when an agent next asks for it: as another `run`. */
type Opened = { readonly run: number; readonly ended?: true }

const withOpen = (all: ReadonlyMap<string, Opened>, id: string): ReadonlyMap<string, Opened> => {
  const before = all.get(id)
  return before && !before.ended ? all : new Map(all).set(id, { run: (before?.run ?? 0) + 1 })
}
