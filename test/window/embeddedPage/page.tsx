/** A window's page with nothing but an embedded page and a field beside it. */
import { useRef, useState } from 'react'
import { createRoot } from 'react-dom/client'
import '../../../src/window/ui/tokens.css'
import '../../../src/window/ui/base.css'
import type { EmbeddedPageControls } from '../../../src/window/ui/EmbeddedPage'
import { EmbeddedPage } from '../../../src/window/ui/EmbeddedPage'

/**
 * Commands go in through the ref, and the id and address come back through callbacks into the two
 * outputs, where they can be read as text. `keepsKey` says yes to Ctrl+K and to no other key.
 */
const Page = () => {
  const controls = useRef<EmbeddedPageControls>(null)
  const [id, setId] = useState('')
  const [address, setAddress] = useState('')
  return (
    <>
      <form
        onSubmit={event => {
          // Without this the browser would submit the form itself and reload the page, and the
          // embedded page and its state would be gone.
          event.preventDefault()
          controls.current?.load(String(new FormData(event.currentTarget).get('address')))
        }}
      >
        <input name="address" aria-label="Address" />
        <output aria-label="Shown">{address}</output>
        <output aria-label="Id">{id}</output>
      </form>
      <div style={{ position: 'fixed', inset: '40px 0 0' }}>
        <EmbeddedPage
          ref={controls}
          partition="persist:test"
          label="Browser"
          onReady={setId}
          onChange={state => setAddress(state.address)}
          keepsKey={press => press.ctrlKey && press.key === 'k'}
        />
      </div>
    </>
  )
}

const root = document.getElementById('root')
if (root) createRoot(root).render(<Page />)
