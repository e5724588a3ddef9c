import { useState } from 'react'
import { Button } from '../../ui/buttons/Button'
import { errorText } from '../../ui/format'
import type { IconName } from '../../ui/signs/Icon'
import { Icon } from '../../ui/signs/Icon'
import { repoChanged } from '../useRepoState'

type RepoDeedProps = {
  readonly icon: IconName
  /** How things stand. */
  readonly words: string
  readonly tip?: string
  readonly deed: string
  /** On the button meanwhile. */
  readonly doing: string
  readonly onDo: () => Promise<unknown>
}

/** A line about the repository with one thing to do about it, and why that failed. */
export const RepoDeed = ({ icon, words, tip, deed, doing, onDo }: RepoDeedProps) => {
  const [busy, setBusy] = useState(false)
  const [error, setError] = useState<string>()
  const run = async (): Promise<void> => {
    setBusy(true)
    setError(undefined)
    await onDo().catch((failure: unknown) => setError(errorText(failure)))
    setBusy(false)
    repoChanged()
  }
  return (
    <>
      <div className="pane-row" data-tip={tip}>
        <Icon name={icon} />
        <span className="clip">{words}</span>
        <Button kind="link" busy={busy} onClick={() => void run()}>
          {busy ? doing : deed}
        </Button>
      </div>
      {error !== undefined && (
        <p className="repo-error" role="alert">
          {error}
        </p>
      )}
    </>
  )
}
