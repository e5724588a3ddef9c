/** A first guess at what kind of project a whole folder is. */
import { basename } from 'node:path'
import { plural } from '../../../shared/basics/words'
import type { ProjectGuess } from '../../../shared/channels/branches'
import { countKinds, endingIn, isNamed, listFiles, type Listing } from './listing'
import {
  dependency,
  type Manifests,
  mention,
  ML_LIBRARIES,
  MOBILE_PACKAGES,
  PYTHON_SERVERS,
  readManifests,
  SERVER_PACKAGES,
} from './manifests'

/** The first kind that the folder gives a reason for. */
export const detectProject = async (folder: string): Promise<ProjectGuess> => {
  // Level 0 is the folder itself, so a depth of 3 still lists a/b/c/go.mod but not a/b/c/d/go.mod.
  // Once 4000 files are listed no further folder is entered, which bounds the work in a huge tree.
  const files = await listFiles(folder, 3, 4000)
  if (!files.length) return { reasons: [] }
  const top = await readManifests(folder, '', new Set(files))
  // The order settles what fits several kinds. An Expo project depends on react too, so mobile
  // must come before web. Infra gets a false reason when react, next or vue is a dependency, so a
  // package.json with react beside a main.tf goes on to web.
  return (
    guess('mobile', dependency(top, MOBILE_PACKAGES) ?? firstSign(files, MOBILE_SIGNS)) ??
    guess('infra', !dependency(top, ['react', 'next', 'vue']) && firstSign(files, INFRA_SIGNS)) ??
    dataGuess(files, top) ??
    guess('web', webReason(files, top)) ??
    guess('backend', backendReason(files, top)) ??
    contentGuess(files) ??
    guess('business', BUSINESS_NAME.test(basename(folder)) && "The folder's name") ?? { reasons: [] }
  )
}

type Reason = string | false | undefined

/**
 * Drops missing, false and empty reasons. With none left it gives undefined instead of a guess
 * without reasons, which is what lets the ?? chain in detectProject move on to the next kind.
 */
const guess = (kind: ProjectGuess['kind'], ...given: readonly Reason[]): ProjectGuess | undefined => {
  const reasons = given.flatMap(reason => reason || [])
  return reasons.length ? { kind, reasons } : undefined
}

/** Reasons, each with the paths that give it. */
type Signs = readonly (readonly [reason: string, path: RegExp])[]

/**
 * The order of the signs decides, not that of the files: with go.mod and Cargo.toml both listed,
 * BACKEND_SIGNS answers Go.
 */
const firstSign = (files: Listing, signs: Signs): string | undefined =>
  signs.find(([, sign]) => files.some(path => sign.test(path)))?.[0]

const MOBILE_SIGNS: Signs = [
  ['Flutter', /(?:^|\/)pubspec\.yaml$/],
  ['Xcode project', /\.xcodeproj\/|(?:^|\/)Podfile$/],
  ['Android project', /(?:^|\/)AndroidManifest\.xml$/],
]

const INFRA_SIGNS: Signs = [
  ['Terraform files', /\.tf$/],
  ['Helm chart', /(?:^|\/)Chart\.yaml$/],
  ['Kubernetes manifests', /(?:^|\/)(?:k8s|kubernetes)\//],
  ['Pulumi', /(?:^|\/)Pulumi\.yaml$/],
  ['Ansible', /(?:^|\/)ansible\.cfg$|playbook\.ya?ml$/],
]

const BACKEND_SIGNS: Signs = [
  ['Go', /(?:^|\/)go\.mod$/],
  ['Rust', /(?:^|\/)Cargo\.toml$/],
  ['Java/Kotlin', /(?:^|\/)(?:pom\.xml|build\.gradle(?:\.kts)?)$/],
  ['Ruby', /(?:^|\/)Gemfile$/],
  ['.NET', /\.csproj$/],
]

/**
 * The first name in this order that is a dependency becomes the reason: next with react gives
 * Next.js, and react with vite gives React.
 */
const WEB_PACKAGES = [
  'next',
  'react',
  'vue',
  'svelte',
  '@sveltejs/kit',
  'nuxt',
  '@angular/core',
  'astro',
  'solid-js',
  '@remix-run/react',
  'vite',
]

const BUSINESS_NAME = /marketing|brand|campaign|sales|operations|finance/i
const BUSINESS_FILE = /invoice|budget|revenue|sales|customers|marketing|payroll/i

/**
 * A data library isn't enough when a Python server is named as well: pandas with flask falls
 * through to backend. A single notebook settles it regardless, and the library is then given as a
 * further reason.
 */
const dataGuess = (files: Listing, top: Manifests): ProjectGuess | undefined => {
  const notebooks = endingIn(files, '.ipynb').length
  const library = mention(top, ML_LIBRARIES)
  const dbt = endingIn(files, 'dbt_project.yml')
  const isData =
    notebooks > 0 || dbt.some(isNamed('dbt_project.yml')) || (library && !mention(top, PYTHON_SERVERS))
  if (!isData) return undefined
  return guess('data', notebooks > 0 && plural(notebooks, 'notebook'), library, dbt.length > 0 && 'dbt')
}

/**
 * Loose pages count from two up, and not beside a Python manifest that has any text: two HTML
 * pages next to a Pipfile go on to backend.
 */
const webReason = (files: Listing, top: Manifests): Reason =>
  dependency(top, WEB_PACKAGES) ??
  (!top.python && files.filter(path => /\.(?:html|css)$/.test(path)).length >= 2 && 'HTML and CSS files')

/**
 * An empty object in package.json is still truthy, so {} gives Node.js, while null or broken JSON
 * leaves node undefined and gives no reason.
 */
const backendReason = (files: Listing, top: Manifests): Reason =>
  dependency(top, SERVER_PACKAGES) ??
  mention(top, PYTHON_SERVERS) ??
  firstSign(files, BACKEND_SIGNS) ??
  (top.node ? 'Node.js' : top.python && 'Python')

/**
 * Images win a tie with documents. 6 images and 2 documents are design, but 5 images and 6
 * documents without sheets are research, with 6 as the number shown.
 */
const contentGuess = (files: Listing): ProjectGuess | undefined => {
  const { images, documents, sheets } = countKinds(files)
  return (
    guess('design', images >= 5 && images >= documents && `${images} images and design files`) ??
    guess(
      'business',
      sheets >= 2 && files.some(path => BUSINESS_FILE.test(path)) && 'Business spreadsheets',
    ) ??
    guess('research', documents + sheets >= 3 && `${documents + sheets} documents and data files`)
  )
}
