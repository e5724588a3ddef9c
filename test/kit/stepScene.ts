/** Where the steps of the tables are taken: Ann's shop, with a folder beside it that a link leads to. */
import { dirname } from 'node:path'
import type { FileSystem } from '../../src/main/steps/places/disk'
import type { StepScene } from '../../src/main/steps/scene'
import { sceneForStep } from '../../src/main/steps/sceneForStep'

/** A file system of these files, the folders they lie in, and links with where they lead. */
export const madeUpFiles = (
  files: readonly string[],
  links: Readonly<Record<string, string>> = {},
): FileSystem => ({
  kindOf: path => {
    if (path in links) return 'link'
    if (files.includes(path)) return 'file'
    return path === '/' || [...files, ...Object.keys(links)].some(file => file.startsWith(`${path}/`))
      ? 'folder'
      : undefined
  },
  realPath: path => links[path] ?? path,
  linksIn: (folder, isDeep) =>
    Object.keys(links)
      .filter(link => (isDeep ? link.startsWith(`${folder}/`) : dirname(link) === folder))
      .map(link => link.slice(folder.length + 1)),
})

/** The scene of one step of Ann's, on made-up files or else the real ones. */
export const sceneIn = (roots: readonly [string, ...string[]], files?: FileSystem): StepScene =>
  sceneForStep(
    roots,
    { trusts: host => host === 'api.shop.example', ownServers: new Set(['workspace', 'codenav', 'browser']) },
    { home: '/home/ann', user: 'ann', files },
  )

const SHOP_FILES = madeUpFiles(['/home/ann/Documents/plan.md'], {
  '/code/shop/docs': '/home/ann/Documents',
  // Nothing is there yet.
  '/code/shop/notes.txt': '/home/ann/.bashrc',
})

/** The scene of one step in the shop. */
export const shop = (): StepScene => sceneIn(['/code/shop', '/code/main-shop'], SHOP_FILES)
