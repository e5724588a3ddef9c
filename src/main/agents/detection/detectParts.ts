/** A first guess at the parts of a folder. Each says where it is and what gave it away, so a wrong one is easy to spot. */
import type { ProjectPart } from '../../../shared/agents/projectParts'
import type { DetectedPart } from '../../../shared/agents/projectProfile'
import { grouped, sum, unique } from '../../../shared/basics/lists'
import { plural } from '../../../shared/basics/words'
import { inBatches } from '../../basics/inBatches'
import {
  countKinds,
  endingIn,
  folderOf,
  foldersAbove,
  isAside,
  isCode,
  isNamed,
  listFiles,
  type Listing,
} from './listing'
import {
  dependency,
  MANIFEST,
  type Manifests,
  mention,
  ML_LIBRARIES,
  MOBILE_PACKAGES,
  PYTHON_SERVERS,
  readManifests,
  SERVER_PACKAGES,
} from './manifests'

/** In the order found. A part is there once for each folder, with its first reason. */
export const detectParts = async (folder: string): Promise<readonly DetectedPart[]> => {
  const listing = await listFiles(folder, 4, 8000)
  const files = listing.filter(path => !isAside(path))
  const listed = new Set(files)
  const projects = unique(files.filter(path => MANIFEST.test(path)).map(folderOf))
  const withTauri = new Set(
    files.flatMap(path => /^(?:.*\/)?src-tauri(?=\/)/.exec(path) ?? []).flatMap(foldersAbove),
  )
  const withFlutter = new Set(files.filter(isNamed('pubspec.yaml')).flatMap(foldersAbove))
  const ofProjects = await inBatches(projects, async where =>
    partsOfProject(where, await readManifests(folder, where, listed), {
      tauri: withTauri.has(where),
      flutter: withFlutter.has(where),
    }),
  )
  const found = ofProjects.flat()
  const all = [
    ...found,
    ...partsByFile(files, found),
    ...plainSites(files, new Set(projects)),
    ...(projects.length || isMostlyCode(files) ? [] : contentParts(listing)),
  ]
  return [...grouped(all, ({ id, where }) => `${id} ${where}`).values()].flatMap(same => same.slice(0, 1))
}

/** The part, when there is a reason for it. */
const part = (id: ProjectPart, why: string | false | undefined, where = ''): readonly DetectedPart[] =>
  why ? [{ id, where, why }] : []

const DESKTOP_PACKAGES = ['electron', '@tauri-apps/api', '@tauri-apps/cli', '@neutralinojs/lib']
const SITE_PACKAGES = ['astro', '@docusaurus/core', 'vitepress', 'gatsby', '@11ty/eleventy', 'hexo']
const APP_PACKAGES = [
  'next',
  'nuxt',
  '@remix-run/react',
  '@sveltejs/kit',
  'react',
  'vue',
  'svelte',
  '@angular/core',
  'solid-js',
]

/** What a folder with manifests is. `below` says what lies anywhere under it. */
const partsOfProject = (
  where: string,
  manifests: Manifests,
  below: { readonly tauri: boolean; readonly flutter: boolean },
): readonly DetectedPart[] => {
  // These are often written with a web app's packages, and are no web app for that.
  const fronts = [
    ...part('desktop', dependency(manifests, DESKTOP_PACKAGES) ?? (below.tauri && 'Tauri'), where),
    ...part('mobile', dependency(manifests, MOBILE_PACKAGES) ?? (below.flutter && 'Flutter'), where),
    ...part('website', dependency(manifests, SITE_PACKAGES), where),
  ]
  const server = serverReason(manifests)
  const parts = [
    ...(fronts.length ? fronts : part('webapp', dependency(manifests, APP_PACKAGES), where)),
    ...(server ? part('backend', server, where) : part('data', mention(manifests, ML_LIBRARIES), where)),
  ]
  return parts.length ? parts : part('library', libraryReason(manifests), where)
}

const serverReason = (manifests: Manifests): string | undefined => {
  const named =
    dependency(manifests, [...SERVER_PACKAGES, '@trpc/server']) ?? mention(manifests, PYTHON_SERVERS)
  if (named) return named
  if (/github\.com\/(?:gin-gonic|labstack\/echo|gofiber|go-chi)|net\/http/.test(manifests.goMod)) return 'Go'
  return /^[ \t]*(?:axum|actix-web|rocket|warp)[ \t]*=/m.test(manifests.cargo) ? 'Rust' : undefined
}

const libraryReason = ({ node = {}, cargo, python }: Manifests): string | undefined => {
  if (node.bin || cargo.includes('[[bin]]') || python.includes('[project.scripts]'))
    return 'a command-line tool'
  return node.exports || (node.main && !node.private) || cargo.includes('[lib]') ? 'a package' : undefined
}

/** What single files give away, wherever they lie. Some only count while nothing better is known. */
const partsByFile = (files: Listing, found: readonly DetectedPart[]): readonly DetectedPart[] => {
  const beside = (file: string | undefined, id: ProjectPart, why: string): readonly DetectedPart[] =>
    file === undefined ? [] : part(id, why, folderOf(file))
  const lacks = (wanted: ProjectPart): boolean => !found.some(({ id }) => id === wanted)
  const supabase = files.find(isNamed('supabase/config.toml'))
  const xcode = files.find(path => path.includes('.xcodeproj/'))?.replace(/(?<=\.xcodeproj)\/.*/s, '')
  const prisma = !supabase && lacks('backend') ? files.find(isNamed('schema.prisma')) : undefined
  const isAndroid = !xcode && lacks('mobile') && files.some(isNamed('AndroidManifest.xml'))
  const notebooks = endingIn(files, '.ipynb').length
  return [
    ...beside(supabase, 'backend', 'Supabase'),
    ...beside(prisma, 'backend', 'Prisma'),
    ...beside(xcode, 'mobile', 'Xcode project'),
    ...part('mobile', isAndroid && 'Android project'),
    ...beside(endingIn(files, '.tf')[0], 'infra', 'Terraform'),
    ...beside(files.find(isNamed('Chart.yaml')), 'infra', 'Helm chart'),
    ...part('data', notebooks > 0 && plural(notebooks, 'notebook')),
  ]
}

/** Folders of plain pages. Those within a project below the top are that project's own. */
const plainSites = (files: Listing, projects: ReadonlySet<string>): readonly DetectedPart[] =>
  [...grouped(endingIn(files, '.html'), folderOf)].flatMap(([where, pages]) => {
    const isInProject = [where, ...foldersAbove(where)].some(above => above && projects.has(above))
    return part('website', pages.length >= 2 && !isInProject && `${pages.length} HTML pages`, where)
  })

/** C and its like need no manifest. The texts and pictures beside code are about that. */
const isMostlyCode = (files: Listing): boolean =>
  files.filter(isCode).length > sum(Object.values(countKinds(files)))

/** What a folder without any code is about, by the words in its files' names. */
const contentParts = (files: Listing): readonly DetectedPart[] => {
  const { images, documents, sheets } = countKinds(files)
  const names = files.join(' ').toLowerCase()
  const isFinance = sheets > 0 && /invoice|budget|revenue|payroll|p&l|forecast/.test(names)
  return [
    ...part(
      /brand|logo|guideline/.test(names) ? 'brand' : 'visuals',
      images >= 5 && `${images} images and design files`,
    ),
    ...part('campaigns', /campaign|newsletter|launch|ads?\b/.test(names) && 'Campaign files'),
    ...part('seo', /seo|keyword/.test(names) && 'SEO files'),
    ...part('finance', isFinance && 'Financial spreadsheets'),
    ...part('analysis', !isFinance && sheets >= 2 && `${sheets} spreadsheets and data files`),
    ...part(
      /copy|blog|post|article/.test(names) ? 'copy' : 'research',
      documents >= 3 && `${documents} documents`,
    ),
  ]
}
