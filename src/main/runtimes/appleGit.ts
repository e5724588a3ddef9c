/** On a Mac without Apple's developer tools, `git` is there, but all it does is open their installer. */
import { findInDirs } from './findProgram'
import { pathFolders } from './installFolders'
import { runProgram } from './runProgram'

const STAND_IN = '/usr/bin/git'

/** Until the tools are there, each command looks for them: the person may install them at any moment. */
let isReal = false

/** Fails, as for a program that isn't installed, where running git would bother the person. */
export const refuseStandIn = async (platform: NodeJS.Platform = process.platform): Promise<void> => {
  if (platform !== 'darwin' || isReal) return
  if (findInDirs('git', pathFolders(process.env)) === STAND_IN) {
    const tools = { file: 'xcode-select', args: ['-p'] }
    await runProgram(tools, { env: process.env, limitMs: 5000 }).catch(() => {
      throw Object.assign(new Error("git isn't installed."), { code: 'ENOENT' })
    })
  }
  isReal = true
}
