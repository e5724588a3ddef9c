/** The ways to reach Claude, as the connection dialog offers and asks for them. */
import type { ConnectionConfig, ConnectionMethod } from '../../../shared/accounts/connection'
import { SYSTEM } from '../../../shared/app/systemWords'
import type { View } from '../../../shared/app/view'
import { term } from '../../../shared/app/view'

type Method = {
  readonly id: ConnectionMethod
  readonly title: string
  readonly blurb: string
}

export const METHODS: readonly Method[] = [
  {
    id: 'claude',
    title: 'Claude account',
    blurb: `Your Pro, Max or Team plan, using the Claude sign-in on this ${SYSTEM.computer}. Development builds only.`,
  },
  { id: 'apiKey', title: 'Anthropic API key', blurb: ' from the Claude Console.' },
  { id: 'bedrock', title: 'Amazon Bedrock', blurb: 'Claude through your AWS account.' },
  { id: 'vertex', title: 'Google Vertex AI', blurb: 'Claude through Google Cloud.' },
  { id: 'foundry', title: 'Microsoft Foundry', blurb: 'Claude through Azure.' },
  {
    id: 'anthropicAws',
    title: 'Claude Platform on AWS',
    blurb: "Anthropic's platform billed through AWS.",
  },
]

/** The line under a method's title. Paying by use is called something else in each view. */
export const methodBlurb = ({ id, blurb }: Method, view: View): string =>
  id === 'apiKey' ? term(view, 'payPerUse') + blurb : blurb

/** The settings that are plain text. */
type TextSetting = 'region' | 'profile' | 'projectId' | 'resource' | 'workspaceId'

type CloudField = {
  readonly setting: TextSetting & keyof ConnectionConfig
  readonly label: string
  readonly placeholder?: string
}

const AWS: readonly CloudField[] = [
  { setting: 'region', label: 'AWS region', placeholder: 'us-east-1' },
  { setting: 'profile', label: 'AWS profile (optional)', placeholder: 'default' },
]

/** What an account with a cloud provider needs to be known by. */
export const CLOUD_FIELDS: Readonly<
  Record<Exclude<ConnectionMethod, 'claude' | 'apiKey'>, readonly CloudField[]>
> = {
  bedrock: AWS,
  vertex: [
    { setting: 'projectId', label: 'Google Cloud project', placeholder: 'my-project-123' },
    { setting: 'region', label: 'Region', placeholder: 'us-east5' },
  ],
  foundry: [{ setting: 'resource', label: 'Foundry resource', placeholder: 'my-resource' }],
  anthropicAws: [{ setting: 'workspaceId', label: 'Workspace ID' }, ...AWS],
}

/** Where people make API keys. */
export const KEYS_PAGE = 'https://console.anthropic.com/settings/keys'

/** How a key begins, for the fields that ask for one. */
export const KEY_PLACEHOLDER = 'sk-ant-…'
