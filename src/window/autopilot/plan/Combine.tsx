/*
 * Lists three kinds of suggestion from the run, in the order splits, merges, bundles, and draws
 * nothing when there are none. Splits and merges are yes-or-no choices and share the Suggestion
 * row with its tick box; a bundle has its own row with a button instead. Each choice is sent
 * through act, and the rows then follow what the run says, since no state is kept here.
 */
import type { ReactNode } from 'react'
import { Fragment } from 'react'
import { quoted } from '../../../shared/basics/words'
import { plannedTitle } from '../../../shared/planning/runWords'
import { visibleText } from '../../markdown/visibleText'
import { Button } from '../../ui/buttons/Button'
import { Checkbox } from '../../ui/fields/Checkbox'
import { Chip } from '../../ui/signs/Chip'
import { classes } from '../../ui/classes'
import { CardName } from '../CardName'
import type { TabProps } from '../tabRules'
import './Combine.css'

/** The cards that planning would split, merge or run together. Only in the draft can the person say otherwise. */
export const Combine = ({ office, act, onOpenCard, isDraft }: TabProps & { readonly isDraft: boolean }) => {
  // Missing lists count as empty, so a run that has none of these fields shows no section at all.
  const { splits = [], merges = [], bundles = [] } = office.autopilot
  if (!splits.length && !merges.length && !bundles.length) return null
  // Gives the plain title for accessible names, which can't hold the link built below.
  const titleOf = (cardId: string): string => plannedTitle(cardId, office.board)
  const link = (cardId: string) => (
    <CardName card={{ cardId, title: titleOf(cardId) }} onOpenCard={onOpenCard} />
  )
  // A merge is known by its dropId alone, both as key and in the action, so a card may be dropped
  // by only one merge. Ticks can be taken back in the draft, but a bundle's Split button goes away
  // once split is set, leaving a quieter row.
  return (
    <section className="combine" aria-label="Merges and bundles">
      {splits.map(({ id: splitId, cardId, children, reason, selected = true }) => (
        <Suggestion
          key={splitId}
          name={`Split ${quoted(titleOf(cardId))}`}
          {...{ reason, selected, isDraft }}
          onChange={ticked => act({ type: 'autopilot_split_card', splitId, selected: ticked })}
        >
          Split {link(cardId)} into {children.length}:{' '}
          {visibleText(children.map(({ title }) => quoted(title)).join(', '))}
        </Suggestion>
      ))}
      {merges.map(({ keepId, dropId, reason, selected = true }) => (
        <Suggestion
          key={dropId}
          name={`Merge ${quoted(titleOf(dropId))} into ${quoted(titleOf(keepId))}`}
          {...{ reason, selected, isDraft }}
          onChange={ticked => act({ type: 'autopilot_merge', dropId, selected: ticked })}
        >
          Merge {link(dropId)} into {link(keepId)}
        </Suggestion>
      ))}
      {bundles.map(({ id: bundleId, cardIds, split }) => (
        <div key={bundleId} className={classes('combine-row', split && 'combine-off')}>
          <Chip small>{split ? 'Split' : 'Run together'}</Chip>
          <p>
            {cardIds.map((cardId, place) => (
              <Fragment key={cardId}>
                {place > 0 && ' + '}
                {link(cardId)}
              </Fragment>
            ))}
          </p>
          {isDraft && !split && (
            <Button size="small" onClick={() => act({ type: 'autopilot_split', bundleId })}>
              Split
            </Button>
          )}
        </div>
      ))}
    </section>
  )
}

type SuggestionProps = {
  /** Of its box. */
  readonly name: string
  readonly reason: string
  /**
   * An unticked suggestion keeps its row, marked as off, so that it can be ticked again.
   */
  readonly selected: boolean
  /**
   * Outside the draft the box is disabled but still shows what was chosen.
   */
  readonly isDraft: boolean
  readonly onChange: (selected: boolean) => void
  readonly children: ReactNode
}

/**
 * The reason is repeated in the tip because the visible one is in a clipped span.
 */
const Suggestion = ({ name, reason, selected, isDraft, onChange, children }: SuggestionProps) => (
  <div className={classes('combine-row', !selected && 'combine-off')}>
    <Checkbox aria-label={name} checked={selected} disabled={!isDraft} onChange={onChange} />
    <p>{children}</p>
    <span className="combine-reason small clip" data-tip={visibleText(reason)}>
      {visibleText(reason)}
    </span>
  </div>
)
