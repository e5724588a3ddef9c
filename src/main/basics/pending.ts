/** The stand-ins that the ground floor calls, which can't reach those in `office/pending.ts`. */
import type { ServiceRow } from '../../shared/channels/connection'

/** Says where Google's program keeps what it needs for the app. */
export const setAntigravityRoot = (_userData: string): void => undefined
/** What Google's program is started with after "acp". A variable that is undefined is taken out. */
export const antigravityLaunch = (): {
  readonly args: readonly string[]
  readonly env: Readonly<Record<string, string | undefined>>
} => ({ args: [], env: {} })
/** Where ChatGPT or Google stands in the list of AI services; with `force` its program is asked anew. */
export const serviceRow = async (id: 'chatgpt' | 'google', _force?: boolean): Promise<ServiceRow> => ({
  id,
  supported: true,
  installCommand: '',
  state: 'notInstalled',
})
