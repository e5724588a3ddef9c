import type { AgentInfo } from '../../../shared/agents/agents'
import { plural } from '../../../shared/basics/words'
import { needOfCard } from '../../../shared/standing/cardNeeds'
import { countNeeds, money, runWaitsFor } from '../../../shared/planning/runWords'
import { raise } from '../../app/appEvents'
import type { OfficeState } from '../../app/state/officeState'
import { standingsOf } from '../../app/state/standings'
import { Dot } from '../../ui/signs/Dot'
import { Icon, type IconName } from '../../ui/signs/Icon'

type RightNowProps = {
  readonly office: OfficeState
  readonly onOpenAgent: (agentId: string) => void
  readonly onOpenCard: (cardId: string) => void
}

const MOST_CARDS = 3

const openAutopilot = (): void => raise('app:open-autopilot')

/** Who is working, what needs the person, and how Autopilot stands. Nothing while all is quiet. */
export const RightNow = ({ office, onOpenAgent, onOpenCard }: RightNowProps) => {
  const { agents, board, autopilot } = office
  const working = agents.filter(({ status }) => status === 'working')
  const waiting = board.filter(card => needOfCard(card, standingsOf(office))).slice(0, MOST_CARDS)
  const blockers = countNeeds(autopilot, board)
  const waitsFor = runWaitsFor(autopilot)
  const last = autopilot.history?.[0]
  if (!working.length && !waiting.length && !blockers && !waitsFor && !last) return null
  return (
    <section className="card start-now" aria-label="Right now">
      <h3 className="start-heading">Right now</h3>
      {working.map(agent => (
        <Row key={agent.id} text={workOf(agent, office)} onClick={() => onOpenAgent(agent.id)} />
      ))}
      {waiting.map(({ id, title }) => (
        <Row key={id} icon="warning" text={`Needs you: ${title}`} onClick={() => onOpenCard(id)} />
      ))}
      {blockers > 0 && (
        <Row
          icon="warning"
          text={`Autopilot needs you on ${plural(blockers, 'thing')}`}
          onClick={openAutopilot}
        />
      )}
      {waitsFor && <Row icon="clock" text={waitsFor} onClick={openAutopilot} />}
      {last && (
        <Row
          icon="autopilot"
          text={`Last Autopilot run: ${last.done.length} done, ${last.skipped.length} skipped, ${money(last.costUsd)}`}
          onClick={openAutopilot}
        />
      )}
    </section>
  )
}

const workOf = ({ id, name }: AgentInfo, { tasks, board }: OfficeState): string => {
  const task = tasks.findLast(({ agentId, status }) => agentId === id && status === 'running')
  if (!task) return `${name} is working`
  return `${name} is working on ${(board.find(({ taskId }) => taskId === task.id) ?? task).title}`
}

/** One without an icon is of somebody at work. */
type RowProps = { readonly icon?: IconName; readonly text: string; readonly onClick: () => void }

const Row = ({ icon, text, onClick }: RowProps) => (
  <button type="button" className="start-now-row" onClick={onClick}>
    <span className="start-mark" data-mark={icon}>
      {icon ? <Icon name={icon} /> : <Dot tone="busy" />}
    </span>
    <span className="clip">{text}</span>
  </button>
)
