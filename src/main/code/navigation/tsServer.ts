/** Which TypeScript server answers for a folder. */
import { existsSync, realpathSync } from 'node:fs'
import { createRequire } from 'node:module'
import { dirname, join } from 'node:path'
import { isRecord } from '../../../shared/basics/shapes'
import { textInFolder } from '../../files/inFolder'
import { findInDirs } from '../../runtimes/findProgram'
import { PACKAGE_SYSTEM } from '../../runtimes/platform'
import { SCRIPT_FILE } from '../scripts'
import { installedCommands, type ServerCommand, type ServerDefinition } from '../servers/languageServers'

export const TS_SERVER: ServerDefinition = {
  id: 'typescript',
  name: 'TypeScript',
  languages: ['typescript', 'javascript'],
  // A tsconfig.json may take its settings from a file of any name.
  files: new RegExp(String.raw`${SCRIPT_FILE.source}|\.json$`),
  commands: [
    ['typescript-language-server', '--stdio'],
    ['tsgo', '--lsp', '--stdio'],
  ],
  // Left alone, both run "npm install" for typings, and the first answers from one file while it loads.
  init: { disableAutomaticTypingAcquisition: true, tsserver: { useSyntaxServer: 'never' } },
  configuration: { disableAutomaticTypeAcquisition: true },
}

/** The compiler that the folder, or one of the others, has installed; else a server on the path. */
export const resolveTsServer = (root: string, extra: readonly string[]): ServerCommand | undefined => {
  if (!isJsProject(root)) return undefined
  const compiler = [root, ...extra].map(nativeCompiler).find(Boolean)
  return compiler ? [compiler, '--lsp', '--stdio'] : installedCommands(TS_SERVER)[0]
}

const isJsProject = (folder: string): boolean =>
  ['tsconfig.json', 'jsconfig.json', 'package.json'].some(name => existsSync(join(folder, name)))

/** From version 7 on the compiler is a server too. With linked installs its program lies beside the real package. */
const nativeCompiler = (folder: string): string | undefined => {
  try {
    const installed = realpathSync(join(folder, 'node_modules', 'typescript'))
    const about: unknown = JSON.parse(textInFolder(installed, 'package.json', 2 ** 20) ?? '')
    if (!isRecord(about) || !(Number.parseInt(String(about.version)) >= 7)) return undefined
    const { resolve } = createRequire(join(installed, 'package.json'))
    return findInDirs('tsc', [
      join(dirname(resolve(`@typescript/typescript-${PACKAGE_SYSTEM}/package.json`)), 'lib'),
    ])
  } catch {
    return undefined // It isn't installed here.
  }
}
