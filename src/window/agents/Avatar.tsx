import { memo } from 'react'
import { useView } from '../app/view'
import { AvatarShape } from '../ui/signs/AvatarShape'
import { firstLetter } from '../ui/signs/firstLetter'
import { AgentIcon, KEPT_ICONS } from './agentIcons'
import { avatarHue } from './avatarHue'

/** What an avatar needs to know of its agent, or of someone who isn't hired yet. */
export type Portrayed = {
  readonly id?: string
  readonly name: string
  readonly role?: string
  readonly color?: string
  readonly icon?: string
}

type AvatarProps = {
  readonly agent: Portrayed
  /** In pixels. */
  readonly size?: number
}

/**
 * An agent's avatar. The Advanced view shows the colour and picture chosen for the agent. The Focused view shows a
 * letter in a hue of the agent's own, and pictures only for the few that everybody has. Every card and message has one,
 * and they are redrawn far more often than an agent changes.
 */
export const Avatar = memo(({ agent, size = 32 }: AvatarProps) =>
  useView() === 'simple' ? <FocusedAvatar {...{ agent, size }} /> : <AdvancedAvatar {...{ agent, size }} />,
)

/** The colour that an agent goes by, for a style. */
export const useAgentColor = (agent: Portrayed): string =>
  useView() === 'simple' ? `${hueOf(agent)}-ink)` : chosenColor(agent)

/** The palette has an ink for each hue, so its name is left open. */
const hueOf = ({ id, name }: Portrayed): string => `var(--avatar-${avatarHue(id ?? name)}`

const chosenColor = ({ color }: Portrayed): string => color || 'var(--avatar-none)'

const FocusedAvatar = ({ agent, size }: Required<AvatarProps>) => {
  const hue = hueOf(agent)
  const letter = firstLetter(agent.name.trim()) || firstLetter(agent.role?.trim() ?? '') || '?'
  return (
    <AvatarShape
      size={size}
      color={`${hue})`}
      ink={`${hue}-ink)`}
      letterSize={size <= SMALL ? SMALL_LETTER : size * 0.44}
    >
      {agent.icon && KEPT_ICONS.has(agent.icon) ? <AgentIcon icon={agent.icon} size={size} /> : letter}
    </AvatarShape>
  )
}

const AdvancedAvatar = ({ agent, size }: Required<AvatarProps>) => (
  <AvatarShape size={size} color={chosenColor(agent)} ink="#fff">
    {agent.icon ? <AgentIcon icon={agent.icon} size={size} /> : firstLetter(agent.name)}
  </AvatarShape>
)

const SMALL = 24
const SMALL_LETTER = 11
