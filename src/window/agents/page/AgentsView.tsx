/*
 * Lays out the page of all agents: cards being worked on, what needs the person, what waits or is
 * queued, and who is free. The office state becomes standings, which agentsPage sorts into those
 * groups once per change; the tiles and the sections all read that one result. Key presses bubble
 * up to the body, where moveFocus walks the focus through whatever carries data-item.
 */
import type { KeyboardEvent } from 'react'
import { useMemo } from 'react'
import { plural } from '../../../shared/basics/words'
import type { OfficeState } from '../../app/state/officeState'
import { standingsOf } from '../../app/state/standings'
import { useTerm } from '../../app/view'
import { Button } from '../../ui/buttons/Button'
import { classes } from '../../ui/classes'
import { Count } from '../../ui/signs/Count'
import { agentState } from '../agentState'
import type { AgentsPage } from './agentsPage'
import { agentsPage } from './agentsPage'
import { AgentChips } from './IdleAgent'
import { LiveCard } from './LiveCard'
import { RowSection } from './RowSection'
import './AgentsView.css'

type AgentsViewProps = {
  readonly office: OfficeState
  readonly onOpenAgent: (id: string) => void
  readonly onOpenBoard: () => void
}

/** Everything that the agents have in progress, and who is free. */
export const AgentsView = ({ office, onOpenAgent, onOpenBoard }: AgentsViewProps) => {
  const { sprints } = office
  const word = useTerm()('sprint')
  const standings = standingsOf(office)
  // The detail is asked for without the typing flag, so a working agent without an activity reads
  // "Thinking".
  const page = useMemo(() => agentsPage(standings, agent => agentState(agent).detail), [standings])
  const { running, stopped, asking, waiting, queued, idle } = page
  // Cards only. The asking group holds agents, not cards, so it is left out here although the
  // "Need you" tile adds it: 2 running, 1 queued and 1 asking make "3 cards in progress".
  const count = running.length + stopped.length + waiting.length + queued.length
  return (
    <main className="agents-page" aria-label="Agents">
      <header>
        <h1>Agents</h1>
        {count > 0 && <span className="muted">{`${plural(count)} in progress`}</span>}
      </header>
      {/* oxlint-disable-next-line jsx-a11y/no-static-element-interactions -- the arrows move between its buttons */}
      <div className="agents-body" onKeyDown={moveFocus}>
        <Summary {...page} />
        <section aria-label="Working now">
          <h2>Working now</h2>
          {running.length > 0 ? (
            <ul className="live-cards">
              {running.map(row => (
                <LiveCard
                  key={row.card.id}
                  {...{ row, word, onOpenAgent }}
                  goal={sprints.find(({ id }) => id === row.card.sprintId)?.goal}
                />
              ))}
            </ul>
          ) : (
            <div className="agents-quiet">
              <p className="muted">Nobody's working on a card right now.</p>
              <Button onClick={onOpenBoard}>Open the board</Button>
            </div>
          )}
        </section>
        <RowSection title="Needs you" state="stopped" rows={stopped} agents={asking} {...{ onOpenAgent }} />
        <RowSection title="Waiting on other work" state="waiting" rows={waiting} />
        <RowSection title="Up next" state="queued" rows={queued} />
        {idle.length > 0 && (
          <section aria-label="Free">
            <h2>
              Free <Count>{idle.length}</Count>
            </h2>
            <AgentChips agents={idle} onOpen={onOpenAgent} />
          </section>
        )}
      </div>
    </main>
  )
}

/**
 * The first entry is both the React key and the end of the class name, as in "agents-running". The
 * satisfies clause types the page parameter while the names stay literal.
 */
const TILES = [
  ['running', 'Working now', page => page.running.length],
  ['stopped', 'Need you', page => page.stopped.length + page.asking.length],
  ['waiting', 'Waiting', page => page.waiting.length],
  ['queued', 'Up next', page => page.queued.length],
] as const satisfies readonly (readonly [string, string, (page: AgentsPage) => number])[]

/**
 * A tile with a count of 0 stays in its place and gets the class "agents-none".
 */
const Summary = (page: AgentsPage) => (
  <section aria-label="Summary">
    <dl className="agents-summary">
      {TILES.map(([state, label, countOf]) => (
        <div
          key={state}
          className={classes('agents-tile', `agents-${state}`, !countOf(page) && 'agents-none')}
        >
          <dt className="muted small">{label}</dt>
          <dd className="num">{countOf(page)}</dd>
        </div>
      ))}
    </dl>
  </section>
)

/**
 * Down and right are the same step, since the items form one sequence rather than a grid. Other
 * keys yield undefined.
 */
const STEPS: Readonly<Record<string, 1 | -1 | undefined>> = {
  ArrowDown: 1,
  ArrowRight: 1,
  ArrowUp: -1,
  ArrowLeft: -1,
}

/** The arrows go through all cards, rows and free agents, in the order in which they stand. */
const moveFocus = (press: KeyboardEvent<HTMLElement>): void => {
  const step = STEPS[press.key]
  // Looked up at every press, in document order, so cards that come and go need no bookkeeping. A
  // new kind of row joins in by carrying data-item.
  const items = [...press.currentTarget.querySelectorAll<HTMLElement>('[data-item]')]
  const at = items.findIndex(item => item === document.activeElement)
  // The index is -1 when the focus is on something without data-item, such as the "Open the board"
  // button; the key then keeps its usual effect.
  if (!step || at < 0) return
  // Otherwise the arrow would scroll the page as well.
  press.preventDefault()
  // There is no wrapping round: up from the first item looks for items[-1], which is undefined,
  // and the focus stays put.
  items[at + step]?.focus()
}
