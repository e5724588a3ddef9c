/** Releases as they are made: signed tags in a bare repository, from which the app was cloned. */
import { execFileSync } from 'node:child_process'
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { beforeAll, expect, test } from 'vitest'
import { hasPrograms } from '../../../scripts/testPrograms.js'
import { setEnvironment } from '../../../test/kit/cleanup'
import { temporaryFolder, temporaryProject, type TemporaryProject } from '../../../test/kit/project'
import { fetchReleases, moveToRelease, nextRelease } from './releases'

/**
 * Without these programs the setup returns early and the test is skipped, so the variables below
 * stay unset.
 */
const canSign = hasPrograms('gpg', 'ssh-keygen')

let keys: string
let maker: TemporaryProject
let bare: string

beforeAll(async () => {
  if (!canSign) return
  keys = await temporaryFolder()
  for (const name of ['maker', 'stranger']) {
    execFileSync('ssh-keygen', ['-q', '-t', 'ed25519', '-N', '', '-C', name, '-f', join(keys, name)])
  }
  // Only the maker's key is listed. The file is committed, so each clone brings it along, and the
  // stranger's signature is a proper one from an unlisted key.
  const listed = readFileSync(join(keys, 'maker.pub'), 'utf8')
  bare = join(await temporaryFolder(), 'halvo.git')
  maker = await temporaryProject({
    files: { 'package.json': '{ "version": "1.0.0" }', 'release-signers': `maker@halvo ${listed}` },
  })
  await maker.git('clone', '-q', '--bare', '.', bare)
  await maker.git('remote', 'add', 'origin', bare)
})

/**
 * The text is split at each space, so the message is a single word and the path of the keys must
 * not contain a space. The tag's name is added by the caller.
 */
const signedBy = (key: string): readonly string[] =>
  `-c gpg.format=ssh -c user.signingKey=${join(keys, key)} tag -s -m Release`.split(' ')

/** Commits a version, tags it, and pushes both. */
const release = async (version: string, name: string, tag: readonly string[]): Promise<string> => {
  // The version has to be in the tagged commit, since nextRelease reads it from package.json there
  // and not from the tag's name.
  await maker.commit(version, { 'package.json': JSON.stringify({ version }) })
  await maker.git(...tag, name)
  await maker.git('push', '-q', 'origin', 'HEAD', name)
  return maker.git('rev-parse', 'HEAD')
}

/**
 * Going back with a reset keeps the branch and its upstream, which fetchReleases needs to find the
 * remote.
 */
const clone = async (commit = 'HEAD'): Promise<string> => {
  const folder = join(await temporaryFolder(), 'clone')
  await maker.git('clone', '-q', bare, folder)
  execFileSync('git', ['reset', '-q', '--hard', commit], { cwd: folder })
  return folder
}

const offered = async (folder: string) => {
  await fetchReleases(folder)
  return nextRelease(folder, join(folder, 'release-signers'))
}

test.runIf(canSign)('only a later version that a listed key signed is offered, and installed', async () => {
  const installed = await clone()
  expect(await offered(installed)).toBeUndefined()

  await release('1.1.0', 'v1.1.0', ['tag', '-a', '-m', 'Unsigned'])
  await release('1.2.0', 'v1.2.0', ['tag'])
  await release('1.3.0', 'v1.3.0', signedBy('stranger'))
  await signWithGnuPG()
  // All four tags are ahead of this clone, so it is their signatures alone that rule them out.
  expect(await offered(installed)).toBeUndefined()

  const commit = await release('1.5.0', 'v1.5.0', signedBy('maker'))
  expect(await offered(installed)).toEqual({ version: '1.5.0', commit })
  // Under another name a signed tag is still the same release.
  await maker.git('push', '-q', 'origin', 'v1.5.0:refs/tags/v9.0.0')
  // Both names lead to one tag object, and the version comes from its commit: 1.5.0, not 9.0.0.
  expect(await offered(installed)).toEqual({ version: '1.5.0', commit })

  writeFileSync(join(installed, 'package.json'), '{}')
  expect(await offered(installed)).toBeUndefined()
  execFileSync('git', ['checkout', '-q', '.'], { cwd: installed })
  // A file that isn't tracked neither hides a release nor stops the move to it.
  writeFileSync(join(installed, 'notes.txt'), 'Not tracked')
  await moveToRelease(installed, { version: '1.5.0', commit })
  expect(readFileSync(join(installed, 'package.json'), 'utf8')).toContain('1.5.0')
  // The tag still contains HEAD, but its commit is now the clone's own and is passed over.
  expect(await offered(installed)).toBeUndefined()

  // Someone who is further on, or went another way, keeps what they have.
  await maker.commit('Next', { 'next.txt': '' })
  await maker.git('push', '-q', 'origin', 'HEAD')
  expect(await offered(await clone())).toBeUndefined()
  // Counted back from "Next", past 1.5.0 and 1.4.0, this is the commit of 1.3.0. The commit of its
  // own then leaves the clone with a HEAD that no release contains.
  const aside = await clone('HEAD~3')
  const identity = ['-c', 'user.name=A', '-c', 'user.email=a@b']
  execFileSync('git', [...identity, 'commit', '-q', '--allow-empty', '-m', 'Own'], { cwd: aside })
  expect(await offered(aside)).toBeUndefined()

  // A release that was withdrawn is gone here too.
  const late = await clone('HEAD~3')
  expect(await offered(late)).toMatchObject({ commit })
  // Both names have to go, because either alone would keep the release on offer. The next fetch
  // prunes them in the clone.
  await maker.git('push', '-q', 'origin', ':v1.5.0', ':v9.0.0')
  expect(await offered(late)).toBeUndefined()
})

/** With a key of the person's own ring, in which everything they ever trusted lies. */
const signWithGnuPG = async (): Promise<void> => {
  const home = join(keys, 'gnupg')
  mkdirSync(home, { mode: 0o700 })
  setEnvironment({ GNUPGHOME: home })
  execFileSync('gpg', ['--batch', '--passphrase', '', '--quick-gen-key', 'ring@halvo', 'ed25519', 'sign'], {
    stdio: 'ignore',
  })
  const signed = ['-c', 'user.signingKey=ring@halvo', 'tag', '-s', '-m', 'A release']
  await release('1.4.0', 'v1.4.0', signed)
  // With git's usual settings this signature passes, so the refusal in the test is due to the
  // settings that isSigned adds.
  expect(await maker.git('verify-tag', 'v1.4.0')).toBe('')
  // The agent that gpg started would otherwise go on running in the background after the test.
  execFileSync('gpgconf', ['--kill', 'gpg-agent'])
}
