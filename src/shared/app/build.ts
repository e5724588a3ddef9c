/** What was decided when the app was built. A run from source has only its version. */
import { version } from '../../../package.json'

/** An installed app, as opposed to a run from source. */
export const PACKAGED: boolean = import.meta.env?.VITE_PACKAGED === 'true'

const CHANNELS = ['dev', 'beta', 'release'] as const

type BuildChannel = (typeof CHANNELS)[number]

const given: unknown = import.meta.env?.VITE_CHANNEL

const CHANNEL: BuildChannel = CHANNELS.find(channel => channel === given) ?? (PACKAGED ? 'release' : 'dev')

export const VERSION: string = version

/** The version as people see it: what isn't a release says which channel it comes from. */
export const appVersionLabel = (): string => (CHANNEL === 'release' ? VERSION : `${VERSION}-${CHANNEL}`)
