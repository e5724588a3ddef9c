/** How programs are found on this computer. */
import { accessSync, constants, statSync } from 'node:fs'
import { extname, join } from 'node:path'

/**
 * The full path of a program in the first of the folders that has it. On Windows a name without an ending stands
 * for all the endings that programs have there; a file of the bare name is no program.
 */
export const findInDirs = (
  name: string,
  folders: readonly string[],
  platform: NodeJS.Platform = process.platform,
  env: NodeJS.ProcessEnv = process.env,
): string | undefined => {
  const endings = platform === 'win32' && !extname(name) ? programEndings(env) : ['']
  return folders
    .filter(Boolean)
    .flatMap(folder => endings.map(ending => join(folder, name + ending)))
    .find(file => isProgram(file, platform))
}

const programEndings = ({ PATHEXT }: NodeJS.ProcessEnv) =>
  (PATHEXT || '.COM;.EXE;.BAT;.CMD').split(';').filter(Boolean)

const isProgram = (file: string, platform: NodeJS.Platform) => {
  try {
    // Windows has no right to execute, and a folder has it everywhere else.
    if (platform !== 'win32') accessSync(file, constants.X_OK)
    return statSync(file).isFile()
  } catch {
    return false
  }
}
