/*
 * Draws the list of things that need the owner's answer and picks a card for each: a plan card, a
 * setup card or a plain row. The items come from officeNeeds, pass through useSteadyRows and are
 * cut to the first three plus the row being written in. usePresence then marks rows as leaving, so
 * that one on its way out is still drawn. A need left in needOnOpen for this project is read on
 * the first render, scrolled to and highlighted for a moment.
 */
import type { RefObject } from 'react'
import { useEffect, useRef, useState } from 'react'
import { checkInOf, checkInSettings } from '../../../shared/focused/checkIns'
import type { NeedsYouItem } from '../../../shared/focused/needs/items'
import { goActions } from '../../../shared/focused/plan'
import type { OfficeState } from '../../app/state/officeState'
import { useProjectSettings } from '../../settings/useProjectSettings'
import { Button } from '../../ui/buttons/Button'
import { Dot } from '../../ui/signs/Dot'
import { Leaving } from '../../ui/overlays/Leaving'
import { usePresence } from '../../ui/overlays/usePresence'
import { useSteadyRows } from '../../ui/useSteadyRows'
import { PlanCard } from '../cards/PlanCard'
import { SetupCard } from '../cards/SetupCard'
import { isBegun } from '../jobs/useReply'
import type { NeedHost } from '../needs/NeedRow'
import { NeedRow } from '../needs/NeedRow'
import { officeNeeds } from '../needs/officeNeeds'
import { needOnOpen } from './needOnOpen'

type NeedsSectionProps = { readonly projectId: string; readonly office: OfficeState; readonly host: NeedHost }

const FIRST_SHOWN = 3

/** The home's list of what needs the owner: the first few, and the rest on request. */
export const NeedsSection = ({ projectId, office, host }: NeedsSectionProps) => {
  const { rows: items, whileOver } = useSteadyRows(officeNeeds(office).items, ({ id }) => id)
  const list = useRef<HTMLUListElement>(null)
  // Read once, in the state's initialiser, because the effect below deletes the entry. The state
  // keeps the id after that, and the next opening of the home starts without it.
  const [wanted] = useState(() => needOnOpen.get(projectId))
  // A wanted need beyond the first three opens the whole list, since its row must exist to be
  // scrolled to. At index 4, 4 >= 3 gives true; a need that is gone gives -1, and the list stays
  // short.
  const [showsAll, setShowsAll] = useState(() => items.findIndex(({ id }) => id === wanted) >= FIRST_SHOWN)
  // The row that the owner writes in stays when something more pressing comes.
  const [writtenIn, setWrittenIn] = useState(() => items.find(isBegun)?.id)
  // With five items and the fifth written in, this keeps the first three and the fifth, so the
  // button offers 1 more.
  const shown = items.filter(({ id }, at) => showsAll || at < FIRST_SHOWN || id === writtenIn)
  const rows = usePresence(shown, ({ id }) => id)
  const settings = useProjectSettings(projectId, office.settingsRev)
  useEffect(() => void needOnOpen.delete(projectId), [projectId])
  useBroughtIntoView(list, wanted)
  // Tests rows and not items, so the section stays while a row is still leaving. The hooks must
  // all stand above this return.
  if (!rows.length) return null

  const { act, onTalk } = host
  // This takes a built-in orchestrator too, unlike the manager that SimpleHome looks for.
  const lead = office.agents.find(({ orchestrator }) => orchestrator)
  const go = (): void => {
    const answer = checkInOf(settings ?? { reviewMode: 'agent' }, office.autopilot.checkpointMode)
    for (const action of goActions(office, checkInSettings(answer).checkpointMode)) act(action)
  }
  const draw = (item: NeedsYouItem) => {
    if (item.kind === 'plan') {
      return (
        <PlanCard {...{ office, lead }} onGo={go} onChange={() => onTalk("I'd like to change the plan: ")} />
      )
    }
    if (item.setup) {
      return (
        <SetupCard
          {...{ item, office, lead, act }}
          onChange={() => onTalk("I'd like to change the setup: ")}
        />
      )
    }
    return <NeedRow {...{ item, office, host }} />
  }
  return (
    <section className="business-needs" aria-label="Needs you" data-tour="needs">
      <h2>
        <Dot tone="needs" />
        Needs you{items.length > 0 && ` · ${items.length}`}
      </h2>
      <ul ref={list} {...whileOver}>
        {rows.map(({ item, leaving }) => (
          <Leaving
            key={item.id}
            leaving={leaving}
            {...(!leaving && { 'data-need': item.id, 'data-kind': item.kind })}
            onInput={() => setWrittenIn(item.id)}
          >
            {draw(item)}
          </Leaving>
        ))}
      </ul>
      {(showsAll ? items.length > FIRST_SHOWN : items.length > shown.length) && (
        <Button
          kind="link"
          className="business-more"
          aria-expanded={showsAll}
          onClick={() => setShowsAll(!showsAll)}
        >
          {showsAll ? 'Show fewer' : `Show ${items.length - shown.length} more`}
        </Button>
      )}
    </section>
  )
}

/** The page has its layout by then. */
const SETTLED_MS = 80
const HIGHLIGHT_MS = 1600

/**
 * One timer variable holds first the wait and then the end of the highlight, so the cleanup
 * cancels whichever is pending.
 */
const useBroughtIntoView = (list: RefObject<HTMLElement | null>, itemId: string | undefined): void =>
  useEffect(() => {
    if (itemId === undefined) return undefined
    let timer = setTimeout(() => {
      // CSS.escape keeps special characters in an id from breaking the selector. A leaving row has
      // no data-need, so it is never matched.
      const row = list.current?.querySelector(`[data-need="${CSS.escape(itemId)}"]`)
      row?.scrollIntoView({ block: 'center' })
      row?.toggleAttribute('data-meant', true)
      timer = setTimeout(() => row?.removeAttribute('data-meant'), HIGHLIGHT_MS)
    }, SETTLED_MS)
    return () => clearTimeout(timer)
  }, [list, itemId])
