/*
 * Draws the card that shows how far a new hire has got with its start items. A hire without a
 * `start` record gets nothing, and one without items gets `Preparing` for as long as `preparing`
 * is set. Otherwise each item becomes a `StartRow`, which sends its answers through `act`. Once
 * `doneAt` is set, the card shrinks to a line with the start day, plus the rows that are still
 * with IT. Its one piece of state is whether the known things are unfolded; the rest is derived
 * from `agent` and `office` on each render.
 */
import { useState } from 'react'
import type { AgentInfo, StartItem } from '../../../shared/agents/agents'
import { nameWithRole } from '../../../shared/agents/roleOf'
import { dayOfYear } from '../../../shared/basics/clock'
import type { OfficeAction } from '../../../shared/channels/actions'
import { startProgress } from '../../../shared/focused/jobs/atWork'
import { managerName } from '../../../shared/focused/plainWords'
import { itStateOf } from '../../../shared/focused/startRows'
import type { OfficeState } from '../../app/state/officeState'
import { Markdown } from '../../markdown/Markdown'
import { visibleText } from '../../markdown/visibleText'
import { bringIntoView } from '../../ui/bringIntoView'
import { Button } from '../../ui/buttons/Button'
import { Dot } from '../../ui/signs/Dot'
import { Icon } from '../../ui/signs/Icon'
import { keepFocusIn } from '../../ui/overlays/lostFocus'
import { Told } from '../knows/knowsParts'
import { openKnows } from '../knows/KnowsSheet'
import { StartRow } from './StartRow'
import './GettingStarted.css'

type GettingStartedProps = {
  readonly agent: AgentInfo
  readonly office: OfficeState
  readonly act: (action: OfficeAction) => void
  readonly onOpenAgent: (id: string) => void
  readonly onOpenDoc: (id: string) => void
}

/** Over a new hire's chat: what it needs before its first job. Each hire gets a card of its own. */
export const GettingStarted = ({ agent, office, act, onOpenAgent, onOpenDoc }: GettingStartedProps) => {
  // Stands before the early returns because React needs the same hooks in the same order on every
  // render, with or without a `start`.
  const [showsKnown, setShowsKnown] = useState(false)
  const { id: agentId, name, start } = agent
  if (!start) return null
  const { items, preparing, packId, doneAt } = start
  // Without items there is nothing to list yet. `packId` tells the two stages apart: absent while
  // the manager writes the pack, present once the hire is reading it.
  if (!items.length) return preparing && <Preparing name={name} hasPack={packId !== undefined} />

  const manager = managerName(office.agents)
  // Undefined when no note has the pack's id. The "What they know" button and the link to the
  // document are then left out.
  const pack = office.notes.find(({ id }) => id === packId)
  const title = visibleText(`Getting started · ${nameWithRole(agent)}`)
  const { done, total } = startProgress(start)
  // The hire starts without waiting for IT, but IT may still need the owner.
  const rows = doneAt ? items.filter(({ state }) => state === 'it') : items
  // Only an item in state `it` gets an IT state. `StartRow` takes undefined to mean that IT
  // doesn't have the item, and names the manager instead.
  const draw = (item: StartItem) => (
    <StartRow
      key={item.id}
      {...{ item, agentId, act, manager }}
      it={item.state === 'it' ? itStateOf(item, office) : undefined}
      onOpenIt={() => onOpenAgent('it')}
    />
  )
  // The negative `tabIndex` lets code put the focus on the section without making it a stop for
  // the Tab key.
  return (
    <section ref={keepFocusIn} className="card starting" aria-label={title} tabIndex={-1}>
      {doneAt ? (
        <p className="starting-line">
          <Icon name="check" />
          Started {dayOfYear(doneAt)}.
          <Button kind="link" className="clip" onClick={() => openKnows({ kind: 'hire', id: agentId })}>
            What {name} knows
          </Button>
        </p>
      ) : (
        <header className="starting-line">
          <h2 className="clip">{title}</h2>
          <span className="muted small num push">
            {done} of {total} done
          </span>
        </header>
      )}
      {rows.length > 0 && <ul>{rows.map(draw)}</ul>}
      {!doneAt && (
        <footer>
          {pack && (
            <Button
              kind="quiet"
              size="small"
              aria-expanded={showsKnown}
              onClick={() => setShowsKnown(!showsKnown)}
            >
              What they know
            </Button>
          )}
          <Button size="small" onClick={() => act({ type: 'start_anyway', agentId })}>
            Start work anyway
          </Button>
        </footer>
      )}
      {showsKnown && (
        <section ref={bringIntoView} className="starting-known" aria-label={`What ${name} knows`}>
          {pack ? (
            <Markdown text={`# ${pack.title}\n\n${pack.body}`} />
          ) : (
            <p className="muted">There's no starter pack for {name}.</p>
          )}
          <Told items={items} manager={manager} />
          {pack && (
            <Button kind="link" onClick={() => onOpenDoc(pack.id)}>
              Open in Finished work
            </Button>
          )}
        </section>
      )}
    </section>
  )
}

/**
 * `aria-busy` tells assistive technology that this section is still changing.
 */
const Preparing = ({ name, hasPack }: { readonly name: string; readonly hasPack: boolean }) => (
  <section className="card starting" aria-label={`Getting ${name} ready`} aria-busy>
    <h2 className="clip">Getting {name} ready…</h2>
    <p className="starting-line muted">
      <Dot tone="busy" />
      {hasPack
        ? `Your manager wrote a starter pack. ${name} is reading it and listing what they need from you.`
        : 'Your manager is writing a starter pack.'}
    </p>
  </section>
)
