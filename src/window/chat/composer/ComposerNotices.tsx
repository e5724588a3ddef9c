import type { ReactNode } from 'react'
import { Button } from '../../ui/buttons/Button'

type NoticeProps = { readonly children: ReactNode; readonly onDismiss: () => void }

/** A word above the text box: the answer to a command, or an offer. */
export const Notice = ({ children, onDismiss }: NoticeProps) => (
  <div className="composer-notice" aria-live="polite">
    <div>{children}</div>
    <Button icon="close" label="Dismiss" size="small" onClick={onDismiss} />
  </div>
)

type TeamOfferProps = { readonly onAccept: () => void; readonly onDismiss: () => void }

/** What a lead can do for a project that has no team yet. */
export const TeamOffer = ({ onAccept, onDismiss }: TeamOfferProps) => (
  <Notice onDismiss={onDismiss}>
    <div className="composer-offer">
      <p>Once I know the project, I can read the folder and recommend a team.</p>
      <Button kind="primary" size="small" icon="spark" onClick={onAccept}>
        Explore this folder and recommend roles
      </Button>
    </div>
  </Notice>
)
