/** The repository's own list of files that git leaves alone. Unlike ".gitignore", nobody else gets it. */
import { existsSync } from 'node:fs'
import { appendFile, mkdir, readFile } from 'node:fs/promises'
import { dirname, join, resolve } from 'node:path'
import { git } from './git'
import { ownGitFolders } from './plainHead'

/** Lists paths, given from a folder of the repository, so that no status shows them and no commit takes them. */
export const keepOutOfCommits = async (folder: string, paths: readonly string[]): Promise<void> => {
  const { file, prefix } = await listFor(folder)
  const known = (existsSync(file) ? await readFile(file, 'utf8') : '').split(/\r?\n/)
  const missing = paths
    .map(path => `/${prefix}${path}`.replaceAll(/[\\*?[ ]/g, String.raw`\$&`))
    .filter(line => !known.includes(line))
  if (!missing.length) return
  await mkdir(dirname(file), { recursive: true })
  await appendFile(file, `${known.at(-1) ? '\n' : ''}${missing.join('\n')}\n`)
}

const LIST = 'info/exclude'

/** The list, and the way from the repository's top down to a folder. */
const listFor = async (folder: string): Promise<{ readonly file: string; readonly prefix: string }> => {
  const top = await ownGitFolders(folder)
  if (top) return { file: join(top.shared, LIST), prefix: '' }
  const asked = await git(folder, ['rev-parse', '--git-path', LIST, '--show-prefix'])
  const [named = '', prefix = ''] = asked.split(/\r?\n/)
  return { file: resolve(folder, named), prefix }
}
