/** What the app itself has put into a project's data folder, as long as nobody has changed it. */
import { basename, join } from 'node:path'
import { DATA_FOLDER } from '../../shared/app/brand'
import { isDraft } from '../files/project/areaNotes'
import { textPaths } from '../files/project/ownTexts'
import { isSeed } from '../files/project/projectSettings'
import { readIfThere } from '../files/readFile'
import { UPLOADS_IGNORED } from '../files/uploads'
import { LEAD_ID, MADE_FILES } from './newAgents'

const IGNORED = `${DATA_FOLDER}/.gitignore`

/** Whether a file, whose path is given from the project's folder, holds what the app wrote there by itself. */
export const isUntouched = (path: string, text: string | undefined): boolean => {
  if (text === undefined) return false
  if (path === IGNORED) return text === UPLOADS_IGNORED
  if (path === `${DATA_FOLDER}/settings.json`) return isSeed(text)
  return isAgent(path) ? text === MADE_FILES.get(basename(path)) : isDraft(path, text)
}

type Untouched = {
  readonly paths: readonly string[]
  /**
   * The lead's file, once the person has hired somebody. In a clone that lacked it, one of those would be taken for the lead:
   * it may be left out of commits only where others have one already.
   */
  readonly lead?: string | undefined
}

/** All such files of a project. */
export const untouchedFiles = (folder: string): Untouched => {
  const isOwn = (path: string): boolean => isUntouched(path, readIfThere(join(folder, path)))
  const paths = [...textPaths(folder), IGNORED].filter(path => !WRITTEN.test(path))
  const untouched = paths.filter(isOwn)
  const isOwnTeam = paths.every(path => !isAgent(path) || untouched.includes(path))
  const lead = isOwnTeam ? undefined : untouched.find(path => basename(path) === `${LEAD_ID}.md`)
  return { paths: untouched.filter(path => path !== lead), lead }
}

const isAgent = (path: string): boolean => path.startsWith(`${DATA_FOLDER}/agents/`)

/** These are only ever written by people and agents. */
const WRITTEN = /\/(?:notes|handoffs|facts\.md)\b/
