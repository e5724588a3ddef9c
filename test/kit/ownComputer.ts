import { vi } from 'vitest'
import { temporaryFolder } from './project'
import type { Person } from './teamServer'

/**
 * Plays a computer of its own within this process. The app's modules that a test imports from here on are new, keep
 * their data in a new folder, and have this person signed in to the team server. With the folder that it answers, the
 * same computer starts again.
 */
export const takeOwnComputer = async ({ email, password }: Person, known?: string): Promise<string> => {
  vi.resetModules()
  const { setUserDataFolder } = await import('../../src/shell/folders')
  const folder = known ?? (await temporaryFolder())
  setUserDataFolder(folder)
  const { signIn } = await import('../../src/main/server/signIn')
  await signIn(email, password)
  return folder
}
