/**
 * What finished work would set off before anybody has looked at it: the project's checks and hooks run it here, and once
 * it is pushed, the project's server does what its own lists of jobs say. An agent may have been misled into any of that.
 */
import { createHash } from 'node:crypto'
import { existsSync } from 'node:fs'
import { readdir } from 'node:fs/promises'
import { resolve } from 'node:path'
import { parseEnv } from 'node:util'
import { unique } from '../../../shared/basics/lists'
import { andList } from '../../../shared/basics/words'
import { DESTRUCTIVE_OPTIONS } from '../../../shared/board/board'
import type { WorktreeRecord } from '../../../shared/chat/work'
import { landsWhen } from '../../../shared/landing/rules'
import type { Task } from '../../../shared/tasks/tasks'
import { textInFolderSoon } from '../../files/inFolder'
import { branchPaths } from '../../git/checkouts/work'
import { isEnvFile } from '../../git/checkouts/setup'
import { topOf } from '../../git/checkouts/places'
import { tryGit } from '../../git/git'
import { newTexts } from '../../git/grep'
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

    const base = checkout ? baseRef(checkout) : 'HEAD'
    const reading = await withNew(
      top,
      base,
      changed.filter(({ path }) => !PROSE.test(path)),
      text => (namesPrivatePlace(text, homeFolder()) ? ['it'] : []),
    )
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
    const leaves = checkout && !isSeenFirst && (await tryGit(top, ['remote'])) ? changed : []
    const around = leaves.length ? await secretsAround(this.folder) : []
    const inWork = around.filter(secret => leaves.some(({ text }) => text.includes(secret)))
    const secrets = await newTexts(this.folder, base, inWork)
    return (
      ask(
        reading,
        named =>
          `Its work has ${named} read one of your private stores (passwords, sign-ins, keys), and the project's checks or hooks may run that.`,
      ) ??
      ask(
        await withNew(top, base, leaves, text => secrets.filter(secret => text.includes(secret))),
        named =>
          `Its work has a password or key from your private files in ${named}. Nothing is pushed before you have looked.`,
      ) ??
      ask(
        leaves.filter(({ path }) => SERVER_JOBS.test(path)),
        named =>
          `Its work changes what runs wherever it is pushed, with the secrets that are kept there: ${named}. Nothing is pushed before you have looked.`,
      )
    )
  },
}

/** The files in which something is found that wasn't there before. */
const withNew = async (
  top: string,
  base: string,
  changed: readonly Changed[],
  find: (text: string) => readonly string[],
): Promise<readonly Changed[]> => {
  const files: Changed[] = []
  for (const file of changed) {
    const found = find(file.text)
    const before = found.length ? find(await tryGit(top, ['show', `${base}:./${file.path}`])) : []
    if (found.some(each => !before.includes(each))) files.push(file)
  }
  return files
}

/** The passwords and keys that agents come across: in the project's environment files, and in what they are started with. */
export const secretsAround = async (folder: string): Promise<readonly string[]> => {
  const names = (await readdir(folder)).filter(isEnvFile)
  const texts = await Promise.all(names.map(name => textInFolderSoon(folder, name, LONGEST_PROGRAM)))
  return [process.env, ...texts.map(text => parseEnv(text ?? ''))]
    .flatMap(variables => Object.entries(variables))
    .flatMap(([name, value = '']) => {
      const isPlace = /^\w+:\/\/[^@]*$/.test(value) || existsSync(resolve(folder, value))
      // A mere word is no secret. Sixteen letters are what mail services give a program as its password.
      const isWord = /^\p{L}{1,15}$/u.test(value)
      return SECRET.test(name) && value.length >= SHORTEST_SECRET && !isPlace && !isWord ? value : []
    })
}

/** An author's name is none. */
const SECRET = /KEY|TOKEN|SECRET|PASS|CREDENTIAL|AUTH(?!OR(?!I))/i
const SHORTEST_SECRET = 8

/** What a card has changed, from the top of the repository. Where git can't tell, nothing is committed or lands either. */
const workIn = async (folder: string, checkout: WorktreeRecord): Promise<readonly string[]> => {
  try {
    const open = await statusEntries(topOf(checkout))
    return unique([...(await branchPaths(folder, checkout)), ...open.map(({ path }) => path)])
  } catch {
    return []
  }
}
