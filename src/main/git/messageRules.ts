/** Many projects have a rule for the messages of their commits, which a hook of theirs sees to. */
import { readFile, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { PRODUCT_ID } from '../../shared/app/brand'
import { messageOf } from '../../shared/basics/messageOf'
import { newId } from '../../shared/basics/newId'
import { isRecord } from '../../shared/basics/shapes'
import { type GitOptions, WITH_HOOKS } from './git'

/** The rule refuses a message and all that could stand in for it. This one says why, in the hook's words. */
export class MessageRefused extends Error {}

/** Makes a commit under the first of some messages that the project's rule lets through. */
export const underRules = async <Result>(
  [message = '', ...others]: readonly string[],
  commit: (message: string, options: GitOptions) => Promise<Result>,
): Promise<Result> => {
  const log = join(tmpdir(), `${PRODUCT_ID}-commit-${newId()}`)
  try {
    return await commit(message, { ...WITH_HOOKS, env: { GIT_TRACE2_EVENT: log } })
  } catch (error) {
    // Other hooks look at what is in the commit, and may take minutes for it.
    if (!(await hasRefusedMessage(log))) throw error
    if (!others.length) throw new MessageRefused(messageOf(error), { cause: error })
  } finally {
    await rm(log, { force: true })
  }
  return underRules(others, commit)
}

/** A message of the app's own, and how it reads where each has to say what kind of change it is. */
export const ownMessages = (message: string): readonly string[] => [
  message,
  `chore: ${message.charAt(0).toLowerCase()}${message.slice(1)}`,
]

/** Git writes down each program that it starts, and how that ended. */
const hasRefusedMessage = async (log: string): Promise<boolean> => {
  const events = (await readFile(log, 'utf8').catch(() => '')).split('\n').flatMap(readEvent)
  const hook = events.find(event => event.hook_name === 'commit-msg')
  return events.some(
    event => event.event === 'child_exit' && event.child_id === hook?.child_id && event.code !== 0,
  )
}

const readEvent = (line: string): readonly Readonly<Record<string, unknown>>[] => {
  try {
    const event: unknown = JSON.parse(line)
    // What a hook runs writes there too.
    return isRecord(event) && !String(event.sid).includes('/') ? [event] : []
  } catch {
    return []
  }
}
