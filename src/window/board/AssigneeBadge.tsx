import type { AgentInfo } from '../../shared/agents/agents'
import { isPerson, personName } from '../../shared/board/people'
import { Avatar } from '../agents/Avatar'
import { AvatarShape } from '../ui/signs/AvatarShape'
import { firstLetter } from '../ui/signs/firstLetter'
import './AssigneeBadge.css'

type PersonChipProps = {
  /** "me" or "person:<name>". */
  readonly assignee: string
  /** In pixels. */
  readonly size?: number
}

/** A person by their initials. */
const PersonChip = ({ assignee, size = 18 }: PersonChipProps) => {
  const name = personName(assignee)
  return (
    <span className="assignee" data-tip={name}>
      <AvatarShape size={size} letterSize={size * 0.45}>
        {name.trim().split(/\s+/, 2).map(firstLetter).join('')}
      </AvatarShape>
      <span className="spoken">{name}</span>
    </span>
  )
}

type AssigneeBadgeProps = Partial<PersonChipProps> & { readonly agents: readonly AgentInfo[] }

/** Who has a card: a person, or an agent that is still on the team. */
export const AssigneeBadge = ({ assignee, agents, size = 18 }: AssigneeBadgeProps) => {
  if (isPerson(assignee)) return <PersonChip {...{ assignee, size }} />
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
