import type { ReactNode } from 'react'
import { Button } from '../ui/buttons/Button'
import { Empty } from '../ui/Empty'
import { Guard } from '../ui/Guard'
import { useIntroEnd } from './appearance'

type PageGuardProps = {
  readonly children: ReactNode
  /** What the page is made of: when it changes, the page is tried again. */
  readonly resetKey: unknown
}

/** A page that can't be drawn leaves the rest of the window in use, so the person can go elsewhere. */
export const PageGuard = ({ children, resetKey }: PageGuardProps) => (
  <Guard
    resetKey={resetKey}
    instead={
      <main className="page-undrawn">
        <Empty icon="warning" title="This page can't be shown">
          <p>Something in the project's files is in its way. Everything else still works.</p>
        </Empty>
      </main>
    }
  >
    {children}
  </Guard>
)

/** The last resort, where no page is left to go to. */
export const WindowGuard = ({ children }: { readonly children: ReactNode }) => (
  <Guard instead={<UndrawnWindow />}>{children}</Guard>
)

const UndrawnWindow = () => {
  useIntroEnd(true)
  return (
    <main className="page-undrawn">
      <Empty icon="warning" title="The window can't be shown">
        <p>Your agents carry on meanwhile. Loading the window again often helps.</p>
        <Button kind="primary" onClick={() => window.location.reload()}>
          Load it again
        </Button>
      </Empty>
    </main>
  )
}
