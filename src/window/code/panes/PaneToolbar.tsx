/*
 * Draws one toggle button for each pane that the caller wants shown, in the order of PANES, after
 * whatever leads the bar. It keeps no state: which panes are open, their shortcuts and their
 * badges come in as props, and a click only reports the pane's id.
 */
import type { ReactNode } from 'react'
import type { PaneId } from '../../app/places/panes'
import { PANES } from '../../app/places/panes'
import { withCombo } from '../../settings/keys'
import { Button } from '../../ui/buttons/Button'
import { Count } from '../../ui/signs/Count'
import type { IconName } from '../../ui/signs/Icon'
import './PaneToolbar.css'

/**
 * Typed over every pane id, so a new pane won't compile without an icon.
 */
const ICONS: Readonly<Record<PaneId, IconName>> = {
  overview: 'overview',
  tasks: 'tasks',
  changes: 'branch',
  editor: 'editor',
  browser: 'browser',
  terminal: 'terminal',
}

type PaneToolbarProps = {
  /** Stands before the panes. */
  readonly lead: ReactNode
  readonly open: readonly PaneId[]
  /**
   * A pane for which this is false gets no button, even if it is open.
   */
  readonly shows: (pane: PaneId) => boolean
  /** The shortcut of each pane, for its tooltip. */
  readonly combos: Readonly<Partial<Record<PaneId, string | undefined>>>
  /** What waits in a pane. */
  readonly badges: Readonly<Partial<Record<PaneId, number>>>
  readonly onToggle: (pane: PaneId) => void
}

/** Opens and closes the panes beside the page. */
export const PaneToolbar = ({ lead, open, shows, combos, badges, onToggle }: PaneToolbarProps) => (
  <div className="pane-tools" data-tour="panes">
    {lead}
    {PANES.filter(({ id }) => shows(id)).map(({ id, label }) => {
      const isOpen = open.includes(id)
      const does = `${isOpen ? 'Hide' : 'Show'} ${label}`
      // Missing and zero both mean no badge. With 3 waiting, the label ends in "(3)" while the
      // tooltip leaves the number out.
      const waiting = badges[id]
      return (
        <span key={id} className="pane-tool">
          <Button
            icon={ICONS[id]}
            label={waiting ? `${does} (${waiting})` : does}
            tip={withCombo(does, combos[id])}
            aria-pressed={isOpen}
            onClick={() => onToggle(id)}
          />
          {waiting ? <Count wants="a look">{waiting}</Count> : null}
        </span>
      )
    })}
  </div>
)
