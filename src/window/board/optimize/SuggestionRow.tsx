/*
 * Draws one suggestion as a header with a checkbox, its reason and its outcome, and below it the
 * details for its kind. The standing in the choice steers the row: while it is open, the person
 * can check, skip, edit or apply, and afterwards only the header remains. The row holds no state
 * of its own, so each click goes to a function of the choice or to onOpenCard. Texts of cards and
 * suggestions pass through visibleText before they show.
 */
import type { AgentInfo } from '../../../shared/agents/agents'
import { unique } from '../../../shared/basics/lists'
import { quoted } from '../../../shared/basics/words'
import type { BoardCard } from '../../../shared/board/board'
import { lastPart } from '../../../shared/board/touches'
import type { SplitChild } from '../../../shared/planning/consolidation'
import { visibleText } from '../../markdown/visibleText'
import { Button } from '../../ui/buttons/Button'
import { Checkbox } from '../../ui/fields/Checkbox'
import { Chip } from '../../ui/signs/Chip'
import { money } from '../sprintFormats'
import { DraftEditor } from './DraftEditor'
import type { Choice } from './useChoices'

type SuggestionRowProps = {
  /**
   * Carries the suggestion, its standing and draft, and the functions that change them.
   */
  readonly choice: Choice
  /** The word for it once it is applied. */
  readonly done: string
  readonly agents: readonly AgentInfo[]
  /**
   * May find no card; the row then shows the bare id as the title.
   */
  readonly cardOf: (id: string) => BoardCard | undefined
  readonly onOpenCard: (cardId: string) => void
}

/** One suggestion: why, and what would become of which cards. */
export const SuggestionRow = (props: SuggestionRowProps) => {
  const { choice, cardOf } = props
  const { suggestion, standing, checked, check } = choice
  const reason = visibleText(suggestion.reason)
  // Only a split names its card here, as the details of the other kinds list theirs. The empty
  // array lets the joins below leave out the separator.
  const about =
    suggestion.kind === 'split' ? [visibleText(cardOf(suggestion.cardId)?.title ?? suggestion.cardId)] : []
  // A merge without a known saving counts as 0, and the chip shows only above that.
  const saving = suggestion.kind === 'merge' ? (suggestion.savingUsd ?? 0) : 0
  return (
    <div className="optimize-row">
      <header>
        <Checkbox
          aria-label={`Include: ${reason}`}
          checked={checked}
          disabled={standing !== 'open'}
          onChange={check}
        />
        <span className="clip" data-tip={[...about, reason].join(': ')}>
          {[...about, reason].join(' · ')}
        </span>
        {saving > 0 && <Chip tone="ok">{`saves ~${money(saving)}`}</Chip>}
        <Outcome {...props} />
      </header>
      {standing === 'open' && <Details {...props} />}
    </div>
  )
}

/**
 * Needs an entry for each standing other than open, sent and applied, because Outcome looks up
 * whatever is left after those.
 */
const ENDED = {
  skipped: 'Skipped',
  outdated: 'Its cards have changed.',
  refused: "Not applied. The lead's chat says why.",
} as const

const Outcome = ({ choice: { standing, skip, apply }, done }: SuggestionRowProps) => {
  if (standing === 'applied') {
    return (
      <Chip tone="ok" icon="check">
        {done}
      </Chip>
    )
  }
  // A skip was the person's own choice and gets no warning colour, unlike an outdated or refused
  // suggestion.
  if (standing !== 'open' && standing !== 'sent') {
    return <Chip tone={standing === 'skipped' ? undefined : 'warn'}>{ENDED[standing]}</Chip>
  }
  // Open and sent share one Apply button, which turns busy once pressed. Skip goes away at that
  // moment, as the action is already on its way.
  return (
    <>
      {standing === 'open' && (
        <Button size="small" kind="quiet" onClick={skip}>
          Skip
        </Button>
      )}
      <Button size="small" kind="soft" busy={standing === 'sent'} onClick={apply}>
        {standing === 'sent' ? 'Applying…' : 'Apply'}
      </Button>
    </>
  )
}

const Details = ({ choice: { suggestion, draft, edit }, agents, cardOf, onOpenCard }: SuggestionRowProps) => {
  // Splits and bundles return early, so the code after them can rely on a merge with its draft.
  if (suggestion.kind === 'split') return <Children cards={suggestion.children} />
  const link = (id: string) => {
    const title = visibleText(cardOf(id)?.title ?? id)
    return (
      <Button kind="link" className="clip" tip={title} onClick={() => onOpenCard(id)}>
        {title}
      </Button>
    )
  }
  if (suggestion.kind === 'bundle') {
    // Falls back to 'its agent' when the card, its assignee or the agent can't be found.
    const runner = (id: string) =>
      agents.find(agent => agent.id === cardOf(id)?.assignee)?.name ?? 'its agent'
    // The order of cardIds matters: the first card runs the task and the others ride along, which
    // is also how isApplied reads the list.
    return (
      <ol className="optimize-cards">
        {suggestion.cardIds.map((id, at) => (
          <li key={id}>
            <p className="optimize-name">
              {link(id)}
              <span className="muted">{at ? 'rides along' : `runs the task, ${runner(id)}`}</span>
            </p>
          </li>
        ))}
      </ol>
    )
  }
  // Here the first card is kept and the others close into it. Below each title stand its old
  // problem and done-when, to compare with the draft. A card that isn't found spreads as nothing
  // and leaves that part empty. The editor starts from the suggested draft until there is an
  // edited one.
  return (
    <>
      <ul className="optimize-merged">
        {suggestion.cardIds.map((id, at) => (
          <li key={id}>
            <p className="optimize-name">
              {link(id)}
              <Chip small tone={at ? undefined : 'accent'}>
                {at ? 'Closes' : 'Kept'}
              </Chip>
            </p>
            <Asks {...cardOf(id)} />
          </li>
        ))}
      </ul>
      <DraftEditor draft={draft ?? suggestion.draft} onChange={edit} />
    </>
  )
}

/**
 * The numbers in after are places in this same list, counted from 0, so after: [0] names the title
 * of the first child. Reordering or filtering the cards before this point would make them name the
 * wrong ones. Files are made unique because the path is the key of its chip.
 */
const Children = ({ cards }: { readonly cards: readonly SplitChild[] }) => (
  <ol className="optimize-cards">
    {cards.map(({ title, after = [], files, ...asks }, at) => (
      // oxlint-disable-next-line react/no-array-index-key -- a child is known by its place
      <li key={at}>
        <p className="optimize-name">
          <b className="clip" data-tip={visibleText(title)}>
            {visibleText(title)}
          </b>
          {after.length > 0 && (
            <span className="muted clip">
              {visibleText(`after ${after.map(other => quoted(cards[other]?.title ?? '')).join(', ')}`)}
            </span>
          )}
        </p>
        <Asks {...asks} />
        {files.length > 0 && (
          <p className="optimize-files">
            {unique(files).map(path => (
              <Chip key={path} icon="file" data-tip={path}>
                {lastPart(path)}
              </Chip>
            ))}
          </p>
        )}
      </li>
    ))}
  </ol>
)

/**
 * An empty or absent text takes no room. The pre element keeps the line breaks of doneWhen.
 */
const Asks = ({ problem, doneWhen }: Pick<BoardCard, 'problem' | 'doneWhen'>) => (
  <>
    {problem && <p>{visibleText(problem)}</p>}
    {doneWhen && <pre className="muted">{visibleText(doneWhen)}</pre>}
  </>
)
