import { useAttempt } from '../../settings/useAttempt'
import { Button } from '../../ui/buttons/Button'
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
  const { running, note, attempt } = useAttempt()
  const run = async (): Promise<void> => {
    await attempt(doing, async () => {
      await onDo()
    })
    repoChanged()
  }
  return (
    <>
      <div className="pane-row" data-tip={tip}>
        <Icon name={icon} />
        <span className="clip">{words}</span>
        <Button kind="link" busy={running !== undefined} onClick={() => void run()}>
          {running ?? deed}
        </Button>
      </div>
      {note && (
        <p className="repo-error" role="alert">
          {note.text}
        </p>
      )}
    </>
  )
}
