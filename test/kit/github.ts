/**
 * A GitHub on this computer, for real git and real gh. The project's origin becomes its one repository, "shop/site".
 * An app that is started afterwards finds it too.
 *
 *     test.runIf(hasPrograms('gh'))('…', async () => {
 *       const github = await standInGitHub(project)
 *       …
 *       expect(github.pulls).toMatchObject([{ state: 'OPEN', baseRefName: 'dev' }])
 *       github.merge(1)                              // by hand, on the web site
 *       expect(github.git('log', '-1', '--format=%s', 'dev')).toBe('Add a footer (#1)')
 */
import { execFileSync } from 'node:child_process'
import { once } from 'node:events'
import { writeFile } from 'node:fs/promises'
import { createServer } from 'node:http'
import { join } from 'node:path'
import { atEnd, setEnvironment } from './cleanup'
import { githubApi, type Hub, type MergeMethod, type PullRequest } from './githubApi'
import { temporaryFolder, type TemporaryProject } from './project'

export const GITHUB_REMOTE = 'git@github.com:shop/site.git'

export type GitHub = Hub & {
  /** Runs git in origin's repository. */
  readonly git: (...args: readonly string[]) => string
}

/** Origin gets the branch that the project is on. */
export async function standInGitHub(project: TemporaryProject): Promise<GitHub> {
  const folder = await temporaryFolder()
  const bare = join(folder, 'shop', 'site.git')
  execFileSync('git', ['init', '--quiet', '--bare', '--initial-branch=main', bare])
  const github = hubOf(bare)

  const socket = join(folder, 's')
  const server = createServer(githubApi(github)).listen(socket)
  await once(server, 'listening')
  atEnd(() => {
    server.closeAllConnections()
    server.close()
  })
  await writeFile(join(folder, 'config.yml'), `http_unix_socket: ${socket}\n`)
  // Git gives ssh the host, and then the command to run there.
  await writeFile(join(folder, 'ssh'), `#!/bin/sh\ncd "$(dirname "$0")" && eval "$2"\n`, { mode: 0o755 })
  setEnvironment({
    GH_CONFIG_DIR: folder,
    GH_TOKEN: 'any',
    GH_HOST: undefined,
    GH_REPO: undefined,
    GH_NO_UPDATE_NOTIFIER: '1',
    GIT_SSH_COMMAND: join(folder, 'ssh'),
    GIT_SSH_VARIANT: 'simple',
  })
  await project.git('remote', 'add', 'origin', GITHUB_REMOTE)
  await project.git('push', '--quiet', '-u', 'origin', 'HEAD')
  return github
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
