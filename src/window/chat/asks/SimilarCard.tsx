import { SimilarPrompt } from '../../board/brief/SimilarPrompt'
import type { DraftDecision } from './useDraftDecision'

/** Asks whether a draft is the same work as a card on the board. */
export const SimilarCard = ({
  decision: { similar, mergeInto, keepBoth },
}: {
  readonly decision: DraftDecision
}) => similar && <SimilarPrompt title={similar.title} onUpdate={mergeInto} onKeepBoth={keepBoth} />
