/** Where the steps of the tables are taken: Ann's shop, with a folder beside it that a link leads to. */
import type { StepScene } from '../../src/main/steps/scene'

const LINKS: readonly (readonly [from: string, to: string])[] = [['/code/shop/docs', '/home/ann/Documents']]
const FOLDERS = new Set(['/', '/code', '/code/shop', '/code/shop/docs', '/home/ann/Documents', '/home/ann'])

export const SHOP: StepScene = {
  folder: '/code/shop',
  home: '/home/ann',
  roots: ['/code/shop', '/code/main-shop'],
  disk: {
    ignoresCase: false,
    realPath: path => {
      const link = LINKS.find(([from]) => path === from || path.startsWith(`${from}/`))
      const real = link ? link[1] + path.slice(link[0].length) : path
      return FOLDERS.has(real) ? real : undefined
    },
    isFolder: path => FOLDERS.has(path),
    isSpent: () => false,
  },
  trusts: host => host === 'api.shop.example',
  ownServers: new Set(['workspace', 'codenav', 'browser']),
  depth: 0,
  programRisks: () => [],
}
