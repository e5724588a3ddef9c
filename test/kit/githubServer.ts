/**
 * The stand-in GitHub itself, with one empty repository, "shop/site". Needs no test runner. Teammates work on it there:
 *
 *     github.protect('main', { approvals: 1, checks: ['tests'] })   // nobody pushes to it any more
 *     github.commit('halvo/menu-menu', { 'menu.md': 'Stew' })        // a suggestion, or a bot
 *     github.review(1, 'APPROVED')
 *     github.check(1, 'tests', 'SUCCESS')                            // for the commit that it has now
 *     github.refuses = 401                                           // the sign-in has expired
 */
import { execFileSync, spawnSync } from 'node:child_process'
import { once } from 'node:events'
import { rmSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import { join } from 'node:path'
import {
  type BranchRules,
  githubApi,
  type Hub,
  type MergeMethod,
  type PullRequest,
  queueReady,
} from './githubApi'

/**
 * The host is never reached: the ssh script below drops it and runs git's command in the server's
 * folder, where "shop/site.git" is a real path.
 */
export const GITHUB_REMOTE = 'git@github.com:shop/site.git'

export type GitHub = Hub & {
  /** Runs git in origin's repository. */
  readonly git: (...args: readonly string[]) => string
  /** From now on only pull requests change a branch. */
  readonly protect: (branch: string, rules: BranchRules) => void
  /** Somebody's commit on a branch; gives its id. */
  readonly commit: (branch: string, files: Readonly<Record<string, string>>, message?: string) => string
  /** The button "Update branch" of a pull request. */
  readonly update: (number: number) => void
  readonly review: (
    number: number,
    state: 'APPROVED' | 'CHANGES_REQUESTED',
    body?: string,
    by?: string,
  ) => void
  readonly check: (number: number, name: string, conclusion: 'SUCCESS' | 'FAILURE') => void
  /** Merges what waits in the queue. */
  readonly runQueue: () => void
  /** Its checks fail in the queue, or a teammate takes it out. */
  readonly leaveQueue: (number: number) => void
  /** Makes an account's fork, and gives its address. */
  readonly fork: (account: string) => string
}

/**
 * The hub for the test, the environment that leads programs to it, and the way to end it.
 */
type Server = {
  readonly github: GitHub
  /** Leads git and gh to it. */
  readonly env: Readonly<Record<string, string | undefined>>
  readonly stop: () => void
}

export async function startGitHub(folder: string): Promise<Server> {
  const bare = join(folder, 'shop', 'site.git')
  execFileSync('git', ['init', '--quiet', '--bare', '--initial-branch=main', bare])
  // Git gives the hook the full name of the branch as its first argument, and prints what it
  // echoes to whoever pushes.
  const refused = 'echo "GH006: Protected branch update failed for $1." && exit 1'
  // Git runs this hook for each branch of a push, inside the bare repository, so "protected" is
  // the file there. The name must match a whole line, and without the file nothing is protected.
  // The hub's own update-ref doesn't run it, so merges and teammates' commits still get through.
  writeFileSync(
    join(bare, 'hooks', 'update'),
    `#!/bin/sh\ngrep -qsxF "$1" protected && ${refused}\nexit 0\n`,
    {
      mode: 0o755,
    },
  )
  const github = hubOf(bare)

  // Systems allow a socket's path just about a hundred bytes, and the folder takes up part of
  // them, hence the short name.
  const socket = join(folder, 's')
  const server = createServer(githubApi(github)).listen(socket)
  // The socket has to be there before the environment is handed out, or the first gh could find
  // nobody.
  await once(server, 'listening')
  writeFileSync(join(folder, 'config.yml'), `http_unix_socket: ${socket}\n`)
  // Git gives ssh the host, and then the command to run there.
  writeFileSync(join(folder, 'ssh'), `#!/bin/sh\ncd "$(dirname "$0")" && eval "$2"\n`, { mode: 0o755 })
  // With the variant "simple", git passes the host and the command with no options before them, so
  // the command is the script's second argument. The token has to be there for gh to count as
  // signed in, but nothing here looks at it.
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
    // Connections that are kept open would hold up the closing, so they are cut first.
    stop: () => {
      server.closeAllConnections()
      server.close()
    },
  }
}

const hubOf = (bare: string): GitHub => {
  // Commits need a name and an address, and the computer may have none set up.
  const identity = ['-c', 'user.name=GitHub', '-c', 'user.email=noreply@example.com']
  // Throws when git fails, which the callers rely on. The index is a scratch file, since a bare
  // repository has none of its own and commit needs one to build a tree.
  const gitWith = (input: string | undefined, args: readonly string[], cwd = bare): string =>
    execFileSync('git', [...identity, ...args], {
      cwd,
      encoding: 'utf8',
      stdio: 'pipe',
      input,
      env: { ...process.env, GIT_INDEX_FILE: join(bare, 'scratch') },
    }).trim()
  const git = (...args: readonly string[]): string => gitWith(undefined, args)
  const agrees = (...args: readonly string[]): boolean => spawnSync('git', args, { cwd: bare }).status === 0
  // Two steps up from shop/site.git is the server's folder, so kim's fork lies at kim/site.git,
  // just where its remote address leads.
  const forkOf = (account: string): string => join(bare, '..', '..', account, 'site.git')
  // Git lists nothing for a branch that doesn't exist, and that is no error, so the tip is then
  // empty.
  const tipOf = (branch: string, fork?: string): string => {
    const args = ['for-each-ref', '--format=%(objectname)', `refs/heads/${branch}`]
    const tip = gitWith(undefined, args, fork && forkOf(fork))
    // It is compared with the base here.
    if (fork && tip) git('fetch', '--quiet', forkOf(fork), tip)
    return tip
  }
  const mustFind = (number: number): PullRequest => {
    const pull = github.pulls[number - 1]
    if (!pull) throw new Error(`There is no pull request ${number}.`)
    return pull
  }
  /** GitHub keeps a pull request's commits when its branch goes. */
  const keepHead = (pull: PullRequest): void => {
    const { number, headRefName, fork } = pull
    pull.headRefOid = tipOf(headRefName, fork) || pull.headRefOid
    if (fork) git('fetch', '--quiet', forkOf(fork), pull.headRefOid)
    // With a ref of its own the commit stays reachable, and can be fetched after the branch is
    // deleted.
    git('update-ref', `refs/pull/${number}/head`, pull.headRefOid)
  }
  // The head is noted first, because the merge reads it from there. The state changes last, so a
  // merge that throws on a conflict leaves the pull request open.
  const end = (number: number, state: PullRequest['state'], first?: (pull: PullRequest) => void): void => {
    const pull = mustFind(number)
    if (pull.state !== 'OPEN') throw new Error('Pull Request is not mergeable')
    keepHead(pull)
    first?.(pull)
    pull.state = state
  }
  const commitMerge = (pull: PullRequest, method: MergeMethod): void => {
    const { number, title, baseRefName, headRefOid } = pull
    const base = tipOf(baseRefName)
    // Merges without a working folder. On a conflict git exits with 1 and this throws, before the
    // branch has moved.
    const tree = git('merge-tree', '--write-tree', base, headRefOid)
    // MERGE keeps both histories. SQUASH and REBASE alike become one new commit on top of the
    // base.
    const parents = method === 'MERGE' ? ['-p', base, '-p', headRefOid] : ['-p', base]
    pull.mergeCommit = git('commit-tree', tree, ...parents, '-m', `${title} (#${number})`)
    git('update-ref', `refs/heads/${baseRefName}`, pull.mergeCommit)
  }
  const mergeBranch = (base: string, head: string): void => {
    const [into, from] = [tipOf(base), tipOf(head)]
    const tree = git('merge-tree', '--write-tree', into, from)
    const message = `Merge branch '${head}' into ${base}`
    git('update-ref', `refs/heads/${base}`, git('commit-tree', tree, '-p', into, '-p', from, '-m', message))
  }
  // The hub holds this same object, so the API sees a rule as soon as protect has set it.
  const rules: Record<string, BranchRules> = {}
  const github: GitHub = {
    pulls: [],
    issues: [],
    merges: 'at once',
    rules,
    git,
    tipOf,
    // Git wants the supposed ancestor first, so the two change places.
    has: (commit, other) => agrees('merge-base', '--is-ancestor', other, commit),
    // Git exits with 1 for a conflict and with another code for other errors, such as a name it
    // doesn't know. Those don't count as conflicts.
    conflicts: (base, head) => {
      const args = ['merge-tree', '--write-tree', base, head]
      return spawnSync('git', args, { cwd: bare }).status === 1
    },
    mergeBranch,
    // The file is written anew with all protected branches, by full name, as the hook compares
    // whole lines. Setting rules again for a branch replaces its old ones.
    protect: (branch, wanted) => {
      rules[branch] = wanted
      writeFileSync(
        join(bare, 'protected'),
        Object.keys(rules)
          .map(each => `refs/heads/${each}\n`)
          .join(''),
      )
    },
    commit: (branch, files, message = 'A suggestion') => {
      const before = tipOf(branch)
      // Starts from all files of the branch, so those that aren't named stay as they are. The
      // branch has to exist already.
      git('read-tree', before)
      for (const [path, text] of Object.entries(files)) {
        const blob = gitWith(text, ['hash-object', '-w', '--stdin'])
        git('update-index', '--add', '--cacheinfo', `100644,${blob},${path}`)
      }
      const commit = git('commit-tree', git('write-tree'), '-p', before, '-m', message)
      // The next commit starts with no leftovers from this one.
      rmSync(join(bare, 'scratch'))
      git('update-ref', `refs/heads/${branch}`, commit)
      return commit
    },
    // The other way round from a merge: the base goes into the pull request's branch, which gives
    // it a new head.
    update: number => {
      const { headRefName, baseRefName } = mustFind(number)
      mergeBranch(headRefName, baseRefName)
    },
    // Belongs to the commit that the branch has now. If it was the last thing missing, a pull
    // request set to merge by itself does so before this returns.
    review: (number, state, body = '', by = 'kim') => {
      const pull = mustFind(number)
      const author = { __typename: 'User', login: by }
      const submittedAt = new Date().toISOString()
      pull.reviews.push({ state, body, author, submittedAt, oid: tipOf(pull.headRefName, pull.fork) })
      queueReady(github, pull)
    },
    check: (number, name, conclusion) => {
      const pull = mustFind(number)
      const oid = tipOf(pull.headRefName, pull.fork)
      pull.checks.push({ name, status: 'COMPLETED', conclusion, oid })
      queueReady(github, pull)
    },
    // Goes by number, not by who queued first. One that was pushed to since has another tip and is
    // passed over.
    runQueue: () => {
      for (const { number, state, queuedOid, headRefName } of github.pulls)
        if (state === 'OPEN' && queuedOid && queuedOid === tipOf(headRefName)) github.merge(number)
    },
    leaveQueue: number => void (mustFind(number).queuedOid = undefined),
    // A copy of the branches as they are now; later changes to origin don't reach it.
    fork: account => {
      execFileSync('git', ['clone', '--quiet', '--bare', bare, forkOf(account)])
      return `git@github.com:${account}/site.git`
    },
    // Squashes unless told otherwise, so that is also what the queue and merging by itself do.
    merge: (number, method = 'SQUASH') => end(number, 'MERGED', pull => commitMerge(pull, method)),
    close: number => end(number, 'CLOSED'),
  }
  return github
}
