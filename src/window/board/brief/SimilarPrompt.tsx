/*
 * Asks whether a new card's text should go into a card that resembles it. It keeps no state and
 * doesn't hide itself: the parent decides when it shows and what each answer does.
 */
import { visibleText } from '../../markdown/visibleText'
import { Button } from '../../ui/buttons/Button'
import './brief.css'

type SimilarPromptProps = {
  readonly title: string
  readonly onUpdate: () => void
  readonly onKeepBoth: () => void
}

/** Offers to put a new card's text into one that looks like it. */
export const SimilarPrompt = ({ title, onUpdate, onKeepBoth }: SimilarPromptProps) => (
  <div role="alert" className="brief-similar">
    <p>
      Looks like “<strong data-tip={visibleText(title)}>{visibleText(title)}</strong>”: update that card
      instead?
    </p>
    <div className="brief-buttons">
      <Button kind="primary" size="small" onClick={onUpdate}>
        Update that card
      </Button>
      <Button size="small" onClick={onKeepBoth}>
        Keep both
      </Button>
    </div>
  </div>
)
