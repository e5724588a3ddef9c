/** What the screens of the first run are made of. */
import type { ReactNode } from 'react'
import { Button } from '../ui/buttons/Button'

type HeadProps = { readonly title: string; readonly line?: string | undefined }

/** The question of a screen, and what to know about it. */
export const Head = ({ title, line }: HeadProps) => (
  <header className="first-head">
    <h1>{title}</h1>
    {line && <p>{line}</p>}
  </header>
)

type ActionsProps = {
  /** What went wrong with the last press, as a sentence. */
  readonly problem?: string | undefined
  /** The way on, then the others. */
  readonly children: ReactNode
}

export const Actions = ({ problem, children }: ActionsProps) => (
  <>
    {problem && (
      <p className="first-problem" role="alert">
        {problem}
      </p>
    )}
    <div className="first-actions">{children}</div>
  </>
)

type BackButtonProps = { readonly onClick: () => void; readonly children?: string }

export const BackButton = ({ onClick, children = 'Back' }: BackButtonProps) => (
  <Button kind="quiet" size="large" {...{ onClick }}>
    {children}
  </Button>
)
