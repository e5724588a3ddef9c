/*
 * Serves a temporary folder over HTTP and compares the answers, put as status code and body, with
 * what is expected. The steps share one site and depend on their order: requests under its right
 * name, then under wrong ones, then without the main page, and last after closing.
 */
import { rm, symlink } from 'node:fs/promises'
import { join } from 'node:path'
import { text } from 'node:stream/consumers'
import { expect, test } from 'vitest'
import { atEnd } from '../../../test/kit/cleanup'
import { temporaryProject } from '../../../test/kit/project'
import { answerOf } from '../../../test/kit/site'
import { closeSites, serveFolder } from './servedSites'

const ask = async (url: string, path: string, host?: string): Promise<string> => {
  const answer = await answerOf(url, { path, host })
  return `${answer.statusCode} ${await text(answer)}`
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
  // Both targets exist, so only a check of the real path refuses them: one lies outside dist, the
  // other is a dot file within it.
  await symlink('../secret', join(dist, 'out.txt'))
  await symlink('.env', join(dist, 'env.txt'))
  atEnd(closeSites)
  // The second call comes while the first is still starting, and must join it rather than open
  // another server.
  const [url, again] = await Promise.all([serveFolder(dist), serveFolder(dist)])
  expect(again).toBe(url)

  // Some of these name nothing at all, yet they must not get the main page as /about does.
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
  // Other users of the computer find the port, but not the name.
  const { port } = new URL(url)
  for (const name of ['evil.test', '127.0.0.1', 'localhost', `${'0'.repeat(32)}.localhost`])
    expect(await ask(url, '/', `${name}:${port}`)).toBe('404 Not found')
  const { headers } = await answerOf(url, { path: '/my%20app.JS' })
  expect([headers['content-type'], headers['cache-control']]).toEqual(['text/javascript', 'no-store'])

  await rm(join(dist, 'index.html'))
  expect(await ask(url, '/about')).toBe('404 Not found')
  // Closing the project's folder also closes the site of dist within it.
  await closeSites(folder)
  await expect(answerOf(url)).rejects.toThrow()
})
