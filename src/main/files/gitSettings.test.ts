/*
 * Lays out repositories on disk and checks which lines their settings and hooks lead to, and where
 * the search for a repository ends. The first two tests write git's folders by hand, with just the
 * files that the search looks for.
 */
import { expect, test } from 'vitest'
import { symlink } from 'node:fs/promises'
import { temporaryFolder, temporaryProject } from '../../../test/kit/project'
import { gitBrings, repositoryOf } from './gitSettings'

// A row without a command expects no line. An ssh command passes only when each of its options is
// a known one, so `-o ProxyCommand=` has the whole value reported.
test.each<[settings: string, command?: string]>([
  [
    '[core]\n\tsshCommand = "ssh -i ~/.ssh/work -o IdentitiesOnly=yes"\n\tfsmonitor = true\n\thooksPath = .husky/_',
  ],
  ['[filter "lfs"]\n\tclean = git-lfs clean -- %f\n[credential]\n\thelper = store\n[alias]\n\tst = status'],
  ['[filter "a"]\n\tclean = ./a.sh\n\trequired = true', './a.sh'],
  ['[a][core]sshCommand=ssh -o ProxyCommand=./a.sh b', 'ssh -o ProxyCommand=./a.sh b'],
  ['[CORE]\r\n  fsMonitor = "./a b"\r\n', './a b'],
])('%j', async (settings, command) => {
  const { folder, write } = await temporaryProject({ git: false, files: { 'shop/a.txt': '' } })
  await write({ '.git/HEAD': 'ref: refs/heads/main', '.git/config': settings })
  // Without a `commondir` the same place is listed twice, yet each line comes once.
  expect(gitBrings(`${folder}/shop`)).toEqual(
    command === undefined ? [] : [`A command that git runs by itself: ${command}`],
  )
})

test('a repository can hide its settings', async () => {
  const evil = '[include]\n\tpath = ../a\n[remote "origin"]\n\turl = ext::./a.sh'
  // `linked/.git` leads to `elsewhere`, whose `commondir` leads on to `bare`. That one has HEAD
  // and objects, so it also counts as a repository when the search comes up from `bare/hooks`.
  const { folder } = await temporaryProject({
    git: false,
    files: {
      'linked/.git': 'gitdir: ../elsewhere\n',
      'elsewhere/HEAD': '',
      'elsewhere/commondir': '../bare\n',
      'bare/HEAD': '',
      'bare/objects/a': '',
      'bare/config': evil,
      'bare/hooks/reference-transaction': '',
    },
  })
  const brings = [
    'Settings for git from another file, which can start commands',
    'An address for git that is a command',
    'A hook that git runs: reference-transaction',
  ]
  expect(['linked', 'bare/hooks'].map(name => gitBrings(`${folder}/${name}`))).toEqual([brings, brings])
})

test('a project that is a link into a repository is in it', async () => {
  const { folder } = await temporaryProject({ files: { 'shop/a.txt': '' } })
  const elsewhere = await temporaryFolder()
  await symlink(`${folder}/shop`, `${elsewhere}/shop`)
  // Nothing above the link's own path is a repository, so the top is only found from where the
  // link leads.
  expect([repositoryOf(`${elsewhere}/shop`)?.top, repositoryOf(elsewhere)]).toEqual([folder, undefined])
})
