/** What was decided when the app was built. A run from source has none of it set. */

/** An installed app, as opposed to a run from source. */
export const PACKAGED: boolean = import.meta.env?.VITE_PACKAGED === 'true'

export const CHANNELS = ['dev', 'beta', 'release'] as const

export type BuildChannel = (typeof CHANNELS)[number]

const given: unknown = import.meta.env?.VITE_CHANNEL

export const CHANNEL: BuildChannel =
  CHANNELS.find(channel => channel === given) ?? (PACKAGED ? 'release' : 'dev')
