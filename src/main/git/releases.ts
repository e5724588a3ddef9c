/**
 * The app's releases: signed tags named "v…" in the upstream of its own clone. They are kept apart from the clone's
 * tags, and what a tag is called counts for nothing: a signed one can be given another name.
 */
import { PRODUCT_ID } from '../../shared/app/brand'
import { isRecord } from '../../shared/basics/shapes'
import { A_MINUTE, git, tryGit, TWO_MINUTES } from './git'
import { localRef } from './names'
import { commitOf, currentBranch } from './repository'
import { statusEntries } from './status'

export type Release = { readonly version: string; readonly commit: string }

const REFS = `refs/${PRODUCT_ID}/releases/`

/** Nobody is there to answer for a password or a new host. */
const WITHOUT_PROMPTS = { GIT_ASKPASS: '', GCM_INTERACTIVE: 'never', SSH_ASKPASS_REQUIRE: 'never' }

/** Brings the releases in line with the upstream's. A clone without an upstream has none. */
export const fetchReleases = async (folder: string): Promise<void> => {
  const branch = await currentBranch(folder)
  if (!branch) return
  const remote = (
    await git(folder, ['for-each-ref', '--format=%(upstream:remotename)', localRef(branch)])
  ).trim()
  if (!remote) return
  const options = ['--quiet', '--prune', '--no-tags', '--no-write-fetch-head']
  await git(folder, ['fetch', ...options, '--', remote, `+refs/tags/v*:${REFS}v*`], {
    ...TWO_MINUTES,
    env: WITHOUT_PROMPTS,
  })
}

/**
 * The latest release that the clone can move on to: signed by one of the signers in the file, and later than the
 * clone's own commit. None while a tracked file is changed.
 */
export const nextRelease = async (folder: string, signers: string): Promise<Release | undefined> => {
  if ((await statusEntries(folder, { untracked: false })).length) return undefined
  const own = await commitOf(folder, 'HEAD')
  const wanted = ['--contains=HEAD', '--sort=-creatordate', '--format=%(objectname)', REFS]
  for (const tag of (await git(folder, ['for-each-ref', ...wanted])).split('\n').filter(Boolean)) {
    const commit = await commitOf(folder, `${tag}^{commit}`)
    if (!commit || commit === own || !(await isSigned(folder, tag, signers))) continue
    const version = await versionAt(folder, commit)
    if (version) return { version, commit }
  }
  return undefined
}

/** Moves the clone, with its branch, to a release. It fails where that would be more than going forward. */
export const moveToRelease = async (folder: string, { commit }: Release): Promise<void> => {
  await git(folder, ['merge', '--quiet', '--ff-only', commit], A_MINUTE)
}

/** Only the file's keys count. Those in the person's own ring would pass as other kinds of signature. */
const isSigned = async (folder: string, tag: string, signers: string): Promise<boolean> => {
  const settings = {
    'gpg.ssh.allowedSignersFile': signers,
    'gpg.minTrustLevel': 'fully',
    'gpg.openpgp.program': 'false',
    'gpg.x509.program': 'false',
  }
  const given = Object.entries(settings).flatMap(([name, value]) => ['-c', `${name}=${value}`])
  try {
    await git(folder, [...given, 'verify-tag', tag])
    return true
  } catch {
    return false
  }
}

const versionAt = async (folder: string, commit: string): Promise<string | undefined> => {
  try {
    const described: unknown = JSON.parse(await tryGit(folder, ['show', `${commit}:./package.json`]))
    return isRecord(described) && typeof described.version === 'string' ? described.version : undefined
  } catch {
    return undefined
  }
}
