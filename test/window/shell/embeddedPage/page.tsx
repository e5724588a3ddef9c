/** A window's page with nothing but an embedded page and a field beside it. */
import { useRef, useState } from 'react'
import { createRoot } from 'react-dom/client'
import '../../../../src/window/ui/tokens.css'
import '../../../../src/window/ui/base.css'
import type { EmbeddedPageControls } from '../../../../src/window/ui/EmbeddedPage'
import { EmbeddedPage } from '../../../../src/window/ui/EmbeddedPage'

const Page = () => {
  // Empty until the embedded page is mounted, which is why the form calls it with `?.`.
  const controls = useRef<EmbeddedPageControls>(null)
  // Set once the page is ready; the test waits for it to be filled before it does anything else.
  const [id, setId] = useState('')
  const [typed, setTyped] = useState('')
  // The address the page reports, kept apart from the typed one, so that the test can tell an
  // arrival from a mere request.
  const [shown, setShown] = useState('')
  return (
    <>
      <form
        onSubmit={event => {
          // Without this, submitting the form would load the window anew and lose the embedded
          // page.
          event.preventDefault()
          controls.current?.load(typed)
        }}
      >
        <input aria-label="Address" value={typed} onChange={event => setTyped(event.target.value)} />
        <output aria-label="Shown">{shown}</output>
        <output aria-label="Id">{id}</output>
      </form>
      <div style={{ position: 'fixed', inset: '40px 0 0' }}>
        <EmbeddedPage
          ref={controls}
          partition="persist:test"
          label="Browser"
          onReady={setId}
          onChange={state => setShown(state.address)}
          keepsKey={press => press.ctrlKey && press.key === 'k'}
        />
      </div>
    </>
  )
}

const root = document.getElementById('root')
if (root) createRoot(root).render(<Page />)
