/**
 * What finished work would set off before anybody has looked at it: the project's checks and hooks run it here, and once
 * it is pushed, the project's server does what its own lists of jobs say. An agent may have been misled into any of that.
 */
import { createHash } from 'node:crypto'
import { unique } from '../../../shared/basics/lists'
import { andList } from '../../../shared/basics/words'
import { DESTRUCTIVE_OPTIONS } from '../../../shared/board/board'
import type { WorktreeRecord } from '../../../shared/chat/work'
import { landsWhen } from '../../../shared/landing/rules'
import type { Task } from '../../../shared/tasks/tasks'
import { textInFolderSoon } from '../../files/inFolder'
import { branchPaths } from '../../git/checkouts/work'
import { topOf } from '../../git/checkouts/places'
import { tryGit } from '../../git/git'
import { baseRef } from '../../git/names'
import { statusEntries } from '../../git/status'
import { homeFolder } from '../../../shell/folders'
import { LONGEST_PROGRAM, namesPrivatePlace } from '../../steps/places/privatePlaces'
import type { LiveAgent, Park } from '../agents/liveAgent'
import type { Office } from '../office'
import { callKey } from '../permissions/permissions'

/** Nothing runs these for what they say. */
const PROSE = /\.(?:mdx?|txt|rst|adoc)$/i

/** The lists of jobs of the usual servers, from the top of the repository. */
const SERVER_JOBS =
  /^(?:\.github\/(?:workflows|actions)\/|\.gitlab-ci\.yml$|\.circleci\/|\.woodpecker|\.travis\.yml$|(?:azure|bitbucket)-pipelines\.yml$|Jenkinsfile$)/i

type Changed = { readonly path: string; readonly text: string }

export const unseenWorkMethods = {
  /** The question with which a card's work waits before any of that; nothing for ordinary work. */
  async unseenRisk(this: Office, agent: LiveAgent, task: Task): Promise<Park | undefined> {
    const card = this.cardForTask(task.id)
    const checkout = this.state.worktrees.get(this.worktreeCardFor(task.id) ?? '')
    if (!card || this.liveMode(agent) === 'bypassPermissions') return undefined
    const top = checkout ? topOf(checkout) : this.folder
    const changed: Changed[] = []
    for (const path of checkout ? await workIn(this.folder, checkout) : (this.changedBy(task.id) ?? [])) {
      const text = await textInFolderSoon(top, path, LONGEST_PROGRAM)
      if (text) changed.push({ path, text })
    }

    const reading = await readPrivateAnew(top, checkout ? baseRef(checkout) : 'HEAD', changed)
    const ask = (files: readonly Changed[], question: (named: string) => string): Park | undefined => {
      const names = files.map(({ path }) => path)
      // A yes is for what the files hold now.
      const holds = createHash('sha256').update(JSON.stringify(files)).digest('hex').slice(0, 16)
      const key = callKey('Run', { file_path: names.join(', '), holds })
      if (!files.length || task.allowOnce?.includes(key)) return undefined
      this.updateTask(task, { blockedCall: key })
      const named = andList(names.map(name => `\`${name}\``))
      return { reason: 'destructive', question: question(named), options: [...DESTRUCTIVE_OPTIONS] }
    }
    const isSeenFirst =
      this.settings.landing === 'local' &&
      landsWhen(this.reviewModeFor(card), this.personReviews(card)) === 'person'
    const jobs = checkout && !isSeenFirst ? changed.filter(({ path }) => SERVER_JOBS.test(path)) : []
    return (
      ask(
        reading,
        named =>
          `Its work has ${named} read one of your private stores (passwords, sign-ins, keys), and the project's checks or hooks may run that.`,
      ) ??
      ask(
        jobs.length && (await tryGit(top, ['remote'])) ? jobs : [],
        named =>
          `Its work changes what runs wherever it is pushed, with the secrets that are kept there: ${named}. Nothing is pushed before you have looked.`,
      )
    )
  },
}

/** The programs that read a private store of the person's, and didn't before. */
const readPrivateAnew = async (
  top: string,
  base: string,
  changed: readonly Changed[],
): Promise<readonly Changed[]> => {
  const found: Changed[] = []
  for (const file of changed) {
    if (PROSE.test(file.path) || !namesPrivatePlace(file.text, homeFolder())) continue
    const before = await tryGit(top, ['show', `${base}:./${file.path}`])
    if (!namesPrivatePlace(before, homeFolder())) found.push(file)
  }
  return found
}

/** What a card has changed, from the top of the repository. Where git can't tell, nothing is committed or lands either. */
const workIn = async (folder: string, checkout: WorktreeRecord): Promise<readonly string[]> => {
  try {
    const open = await statusEntries(topOf(checkout))
    return unique([...(await branchPaths(folder, checkout)), ...open.map(({ path }) => path)])
  } catch {
    return []
  }
}
