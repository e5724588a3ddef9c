import type { AgentInfo } from '../../shared/agents/agents'
import { isPerson, personName } from '../../shared/board/people'
import { Avatar } from '../agents/Avatar'
import { AvatarShape } from '../ui/signs/AvatarShape'
import { firstLetter } from '../ui/signs/firstLetter'
import './AssigneeBadge.css'

type PersonChipProps = {
  readonly name: string
  readonly tip?: string
  /** In pixels. */
  readonly size?: number
}

/** Somebody without a picture here: a person, or an agent that only a teammate has. */
export const PersonChip = ({ name, tip = name, size = 18 }: PersonChipProps) => (
  <span className="assignee" data-tip={tip}>
    <AvatarShape size={size} letterSize={size * 0.45}>
      {name.trim().split(/\s+/, 2).map(firstLetter).join('')}
    </AvatarShape>
    <span className="spoken">{tip}</span>
  </span>
)

type AssigneeBadgeProps = Pick<PersonChipProps, 'size'> & {
  readonly assignee?: string | undefined
  readonly agents: readonly AgentInfo[]
}

/** Who has a card: a person, or an agent that is still on the team. */
export const AssigneeBadge = ({ assignee, agents, size = 18 }: AssigneeBadgeProps) => {
  if (isPerson(assignee)) return <PersonChip name={personName(assignee)} size={size} />
  const agent = agents.find(({ id }) => id === assignee)
  return (
    agent && (
      <span className="assignee" data-tip={agent.name}>
        <Avatar {...{ agent, size }} />
        <span className="spoken">{agent.name}</span>
      </span>
    )
  )
}
