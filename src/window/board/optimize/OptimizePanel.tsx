/*
 * Asks for suggestions on a project's board and lets a person apply them one by one or all that
 * are checked. The answer becomes a flat list of suggestions, useChoices turns that into choices
 * with a standing, a draft and the calls to act on them, and the rows are grouped by kind. The
 * board as it was at opening is kept beside the live one, as the base for comparing and for the
 * preview of lanes.
 */
import { useMemo, useState } from 'react'
import type { AgentInfo } from '../../../shared/agents/agents'
import { sameValue } from '../../../shared/basics/sameValue'
import type { BoardCard } from '../../../shared/board/board'
import { cardsById } from '../../../shared/board/cardIndex'
import type { OfficeAction } from '../../../shared/channels/actions'
import { lanesPreview, lanesText } from '../../../shared/planning/lanesPreview'
import { useTyped } from '../../app/places/useTyped'
import { api } from '../../app/state/api'
import { sameItems, useSame } from '../../app/state/stable'
import { useAnswer } from '../../app/state/useAnswer'
import { Banner } from '../../ui/Banner'
import { Button } from '../../ui/buttons/Button'
import { Dialog } from '../../ui/overlays/Dialog'
import { Spinner } from '../../ui/signs/Spinner'
import { SuggestionRow } from './SuggestionRow'
import { KINDS, suggestionsOf } from './suggestions'
import type { Choice } from './useChoices'
import { useChoices } from './useChoices'
import './optimize.css'

type OptimizePanelProps = {
  readonly projectId: string
  readonly board: readonly BoardCard[]
  readonly agents: readonly AgentInfo[]
  readonly act: (action: OfficeAction) => void
  readonly onOpenCard: (cardId: string) => void
  readonly onClose: () => void
}

/** Suggests merges, bundles and splits for the work that hasn't started. */
export const OptimizePanel = ({ projectId, board, agents, act, onOpenCard, onClose }: OptimizePanelProps) => {
  // useState takes the board of the first render only, so later changes to the prop don't move
  // this base.
  const [startBoard] = useState(board)
  const { value: answer, error } = useAnswer(api.optimize, projectId)
  // The memo keeps the same list until a new answer comes, and an empty one until the first.
  const suggestions = useMemo(() => (answer ? suggestionsOf(answer) : []), [answer])
  const choices = useChoices(suggestions, board, startBoard, act)
  const checked = choices.filter(choice => choice.checked)
  // Only an open merge whose draft differs from the suggested one counts as edited. Typing the old
  // text back makes it unedited again.
  const isEdited = choices.some(({ standing, suggestion, draft }) => {
    return standing === 'open' && suggestion.kind === 'merge' && draft && !sameValue(draft, suggestion.draft)
  })
  // The Close button and the dialog itself both use this wrapped onClose, so that neither way out
  // skips what useTyped does about edited drafts.
  const close = useTyped(isEdited, onClose)
  // A card that has left the live board is still found as it was at the start, so its row keeps a
  // title.
  const cardOf = (id: string) => cardsById(board).get(id) ?? cardsById(startBoard).get(id)

  // The button for all appears only while more than one suggestion is open, and is disabled when
  // none is checked. It calls each apply in turn, in the order of the choices, without waiting for
  // a result.
  const foot = (
    <>
      <Button onClick={close}>Close</Button>
      {choices.filter(({ standing }) => standing === 'open').length > 1 && (
        <Button
          kind="primary"
          disabled={!checked.length}
          onClick={() => checked.forEach(({ apply }) => apply())}
        >
          {`Apply all checked (${checked.length})`}
        </Button>
      )}
    </>
  )
  // An error takes the place of the other states. Neither error nor answer means that the wait
  // goes on, and 'Nothing to change' needs an answer without suggestions.
  return (
    <Dialog
      title="Optimize"
      text="Shapes To do and Backlog for the fastest run: merge cards about the same thing, bundle small ones on the same files, split large ones. Nothing changes until you apply."
      width={760}
      className="optimize"
      foot={foot}
      onClose={close}
    >
      {error !== undefined ? (
        <Banner tone="danger">{error}</Banner>
      ) : !answer ? (
        <output className="optimize-wait muted">
          <Spinner /> Looking at To do and Backlog…
        </output>
      ) : choices.length ? (
        <LanesLine {...{ choices, startBoard }} />
      ) : (
        <p className="muted">
          Nothing to change: no duplicates, no small cards to bundle and no large cards to split.
        </p>
      )}
      {KINDS.map(({ kind, title, hint, done }) => {
        const own = choices.filter(({ suggestion }) => suggestion.kind === kind)
        return (
          own.length > 0 && (
            <section key={kind} aria-label={title}>
              <h3>{title}</h3>
              <p className="muted">{hint}</p>
              {own.map(choice => (
                <SuggestionRow key={choice.suggestion.id} {...{ choice, done, agents, cardOf, onOpenCard }} />
              ))}
            </section>
          )
        )
      })}
    </Dialog>
  )
}

type LanesLineProps = { readonly choices: readonly Choice[]; readonly startBoard: readonly BoardCard[] }

/** Worked out again only when a suggestion comes in or goes out. */
const LanesLine = ({ choices, startBoard }: LanesLineProps) => {
  // Sent and applied suggestions stay in the count, so the line doesn't jump back when one is
  // carried out. flatMap makes a new array at every render, and without useSame that would defeat
  // the memo below.
  const counted = useSame(
    choices.flatMap(({ suggestion, checked, standing }) =>
      checked || standing === 'sent' || standing === 'applied' ? suggestion : [],
    ),
    sameItems,
  )
  // The preview starts from the board at opening. The live board already contains what was
  // applied, and those suggestions would count twice.
  const line = useMemo(
    () =>
      lanesText(
        lanesPreview(startBoard, {
          merges: counted.filter(each => each.kind === 'merge'),
          bundles: counted.filter(each => each.kind === 'bundle'),
          splits: counted.filter(each => each.kind === 'split'),
        }),
      ),
    [startBoard, counted],
  )
  return <output className="optimize-lanes num">{line}</output>
}
