import { readFile } from 'node:fs/promises'

/**
 * Keeps what the app never needs of its packages out of it.
 *
 * @type {import('vite').Plugin}
 */
export const leanPackages = {
  name: 'halvo:lean-packages',
  enforce: 'pre',
  load: {
    filter: { id: /node_modules.+\.[cm]?js$/ },
    async handler(id) {
      // The browser driver can download browsers, through any kind of proxy. That is half of all its code.
      if (id.includes('/node_modules/proxy-agent/')) return 'export const ProxyAgent = undefined'
      // Source maps cover the app's own code only: the engine reads them at every start, and the editor's take 48 MB.
      return { code: await readFile(id, 'utf8'), map: { mappings: '' } }
    },
  },
}
