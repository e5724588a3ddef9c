/** Moves what lies on disk under the names the product had before, when it is first met. */
import { existsSync, readdirSync, renameSync } from 'node:fs'
import { join } from 'node:path'
import {
  BROWSER_PARTITION,
  DATA_FOLDER,
  LEGACY_DATA_FOLDER,
  LEGACY_PRODUCT_ID,
  PRODUCT_ID,
} from '../../shared/app/brand'
import {
  applicationDataFolder,
  givenUserDataFolder,
  homeFolder,
  setUserDataFolder,
  userDataFolder,
} from '../../shell/folders'

/** The former user-data folder, the saved browser sessions, and the folder in the person's home. */
export const moveFormerData = (): void => {
  if (!givenUserDataFolder()) {
    const former = join(applicationDataFolder(), LEGACY_PRODUCT_ID)
    const current = join(applicationDataFolder(), PRODUCT_ID)
    // An empty new folder would hide everything the person has: better the former one once more.
    if (!moveFolder(former, current)) setUserDataFolder(former)
  }
  moveBrowserSessions(join(userDataFolder(), 'Partitions'))
  moveFolder(join(homeFolder(), LEGACY_DATA_FOLDER), join(homeFolder(), DATA_FOLDER))
}

/** A project's data folder, when the project opens. */
export const migrateDataFolder = (folder: string): void =>
  void moveFolder(join(folder, LEGACY_DATA_FOLDER), join(folder, DATA_FOLDER))

/** Renames a folder unless the new name is taken; false when it had to stay where it is. */
const moveFolder = (former: string, current: string): boolean => {
  if (!existsSync(former) || existsSync(current)) return true
  try {
    renameSync(former, current)
    return true
  } catch (error) {
    console.error(`Couldn't move ${former} to ${current}`, error)
    return false
  }
}

const moveBrowserSessions = (folder: string): void => {
  if (!existsSync(folder)) return
  const current = BROWSER_PARTITION.replace('persist:', '')
  const former = current.replace(PRODUCT_ID, LEGACY_PRODUCT_ID)
  for (const name of readdirSync(folder)) {
    if (name.startsWith(former)) moveFolder(join(folder, name), join(folder, name.replace(former, current)))
  }
}
