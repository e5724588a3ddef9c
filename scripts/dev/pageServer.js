import { once } from 'node:events'
import { createServer as createHttpServer } from 'node:http'
import { createServer } from 'vite'
import { windowBundle } from '../build/bundles.js'

/**
 * Serves the page from its sources. The engine passes the page's requests on to this server, so that the page keeps
 * its usual origin; only the socket that tells of changes comes here directly.
 */
export const servePage = async () => {
  const http = createHttpServer()
  http.listen(0, '127.0.0.1')
  await once(http, 'listening')
  const address = http.address()
  if (typeof address !== 'object' || !address) throw new Error('The page server has no port.')
  const { port } = address
  const vite = await createServer({
    ...windowBundle,
    server: {
      middlewareMode: true,
      ws: { server: http, protocol: 'ws', host: '127.0.0.1', clientPort: port },
    },
  })
  http.on('request', vite.middlewares)
  return {
    url: `http://127.0.0.1:${port}`,
    reload: () => vite.ws.send({ type: 'full-reload' }),
    /** @type {(folders: string[], onChange: () => void) => void} */
    watch: (folders, onChange) => void vite.watcher.add(folders).on('all', onChange),
  }
}
