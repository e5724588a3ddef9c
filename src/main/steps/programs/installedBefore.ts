import { commandWords, programName } from '../commandLine/commandWords'
import { resolvePath } from '../commandLine/paths'
import type { SimpleCommand } from '../commandLine/shellCommands'
import type { Ground } from '../scene'
import { bareName } from './launchers'
import { INSTALLS, partOfPackage } from './packageScripts'
import { plainOf } from './programArguments'
import { readProgram } from './readProgram'

/**
 * Whether earlier commands of the line install a package, as in `npm ci && npx eslint .`: it is named there, or the
 * project depends on it.
 */
export const installedBefore = (
  written: string,
  earlier: readonly SimpleCommand[],
  ground: Ground,
): boolean => {
  const name = bareName(written)
  ground.allowance.spend('word', 2 * earlier.length)
  return earlier.some(({ words }) => {
    const [first, ...args] = commandWords(words)
    const [action = 'install', ...packages] = plainOf(args)
    if (!/^(?:npm|pnpm|yarn|bun)$/.test(programName(first)) || !INSTALLS.test(action)) return false
    return packages.length ? packages.some(added => isFrom(name, bareName(added))) : isDeclared(name, ground)
  })
}

const isDeclared = (name: string, ground: Ground) => {
  const found = readProgram(resolvePath(ground.folder, 'package.json'), ground)
  if (!found || 'why' in found) return false
  ground.allowance.spend('jsonCharacter', 3 * found.text.length)
  return ['dependencies', 'devDependencies', 'optionalDependencies'].some(part =>
    Object.keys(partOfPackage(found.text, part)).some(declared => isFrom(name, declared)),
  )
}

/** Whether a program comes in a package. Most have the same name. */
const isFrom = (program: string, name: string) => program === name || PACKAGE_OF.get(program) === name

const PACKAGE_OF: ReadonlyMap<string, string> = new Map([
  ['tsc', 'typescript'],
  ['playwright', '@playwright/test'],
  ['ng', '@angular/cli'],
  ['nest', '@nestjs/cli'],
])
