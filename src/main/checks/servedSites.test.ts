import { once } from 'node:events'
import { rm, symlink } from 'node:fs/promises'
import { get, type IncomingMessage } from 'node:http'
import { join } from 'node:path'
import { text } from 'node:stream/consumers'
import { expect, test } from 'vitest'
import { atEnd } from '../../../test/kit/cleanup'
import { temporaryProject } from '../../../test/kit/project'
import { closeSites, serveFolder } from './servedSites'

/** Unlike a browser, it sends the path as it is written. */
const ask = async (url: string, path: string, headers = {}): Promise<string> => {
  const [response] = (await once(get(url, { path, headers }), 'response')) as [IncomingMessage]
  return `${response.statusCode} ${await text(response)}`
}

test('a site shows its own files, and nothing hidden or outside it', async () => {
  const site = {
    'index.html': 'home',
    'my app.JS': 'app',
    'blog/index.html': 'blog',
    '.well-known/a': 'a',
    '.env': 'KEY',
  }
  const files = Object.fromEntries(Object.entries(site).map(([name, content]) => [`dist/${name}`, content]))
  const { folder } = await temporaryProject({ git: false, files: { ...files, secret: 'KEY' } })
  const dist = join(folder, 'dist')
  await symlink('../secret', join(dist, 'out.txt'))
  await symlink('.env', join(dist, 'env.txt'))
  atEnd(closeSites)
  const [url, again] = await Promise.all([serveFolder(dist), serveFolder(dist)])
  expect(again).toBe(url)

  const refused = ['/.env', '/%2egit/config', '/../secret', '/..%2fnothing', '/out.txt', '/env.txt']
  const expected = {
    '/%E0%A4%A': '400 Bad request',
    '/my%20app.JS?v=2': '200 app',
    '/blog': '200 blog',
    '/about': '200 home',
    '/.well-known/a': '200 a',
    ...Object.fromEntries(refused.map(path => [path, '404 Not found'])),
  }
  for (const [path, answer] of Object.entries(expected))
    expect([path, await ask(url, path)]).toEqual([path, answer])
  expect(await ask(url, '/', { host: `evil.test:${new URL(url).port}` })).toBe('404 Not found')
  const { headers } = await fetch(`${url}my app.JS`)
  expect([headers.get('content-type'), headers.get('cache-control')]).toEqual(['text/javascript', 'no-store'])

  await rm(join(dist, 'index.html'))
  expect(await ask(url, '/about')).toBe('404 Not found')
  await closeSites(folder)
  await expect(fetch(url)).rejects.toThrow('fetch failed')
})
