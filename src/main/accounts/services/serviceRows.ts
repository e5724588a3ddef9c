/** Where ChatGPT and Google stand in the list of AI services, and what changes that. */
import type { SubscriptionRuntime } from '../../../shared/accounts/connection'
import { SYSTEM } from '../../../shared/app/systemWords'
import type { ServiceId, ServiceRow } from '../../../shared/channels/connection'
import { userDataFolder } from '../../../shell/folders'
import { installCodex } from '../../runtimes/chatgpt/program'
import { installAgy, installedAgy, signOutAgy, updateAgy } from '../../runtimes/google/program'
import { toolEnv } from '../../runtimes/installFolders'
import { RowCache } from './rowCache'

export type OtherService = Exclude<ServiceId, 'claude'>

const serviceKey = (): readonly unknown[] => [process.env.PATH, process.env.CODEX_HOME, userDataFolder()]

const caches: Readonly<Record<OtherService, RowCache>> = {
  chatgpt: new RowCache(async () => (await import('./chatgptRow')).checkChatgpt(), serviceKey),
  google: new RowCache(async () => (await import('./googleRow')).checkGoogle(), serviceKey),
}

/** With `force` the service's program is asked anew. */
export const serviceRow = (id: OtherService, force?: boolean): Promise<ServiceRow> => caches[id].row(force)

/** Whether the newest check of a plan's service found it without a sign-in. */
export const isSignedOut = (runtime: SubscriptionRuntime): boolean =>
  caches[runtime === 'codex' ? 'chatgpt' : 'google'].state === 'signedOut'

export const forgetServiceCheck = (id: OtherService): void => caches[id].forget()

/** Installs a service's program, unless there is one that works. */
export const installService = async (id: OtherService, onTick: (seconds: number) => void): Promise<void> => {
  await (id === 'chatgpt' ? installCodex : installAgy)(onTick)
  forgetServiceCheck(id)
}

export const updateService = async (id: OtherService): Promise<void> => {
  if (id === 'chatgpt') throw new Error('ChatGPT updates with the app.')
  const program = installedAgy(toolEnv())
  if (!program) throw new Error("Antigravity isn't installed.")
  await updateAgy(program, toolEnv())
  forgetServiceCheck(id)
}

export const signOutService = async (id: OtherService): Promise<void> => {
  // Its sign-in is shared with the person's own Codex.
  if (id === 'chatgpt') throw new Error('Sign out of ChatGPT in the ChatGPT app.')
  const program = installedAgy(toolEnv())
  if (!program) throw new Error(`Google isn't set up on this ${SYSTEM.computer}.`)
  await signOutAgy(program, toolEnv())
  forgetServiceCheck(id)
}
