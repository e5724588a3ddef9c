/** Where a card comes from, and what was noted on it along the way. */
import { Fragment } from 'react'
import type { AgentInfo } from '../../../shared/agents/agents'
import type { BoardCard } from '../../../shared/board/board'
import { cardsById } from '../../../shared/board/cardIndex'
import { agentName } from '../../agents/agentName'
import { Markdown } from '../../markdown/Markdown'
import { visibleText } from '../../markdown/visibleText'
import { timeAgo } from '../../ui/format'
import { Section } from '../../ui/Section'
import { WebLink } from '../../ui/WebLink'
import { CardTitleLink } from '../status/CardLine'

type OfCard = { readonly card: BoardCard }

/**
 * Trimming only decides whether there is a note to show: one of blanks alone renders nothing,
 * while a real one keeps its own spacing.
 */
export const OriginalNote = ({ card: { originalNote } }: OfCard) =>
  originalNote?.trim() && (
    <div className="card-fold-row">
      <Section title="Original note" defaultOpen={false}>
        <p className="read card-question">{visibleText(originalNote)}</p>
      </Section>
    </div>
  )

/**
 * Notes keep the order in which they are stored. One that was never updated shows the time it was
 * made, as `updatedAt` falls back to `at`. The body is rendered as Markdown, the title as plain
 * text.
 */
export const WorkNotes = ({
  card: { workNotes = [] },
  agents,
}: OfCard & { readonly agents: readonly AgentInfo[] }) =>
  workNotes.length > 0 && (
    <div className="card-fold-row">
      <Section title={`Work notes (${workNotes.length})`} defaultOpen={false}>
        {workNotes.map(({ id, title, body, by, at, updatedAt = at }) => (
          <article key={id} className="card-work-note">
            <header>
              <h4>{visibleText(title)}</h4>
              <span className="muted small">{`${agentName(agents, by)} · ${timeAgo(updatedAt)}`}</span>
            </header>
            <div className="read">
              <Markdown text={body} />
            </div>
          </article>
        ))}
      </Section>
    </div>
  )

type LineageProps = OfCard & {
  readonly board: readonly BoardCard[]
  /**
   * Gets a card id only. The project has to be known to whoever passes this in.
   */
  readonly onOpenCard: (cardId: string) => void
}

/** The cards that it was merged or split into or from, and the issue that it was made of. */
export const Lineage = ({ card, board, onOpenCard }: LineageProps) => {
  // The lists default to empty, so cards without any lineage need no checks further down.
  const { mergedInto, mergedFrom = [], splitInto = [], splitFrom, issueUrl } = card
  // Renders nothing for an empty list. The first id follows the words after a space and later ones
  // after a comma, so two ids read "Merged from A, B". An id that isn't on the board gives no
  // card, and is passed as `gone` so that the link still has something to go by.
  const line = (words: string, ids: readonly string[]) =>
    ids.length > 0 && (
      <p>
        {words}
        {ids.map((id, place) => (
          <Fragment key={id}>
            {place ? ', ' : ' '}
            <CardTitleLink card={cardsById(board).get(id)} gone={id} onOpen={onOpenCard} />
          </Fragment>
        ))}
      </p>
    )
  // Where a card went takes precedence over where it came from: with `mergedInto` set,
  // `mergedFrom` isn't shown, and the same goes for splits. Merge and split are decided apart, so
  // a card can show one line of each.
  return (
    <div className="card-lineage">
      {mergedInto ? line('Merged into', [mergedInto]) : line('Merged from', mergedFrom)}
      {splitInto.length ? line('Split into', splitInto) : line('Split from', splitFrom ? [splitFrom] : [])}
      {issueUrl && (
        <p>
          <WebLink url={issueUrl}>{`From issue ${issueKey(issueUrl)}`}</WebLink>
        </p>
      )}
    </div>
  )
}

/** "ENG-12" of Linear, "#12" of GitHub. */
const issueKey = (url: string): string =>
  /\/issue\/([A-Z]+-\d+)/.exec(url)?.[1] ?? /\/issues\/(\d+)/.exec(url)?.[1]?.replace(/^/, '#') ?? ''
