/** A board as one page to send to somebody: what it says about the work, and nothing private. */
import type { AgentInfo } from '../../shared/agents/agents'
import { cutText } from '../../shared/basics/cutText'
import { shortDollars as money, spentWords } from '../../shared/basics/dollars'
import { sum } from '../../shared/basics/lists'
import { BOARD_COLUMNS, type BoardCard } from '../../shared/board/board'
import { isPerson, personName } from '../../shared/board/people'
import type { Sprint } from '../../shared/planning/sprints'
import { escaped, htmlPage } from './html'

/**
 * Agents carry just the id and name that cards need to name an assignee.
 */
type BoardSnapshot = {
  readonly projectName: string
  readonly cards: readonly BoardCard[]
  readonly agents: readonly Pick<AgentInfo, 'id' | 'name'>[]
  /** Only its cards are shown. */
  readonly sprint?: Pick<Sprint, 'id' | 'goal' | 'budgetUsd'> | undefined
  /**
   * When false, no amount appears at all: the header omits the total and the sprint's budget, and
   * cards omit both spending and estimates.
   */
  readonly costs: boolean
}

/**
 * Narrows the cards first, so the column counts and the header's totals speak of the same set.
 * Values from the board are escaped as they are put into markup here and in cardHtml.
 */
export const boardSnapshotHtml = (board: BoardSnapshot): string => {
  const { projectName, sprint } = board
  const cards = board.cards.filter(({ sprintId }) => !sprint || sprintId === sprint.id)
  const columns = BOARD_COLUMNS.flatMap(({ id, title }) => {
    // Filtering has already made a new list, and toSorted makes another, so the caller's cards
    // keep their order.
    const own = cards.filter(({ column }) => column === id).toSorted((one, other) => one.order - other.order)
    // An empty backlog is left out entirely, while other empty columns stay and say so.
    if (id === 'backlog' && !own.length) return []
    const shown = own.map(card => cardHtml(card, board)).join('\n') || '<p>Nothing here</p>'
    return `<section><h2>${escaped(title)} · ${own.length}</h2>\n${shown}</section>`
  })
  // factsOf returns plain text and is escaped once here; escaping inside it as well would show
  // entities to the reader.
  const header = `<header><h1>${escaped(sprint?.goal ?? projectName)}</h1><p>${escaped(factsOf(cards, board))}</p></header>`
  return htmlPage(`${projectName} board`, STYLES, `${header}\n<main>\n${columns.join('\n')}\n</main>`)
}

/**
 * Joins only the facts that apply: with costs off or nothing spent, that piece is false and drops
 * out before the join, leaving no stray separator.
 */
const factsOf = (cards: readonly BoardCard[], { projectName, sprint, costs }: BoardSnapshot): string => {
  const spent = sum(cards.map(({ actual }) => actual?.usd ?? 0))
  return [
    projectName,
    `${cards.filter(({ column }) => column === 'done').length} of ${cards.length} done`,
    costs && spent > 0 && `${money(spent)} spent${outOf(sprint?.budgetUsd)}`,
    new Date().toLocaleString(),
  ]
    .filter(Boolean)
    .join(' · ')
}

/**
 * Counted in characters after trimming: a brief of 220 gets no ellipsis, one of 221 does.
 */
const LONGEST_BRIEF = 220

const cardHtml = (card: BoardCard, { agents, costs }: BoardSnapshot): string => {
  const { title, description, doneWhen, assignee, blocked, actual, estimate } = card
  // Keeps what precedes the first line starting with that heading, so "Fix login", then "## Review
  // notes" and more, yields "Fix login". If the heading comes first, the brief is empty and its
  // paragraph is omitted.
  const brief = description
    .split(/^## Review notes/m, 1)
    .join()
    .trim()
  const name = isPerson(assignee) ? personName(assignee) : agents.find(({ id }) => id === assignee)?.name
  // Compares with undefined, so a cost of 0 still counts as known. A card with only an estimate is
  // shown with 0 spent.
  const hasCost = costs && (actual?.usd !== undefined || estimate?.usd !== undefined)
  const footer = [
    name && `<b>${escaped(name)}</b>`,
    blocked && '<span class="blocked">Blocked</span>',
    hasCost && `<span>${spentWords(actual?.usd ?? 0, actual?.unpriced, money)}${outOf(estimate?.usd)}</span>`,
  ].filter(Boolean)
  // The brief is cut before it is escaped, so no entity is split. An empty footer has length 0,
  // which the filter drops.
  return [
    `<article><h3>${escaped(title)}</h3>`,
    brief && `<p>${escaped(cutText(brief, LONGEST_BRIEF))}${brief.length > LONGEST_BRIEF ? '…' : ''}</p>`,
    doneWhen && `<div><b>Done when:</b> ${escaped(doneWhen)}</div>`,
    footer.length && `<footer>${footer.join('')}</footer>`,
    '</article>',
  ]
    .filter(Boolean)
    .join('')
}

/**
 * Only a missing amount gives nothing; a budget of 0 is still written. The leading space lets
 * callers append it directly.
 */
const outOf = (usd: number | undefined): string => (usd === undefined ? '' : ` of ${money(usd)}`)

/**
 * The pre-line rules keep the line breaks in briefs and conditions, which HTML would otherwise
 * collapse. Below 760px the columns stack.
 */
const STYLES = `
:root { color-scheme: light dark; --ground: #f6f6f8; --card: #fff; --line: #e1e1e6; --text: #1b1b20; --muted: #62626e; --accent: #4b46cf; --danger: #bb2a2a }
@media (prefers-color-scheme: dark) {
  :root { --ground: #141417; --card: #1e1e23; --line: #313138; --text: #ececf0; --muted: #a0a0ac; --accent: #a6a2ff; --danger: #ff8b8b }
}
body { max-width: 1400px; margin: 0 auto; padding: 32px 24px; background: var(--ground); color: var(--text); font: 14px/1.45 system-ui, sans-serif; overflow-wrap: anywhere }
h1 { margin: 0; font-size: 24px }
h2 { margin: 0 0 8px; color: var(--muted); font-size: 14px; font-variant: all-small-caps; letter-spacing: .04em }
h3 { margin: 0; font-size: 14px }
p { margin: 4px 0 0; color: var(--muted); white-space: pre-line }
main { display: grid; grid-auto-flow: column; grid-auto-columns: minmax(0, 1fr); gap: 16px; margin-top: 24px }
article { margin-bottom: 8px; padding: 12px; border: 1px solid var(--line); border-radius: 8px; background: var(--card) }
article div { margin-top: 8px; white-space: pre-line }
footer { display: flex; flex-wrap: wrap; gap: 8px; margin-top: 8px; font-size: 12px }
footer b { color: var(--accent) }
footer span { padding: 0 6px; border: 1px solid var(--line); border-radius: 6px }
.blocked { color: var(--danger) }
@media (width < 760px) { main { grid-auto-flow: row } }
`
