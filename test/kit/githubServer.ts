/** The stand-in GitHub itself, with one empty repository, "shop/site". Needs no test runner. */
import { execFileSync } from 'node:child_process'
import { once } from 'node:events'
import { writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import { join } from 'node:path'
import { githubApi, type Hub, type MergeMethod, type PullRequest } from './githubApi'

export const GITHUB_REMOTE = 'git@github.com:shop/site.git'

export type GitHub = Hub & {
  /** Runs git in origin's repository. */
  readonly git: (...args: readonly string[]) => string
}

type Server = {
  readonly github: GitHub
  /** Leads git and gh to it. */
  readonly env: Readonly<Record<string, string | undefined>>
  readonly stop: () => void
}

export async function startGitHub(folder: string): Promise<Server> {
  const bare = join(folder, 'shop', 'site.git')
  execFileSync('git', ['init', '--quiet', '--bare', '--initial-branch=main', bare])
  const github = hubOf(bare)

  const socket = join(folder, 's')
  const server = createServer(githubApi(github)).listen(socket)
  await once(server, 'listening')
  writeFileSync(join(folder, 'config.yml'), `http_unix_socket: ${socket}\n`)
  // Git gives ssh the host, and then the command to run there.
  writeFileSync(join(folder, 'ssh'), `#!/bin/sh\ncd "$(dirname "$0")" && eval "$2"\n`, { mode: 0o755 })
  return {
    github,
    env: {
      GH_CONFIG_DIR: folder,
      GH_TOKEN: 'any',
      GH_HOST: undefined,
      GH_REPO: undefined,
      GH_NO_UPDATE_NOTIFIER: '1',
      GIT_SSH_COMMAND: join(folder, 'ssh'),
      GIT_SSH_VARIANT: 'simple',
    },
    stop: () => {
      server.closeAllConnections()
      server.close()
    },
  }
}

const hubOf = (bare: string): GitHub => {
  const git = (...args: readonly string[]): string =>
    execFileSync('git', ['-c', 'user.name=GitHub', '-c', 'user.email=noreply@example.com', ...args], {
      cwd: bare,
      encoding: 'utf8',
      stdio: 'pipe',
    }).trim()
  const tipOf = (branch: string): string =>
    git('for-each-ref', '--format=%(objectname)', `refs/heads/${branch}`)
  const end = (number: number, state: PullRequest['state'], first?: (pull: PullRequest) => void): void => {
    const pull = github.pulls[number - 1]
    if (pull?.state !== 'OPEN') throw new Error('Pull Request is not mergeable')
    pull.headRefOid = tipOf(pull.headRefName) || pull.headRefOid
    // GitHub keeps a pull request's commits when its branch goes.
    git('update-ref', `refs/pull/${number}/head`, pull.headRefOid)
    first?.(pull)
    pull.state = state
  }
  const commitMerge = (
    { number, title, baseRefName, headRefOid }: PullRequest,
    method: MergeMethod,
  ): void => {
    const base = tipOf(baseRefName)
    const tree = git('merge-tree', '--write-tree', base, headRefOid)
    const parents = method === 'MERGE' ? ['-p', base, '-p', headRefOid] : ['-p', base]
    const commit = git('commit-tree', tree, ...parents, '-m', `${title} (#${number})`)
    git('update-ref', `refs/heads/${baseRefName}`, commit)
  }
  const github: GitHub = {
    pulls: [],
    issues: [],
    merges: 'at once',
    git,
    tipOf,
    merge: (number, method = 'SQUASH') => end(number, 'MERGED', pull => commitMerge(pull, method)),
    close: number => end(number, 'CLOSED'),
  }
  return github
}
