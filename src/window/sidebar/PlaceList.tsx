/*
 * Lists the lead, if there is one, and then a button for each place that placesOf gives for the
 * project. Each button shows its place as current when it matches the view, and has its key
 * combination in the tip.
 */
import { withCombo } from '../settings/keys'
import { useCombos } from '../settings/useCombos'
import { Count } from '../ui/signs/Count'
import { Icon } from '../ui/signs/Icon'
import { AgentRow } from './AgentRow'
import { countsOf, placesOf, useUrgentMarks } from './projectPlaces'
import type { SidebarParts } from './Sidebar'

/** Where one can go in a project in the Advanced view: to the lead first, then to its other places. */
export const PlaceList = (parts: SidebarParts) => {
  const { project, lead, view, onView } = parts
  const combos = useCombos()
  const marks = useUrgentMarks(parts)
  // An urgent mark takes the place of the count, so a place never shows both. A count of 0 becomes
  // null, since React would otherwise print the bare 0.
  const counts = countsOf(parts)
  return (
    <>
      {lead && <AgentRow parts={parts} agent={lead} asPlace />}
      {placesOf(parts).map(({ id, label, icon, key }) => (
        <button
          key={id}
          type="button"
          className="place"
          aria-current={view === id ? 'page' : undefined}
          data-tip={withCombo(
            id === 'team' ? `Chat with ${project.share?.teamName}` : label,
            combos.get(key),
          )}
          data-tour={id === 'board' ? id : undefined}
          onClick={() => onView(id)}
        >
          <Icon name={icon} />
          <span className="clip">{label}</span>
          {marks[id] || (counts[id] ? <Count>{counts[id]}</Count> : null)}
        </button>
      ))}
    </>
  )
}
