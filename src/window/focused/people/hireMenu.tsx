/** What the owner can do about a hire, wherever a hire has a menu. */
import type { AgentInfo } from '../../../shared/agents/agents'
import { teamInOrder } from '../../../shared/agents/teamOrder'
import { plural } from '../../../shared/basics/words'
import type { OfficeAction } from '../../../shared/channels/actions'
import { managerName } from '../../../shared/focused/plainWords'
import { stillSettling } from '../../../shared/landing/needsCheck'
import { api } from '../../app/state/api'
import { raise } from '../../app/appEvents'
import type { OfficeState } from '../../app/state/officeState'
import { askFirst } from '../../ui/overlays/askFirst'
import { errorText } from '../../ui/format'
import { MenuItem } from '../../ui/overlays/Menu'

type TrustItemProps = { readonly agent: AgentInfo; readonly act: (action: OfficeAction) => void }

/** Whether the owner sees all of a hire's work. Choosing the one in force fixes it, whatever the count does later. */
export const TrustItem = ({ agent: { id, trust }, act }: TrustItemProps) => {
  // One flag drives both radios, so exactly one of them is checked.
  const seesAll = stillSettling(trust)
  const choose = (mode: 'always' | 'trust'): void => act({ type: 'trust_set', agentId: id, mode })
  return (
    <>
      <MenuItem radio checked={seesAll} onClick={() => choose('always')}>
        Always show me their work
      </MenuItem>
      <MenuItem radio checked={!seesAll} onClick={() => choose('trust')}>
        Trust routine work
      </MenuItem>
    </>
  )
}

/** Lets a hire go, if the owner means it; gives whether they did. */
export const letGo = async (
  projectId: string,
  office: OfficeState,
  hire: AgentInfo,
  beforeRemove?: () => void,
): Promise<boolean> => {
  // The question comes first: a no returns false before `beforeRemove` or the deletion has run.
  if (!(await meansToLetGo(hire, office))) return false
  beforeRemove?.()
  // Not awaited, so true means that the owner said yes, not that the deletion went through. A
  // failure comes later, as an `app:refused` event with the error's text.
  api.deleteAgent(projectId, hire.id).catch((error: unknown) => raise('app:refused', errorText(error)))
  return true
}

type Hire = Pick<AgentInfo, 'id' | 'name'>

/**
 * Only asks and removes nothing, so a caller that gets true still has to do the deletion.
 */
export const meansToLetGo = (hire: Hire, office: OfficeState): Promise<boolean> =>
  askFirst({
    question: `Let ${hire.name} go?`,
    text: whatFollows(hire, office),
    deed: 'Let go',
    danger: true,
  })

const whatFollows = (hire: Hire, { agents, areas }: OfficeState): string => {
  // Counts direct reports only, not the people who report to them.
  const reports = agents.filter(({ reportsTo }) => reportsTo === hire.id).length
  // `Hire` carries just an id and a name, so the area has to be looked up among the office's
  // agents.
  const areaId = agents.find(({ id }) => id === hire.id)?.area
  const team = areas?.find(({ id }) => id === areaId)
  const [lead, next] = team ? teamInOrder(agents, team) : []
  // If Ann leads Sales and Ben is next in order, this gives "Ben will lead Sales."; with nobody
  // next, the manager "will cover" it.
  const successor = next ? `${next.name} will lead` : `${managerName(agents)} will cover`
  // Sentences that don't apply are falsy and are filtered out before the join, so someone without
  // reports who leads no team gets the first sentence alone.
  return [
    'They leave your team, and your conversation with them stays.',
    reports > 0 && `Their ${plural(reports, 'teammate')} will report to the manager.`,
    team && lead?.id === hire.id && `${successor} ${team.name}.`,
  ]
    .filter(Boolean)
    .join(' ')
}
