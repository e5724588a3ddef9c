/**
 * What an install runs of the packages that come from elsewhere than a registry. Those of a registry are everyday work:
 * many look at them there. The others lie in the project itself, where they can be read, or nobody knows them.
 */
import { readFileSync, statSync } from 'node:fs'
import { repositoryPlace, withoutSignIns } from '../../../shared/permissions/webHosts'
import { resolvePath } from '../commandLine/paths'
import type { StepFiles } from '../lineFiles'
import type { ProgramRef } from './programsOf'

/** A package, by the place that it comes from. */
export type Source = { readonly folder: string } | { readonly address: string }

/** Those that are named on the command line. */
export const namedSources = (packages: readonly string[]): readonly Source[] =>
  packages.flatMap(written => {
    const name = written.replace(/^(?:@[^/@]+\/)?[^/@:]+@(?=[a-z+]+:|[\w-]+\/)/, '')
    if (/^(?:file:|link:|\.{0,2}\/|~\/|\.{1,2}$)/.test(name)) return sourceOf(name)
    return ELSEWHERE.test(name) || /^[\w-][\w.-]*\/[\w.-]+(?:#|$)/.test(name) ? [{ address: name }] : []
  })

const ELSEWHERE = /^(?:git[+:@]|(?:https?|ssh|github|gitlab|bitbucket|gist):)/

const sourceOf = (path: string): readonly Source[] => {
  const file = path.replace(/^(?:file|link):/, '')
  return [/\.(?:tgz|tar(?:\.gz)?)$/.test(file) ? { address: file } : { folder: file }]
}

/** Those in a folder's lock file, but for what was installed here before: its scripts have run. */
export const lockedSources = (folder: string, files: StepFiles): readonly Source[] => {
  const text = LOCKS.map(name => readLock(resolvePath(folder, name), files)).find(Boolean) ?? ''
  const found = Array.from(text.matchAll(FROM_ELSEWHERE), ({ index, 1: address = '' }): readonly Source[] => {
    files.allowance.spend('word')
    const entry = text.slice(index, index + LONGEST_ENTRY).split(/\n {0,4}\}/, 1)[0] ?? ''
    if (/"link": true/.test(entry)) return [{ folder: address }]
    const isKnownToRunNothing = text.startsWith('{') && !/^git|\.git#/.test(address) && !RUNS.test(entry)
    return isKnownToRunNothing ? [] : [{ address }]
  }).flat()
  if (!found.some(source => 'address' in source)) return found
  const installed = files.roots
    .flatMap(root => INSTALLED.map(name => readLock(resolvePath(root, name), files)))
    .join('\n')
  return found.filter(source => 'folder' in source || !installed.includes(source.address))
}

const LOCKS = ['npm-shrinkwrap.json', 'package-lock.json', 'yarn.lock']
const INSTALLED = ['node_modules/.package-lock.json', 'node_modules/.yarn-integrity']

/** Where a lock file says that a package comes from, unless the address is like those of all registries. */
const FROM_ELSEWHERE =
  /\b(?:resolved"?:?|resolution:) "(?:(?:@[^"/@]{1,99}\/)?[^"/@:]{1,99}@(?=git|http|ssh))?(?!https?:\/\/[^"]{1,300}\/-\/|https:\/\/npm\.pkg\.github\.com\/|(?:@[^"/@]{1,99}\/)?[^"/@:]{1,99}@)([^"]{1,500})"/g
const RUNS = /"hasInstallScript": true/
const LONGEST_ENTRY = 2000

/** Lock files are long, and looked through for a few places only. */
const readLock = (path: string, { allowance }: StepFiles): string => {
  allowance.spend('question')
  const size = statSync(path, { throwIfNoEntry: false })?.size ?? 0
  if (!size || size > BIGGEST_LOCK) return ''
  allowance.spend('fileCharacter', size)
  try {
    return readFileSync(path, 'latin1')
  } catch {
    return '' // The package manager can't read it either.
  }
}

const BIGGEST_LOCK = 2_000_000

/** Why such a package's scripts can't be checked. */
export const unknownScripts = (address: string): ProgramRef => {
  const written = address.replace(/^git\+|#.*$/gs, '')
  return {
    label: `the package from ${repositoryPlace(written) ?? withoutSignIns(written)}`,
    lang: 'other',
    unread: "it doesn't come from a registry, so nobody can tell what its install runs",
  }
}
