/** The AI services that a person can connect. */
import type { ServiceRow } from '../channels/connection'

/** Whether agents can run on a service now. */
export const isReady = (row: ServiceRow | undefined): boolean => row?.state === 'connected' && !row.agentsNeed

/** A service as the person knows it. Limits that name none are Claude's. */
export const serviceName = ({ service }: { readonly service?: string | undefined }): string =>
  service === 'chatgpt' ? 'ChatGPT' : service === 'google' ? 'Google' : 'Claude'
