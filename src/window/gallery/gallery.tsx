/**
 * A page of the development build with every shared control in every state. It shows the same sheet light
 * and dark, side by side, each in a frame of its own: a frame takes its appearance from the colour scheme of
 * its element, so the styles are the real ones.
 */
import { StrictMode, useRef, useState } from 'react'
import { createRoot } from 'react-dom/client'
import type { View } from '../../shared/app/view'
import { APP_VIEWS, isView, VIEW_LABEL } from '../../shared/app/view'
import '../ui/tokens.css'
import '../ui/base.css'
import { SegmentedControl } from '../ui/fields/SegmentedControl'
import { freezeStates } from './freezeStates'
import { Sheet } from './Sheet'
import './gallery.css'

const VIEWS = APP_VIEWS.map(value => ({ value, label: VIEW_LABEL[value] }))

const Gallery = () => {
  const [view, setView] = useState<View>('developer')
  const frames = useRef<HTMLDivElement>(null)
  /** Keeps the two sheets at the same place. */
  const scrollAlike = (scrolled: Window): void => {
    for (const { contentWindow: other } of frames.current?.querySelectorAll('iframe') ?? []) {
      if (other && other !== scrolled) other.scrollTo(0, scrolled.scrollY)
    }
  }
  return (
    <div className="gallery">
      <header>
        <h1>Controls</h1>
        <SegmentedControl label="View" value={view} options={VIEWS} onChange={setView} />
      </header>
      <div ref={frames} className="gallery-frames">
        {(['light', 'dark'] as const).map(scheme => (
          // oxlint-disable-next-line react/iframe-missing-sandbox -- the frame holds this same page
          <iframe
            key={`${scheme} ${view}`}
            title={scheme}
            src={`?view=${view}`}
            style={{ colorScheme: scheme }}
            onLoad={({ currentTarget: { contentWindow: sheet } }) => {
              sheet?.addEventListener('scroll', () => scrollAlike(sheet))
            }}
          />
        ))}
      </div>
    </div>
  )
}

const view = new URLSearchParams(location.search).get('view')
const root = document.getElementById('root')
if (!root) throw new Error('The page has no place for the gallery.')
if (isView(view)) {
  document.documentElement.classList.toggle('hv-focused', view === 'simple')
  freezeStates()
}
createRoot(root).render(<StrictMode>{isView(view) ? <Sheet /> : <Gallery />}</StrictMode>)
