/** The app is killed in the middle of a landing, right after one of its commands. */
import { execFileSync, spawn } from 'node:child_process'
import { once } from 'node:events'
import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { build } from 'vite'
import { beforeAll, expect, test } from 'vitest'
import { nodeBundle } from '../../../scripts/build/bundles.js'
import { PROJECT } from '../../../scripts/build/parts.js'
import { hasPrograms } from '../../../scripts/testPrograms.js'
import { flushSaves } from '../../../src/main/files/store'
import { afterQuit, openShop, type Shop } from '../../kit/branches'
import { standInGitHub } from '../../kit/github'
import { temporaryFolder } from '../../kit/project'

const BUNDLE = 'out/killedLanding'

// The child runs under plain node, which is given a .js file, so approve.ts is bundled once up
// front and the cases share the result.
beforeAll(() => build(nodeBundle({ approve: join(import.meta.dirname, 'approve.ts') }, BUNDLE)))

/** Lands the card in a process of its own, whose git and gh kill it once they have done a command with these words. */
const landUntil = async ({ office, userData }: Shop, words: string): Promise<string | null> => {
  const bin = await temporaryFolder()
  for (const name of ['git', 'gh']) {
    // Looked up before the wrappers' folder goes in front of PATH, so this is the real program.
    // Where gh isn't installed, `|| true` keeps execFileSync from throwing and leaves an empty
    // path.
    const real = execFileSync('sh', ['-c', `command -v ${name} || true`], { encoding: 'utf8' }).trim()
    // The real program runs to its end first, with the usual PATH, so that what it starts itself
    // doesn't come back to the wrappers. Then, if the words occur in the joined arguments, as
    // "merge --squash" does in "git merge --squash x", the process that called the wrapper gets a
    // signal it can't catch.
    const script = `PATH="$USUAL_PATH" '${real}' "$@"; code=$?; case "${name} $*" in *"$WORDS"*) kill -9 $PPID;; esac; exit $code`
    await writeFile(join(bin, name), `#!/bin/sh\n${script}\n`, { mode: 0o755 })
  }
  const { PATH } = process.env
  const args = [join(PROJECT, BUNDLE, 'approve.js'), office.folder, userData]
  const env = { ...process.env, PATH: `${bin}:${PATH}`, USUAL_PATH: PATH, WORDS: words }
  // The exit event gives a code and a signal. A child that ends by itself has a null signal, so
  // words that matched no command fail the check in afterKill.
  const [, signal] = await once(spawn(process.execPath, args, { env, stdio: 'inherit' }), 'exit')
  return signal
}

const afterKill = async (before: Shop, words: string): Promise<Shop> => {
  // Saves that are still pending must be on disk first, since the child opens the same folder and
  // userData.
  flushSaves()
  before.office.disposed = true
  expect(await landUntil(before, words)).toBe('SIGKILL')
  return afterQuit(before)
}

test.for([
  ['main', 'worktree add'],
  ['main', 'merge --squash'],
  ['main', 'commit -q -m menu'],
  ['dev', 'merge --squash'],
  ['dev', 'commit -q -m menu'],
  ['dev', 'branch -D'],
  ['GitHub', 'pr merge'],
  ['GitHub', 'origin --delete'],
  ['GitHub', 'branch -D'],
] as const)(
  'on %s, after "%s", the card lands once and nothing is left over',
  async ([where, words], { skip }) => {
    skip(where === 'GitHub' && !hasPrograms('gh'))
    const before = await openShop({
      files: { 'menu.md': 'Bread\n' },
      settings: { reviewDefault: 'person:Robin' },
    })
    const github = where === 'GitHub' ? await standInGitHub(before) : undefined
    // Two commits on one line: rebased on their own squash, they would conflict.
    await before.begin('menu', { 'menu.md': 'Soup\n' })
    await before.inCheckout('menu', 'git commit -qam Soup; echo Fish > menu.md')
    await before.end('menu')
    await before.git('switch', '-q', 'dev')
    // dev moves on after the card began, so the card's branch can't simply be fast-forwarded onto
    // it.
    await before.git('commit', '-q', '--allow-empty', '-m', 'Meanwhile')
    if (github) await before.git('push', '-q', 'origin', 'dev')
    if (where !== 'dev') await before.git('switch', '-q', 'main')

    const shop = await afterKill(before, words)
    expect(shop.cardOf('menu')).toMatchObject({ column: 'done', doneNote: 'Done · merged into dev' })
    // A landing done over after the kill would show a second menu commit here.
    expect(await shop.subjects()).toEqual([github ? 'menu (#1)' : 'menu', 'Meanwhile', 'First commit'])
    expect(await shop.git('show', 'dev:menu.md')).toBe('Fish')
    expect(await shop.git('status', '-s', '--', '.', ':!.halvo')).toBe('')
    expect([await shop.leftovers(), github?.tipOf('halvo/menu-menu') ?? '']).toEqual([[], ''])
  },
)
