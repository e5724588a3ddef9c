/** The pictures agents carry on their avatars. */
import type { IconName } from '../ui/signs/Icon'
import { Icon } from '../ui/signs/Icon'

type AgentIconPreset = { readonly id: string; readonly label: string; readonly icon: IconName }

/** The built-in pictures, in the order of the icon picker. */
export const AGENT_ICONS: readonly AgentIconPreset[] = [
  { id: 'lead', label: 'Lead', icon: 'spark' },
  { id: 'coder', label: 'Coder', icon: 'agent-coder' },
  { id: 'manager', label: 'Manager', icon: 'agent-manager' },
  { id: 'sales', label: 'Sales', icon: 'agent-sales' },
  { id: 'stocks', label: 'Markets', icon: 'agent-stocks' },
  { id: 'growth', label: 'Growth', icon: 'agent-growth' },
  { id: 'designer', label: 'Designer', icon: 'agent-designer' },
  { id: 'writer', label: 'Writer', icon: 'agent-writer' },
  { id: 'researcher', label: 'Researcher', icon: 'agent-researcher' },
  { id: 'data', label: 'Data', icon: 'agent-data' },
  { id: 'support', label: 'Support', icon: 'agent-support' },
  { id: 'ops', label: 'Operations', icon: 'agent-ops' },
  { id: 'security', label: 'Security', icon: 'agent-security' },
  { id: 'qa', label: 'QA', icon: 'agent-qa' },
  { id: 'launch', label: 'Launch', icon: 'agent-launch' },
  { id: 'chat', label: 'Community', icon: 'agent-chat' },
]

const PRESET = 'preset:'

/** The pictures that the Focused view keeps: the manager's, the checker's and IT's. */
export const KEPT_ICONS: ReadonlySet<string> = new Set([`${PRESET}lead`, `${PRESET}qa`, `${PRESET}ops`])

/** The colours on offer for an avatar. */
export const AVATAR_COLORS = [
  '#7c6cf0',
  '#e05d8f',
  '#3f9f6e',
  '#4f8cf0',
  '#c9a227',
  '#c2557a',
  '#2fa3a3',
  '#8a6d5a',
  '#6b7280',
] as const

type AgentIconProps = {
  /** "preset:<id>", or any short text such as an emoji. */
  readonly icon: string
  /** Of the avatar around it, in pixels. */
  readonly size: number
}

/** The picture on an avatar. A preset that this version doesn't know leaves the avatar empty. */
export const AgentIcon = ({ icon, size }: AgentIconProps) => {
  if (icon === `${PRESET}lead`) return <span style={{ fontSize: size * 0.5, lineHeight: 1 }}>★</span>
  if (!icon.startsWith(PRESET)) return <span style={{ fontSize: size * 0.56, lineHeight: 1 }}>{icon}</span>
  const preset = AGENT_ICONS.find(({ id }) => id === icon.slice(PRESET.length))
  return preset && <Icon name={preset.icon} size={Math.round(size * 0.56)} />
}
