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
      // Source maps cover the app's own code only: the engine reads them at every start, and the editor's take 48 MB.
      return { code: await readFile(id, 'utf8'), map: { mappings: '' } }
    },
  },
}
