import { DATA_FOLDER } from '../../shared/app/brand'
import type { SearchOptions } from '../../shared/channels/branches'
import { ProgramFailure } from '../runtimes/runProgram'
import { git, tryGit } from './git'
import { ALL_BUT_APP_DATA } from './names'
import { isRepo } from './repository'

/** The lines of a folder's files that hold a text: each a path, its number and the text, with zero bytes between. */
export const grep = async (
  folder: string,
  query: string,
  { caseSensitive, regex }: SearchOptions,
): Promise<readonly string[]> => {
  const inRepo = await isRepo(folder).catch(() => false)
  const args = [
    'grep',
    '-n',
    '-z',
    '-I',
    // The person's own settings may ask for more than that.
    '--no-color',
    '--no-column',
    '--no-full-name',
    inRepo ? '--untracked' : '--no-index',
    ...(caseSensitive ? [] : ['-i']),
    regex ? '-E' : '-F',
    '-e',
    query,
    '--',
    '.',
    `:!${DATA_FOLDER}`,
    ...(inRepo ? [] : [':!node_modules']),
  ]
  const printed = await git(folder, args).catch((error: unknown) => {
    if (error instanceof ProgramFailure) return error.stdout // Nothing was found, or it was too much.
    throw error
  })
  return printed.split('\n')
}

/** Those of some texts that a commit has in no file. Others on the computer can read git's arguments, but not its input. */
export const newTexts = async (
  folder: string,
  commit: string,
  texts: readonly string[],
): Promise<readonly string[]> => {
  if (!texts.length) return []
  const find = ['grep', '-I', '-h', '-o', '-F', '-f', '-', commit, '--', ...ALL_BUT_APP_DATA]
  const found = await tryGit(folder, find, { input: texts.join('\n') })
  return texts.filter(text => !found.includes(text))
}
