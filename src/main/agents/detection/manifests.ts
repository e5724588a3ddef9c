/** What the manifests of one folder say about the packages that it is built with. */
import { cutText } from '../../../shared/basics/cutText'
import { isRecord, own } from '../../../shared/basics/shapes'
import { textInFolderSoon } from '../../files/inFolder'
import { pathIn } from './listing'

export type Manifests = {
  /** Its package.json, when that holds an object. */
  readonly node: Readonly<Record<string, unknown>> | undefined
  /** All its Python manifests as one text. Like the next two, it is empty when there is none. */
  readonly python: string
  readonly cargo: string
  readonly goMod: string
}

/** A folder that holds such a file is a project of its own. */
export const MANIFEST =
  /(?:^|\/)(?:package\.json|pyproject\.toml|requirements\.txt|setup\.py|go\.mod|Cargo\.toml|pom\.xml|build\.gradle(?:\.kts)?|Gemfile|pubspec\.yaml|composer\.json|[^/]+\.csproj)$/

/** Opens only the files that are listed. */
export const readManifests = async (
  project: string,
  where: string,
  listed: ReadonlySet<string>,
): Promise<Manifests> => {
  const read = async (name: string): Promise<string> => {
    const path = pathIn(where, name)
    if (!listed.has(path)) return ''
    // A character takes up to three bytes.
    return cutText((await textInFolderSoon(project, path, { first: 3 * MOST_READ })) ?? '', MOST_READ)
  }
  const [node = '', cargo = '', goMod = '', ...python] = await Promise.all(
    ['package.json', 'Cargo.toml', 'go.mod', 'requirements.txt', 'pyproject.toml', 'Pipfile', 'setup.py'].map(
      read,
    ),
  )
  return { node: node ? objectIn(node) : undefined, python: python.join('\n').trim(), cargo, goMod }
}

/** In characters. */
const MOST_READ = 200_000

const objectIn = (json: string): Manifests['node'] => {
  try {
    const parsed: unknown = JSON.parse(json)
    return isRecord(parsed) ? parsed : undefined
  } catch {
    return undefined // A broken manifest gives nothing away.
  }
}

/** The first of these packages that the folder depends on, as people call it. */
export const dependency = ({ node }: Manifests, packages: readonly string[]): string | undefined => {
  const lists = [node?.dependencies, node?.devDependencies].filter(isRecord)
  return named(packages.find(name => lists.some(list => Object.hasOwn(list, name))))
}

/** The same for Python's libraries, which count wherever they stand as a word of their own. */
export const mention = ({ python }: Manifests, libraries: readonly string[]): string | undefined =>
  python
    ? named(libraries.find(name => new RegExp(`(?<![\\w-])${name}(?![\\w-])`, 'i').test(python)))
    : undefined

export const MOBILE_PACKAGES = ['react-native', 'expo']
export const SERVER_PACKAGES = ['express', 'fastify', '@nestjs/core', 'koa', 'hono', '@hapi/hapi']
export const PYTHON_SERVERS = ['django', 'fastapi', 'flask']
export const ML_LIBRARIES = [
  'pandas',
  'numpy',
  'torch',
  'tensorflow',
  'scikit-learn',
  'polars',
  'xgboost',
  'transformers',
]

const named = (name: string | undefined): string | undefined => name && (own(NAMES, name) ?? name)

const NAMES: Readonly<Record<string, string>> = {
  next: 'Next.js',
  react: 'React',
  vue: 'Vue',
  svelte: 'Svelte',
  '@sveltejs/kit': 'SvelteKit',
  nuxt: 'Nuxt',
  '@angular/core': 'Angular',
  astro: 'Astro',
  'solid-js': 'Solid',
  '@remix-run/react': 'Remix',
  vite: 'Vite',
  '@docusaurus/core': 'Docusaurus',
  '@11ty/eleventy': 'Eleventy',
  electron: 'Electron',
  '@tauri-apps/api': 'Tauri',
  '@tauri-apps/cli': 'Tauri',
  'react-native': 'React Native',
  expo: 'Expo',
  express: 'Express',
  fastify: 'Fastify',
  '@nestjs/core': 'NestJS',
  koa: 'Koa',
  hono: 'Hono',
  '@hapi/hapi': 'hapi',
  django: 'Django',
  fastapi: 'FastAPI',
  flask: 'Flask',
  torch: 'PyTorch',
  tensorflow: 'TensorFlow',
}
