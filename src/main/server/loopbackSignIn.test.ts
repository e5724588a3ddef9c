/*
 * Runs the sign-in against its real loopback server, with `fetch` in place of a browser, and the
 * check of the sign-in page against a small local server that gives a chosen answer. Failures are
 * turned into their messages, so a result of undefined means success in both tables.
 */
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { expect, it, vi } from 'vitest'
import { atEnd } from '../../../test/kit/cleanup'
import { checkAuthorizeUrl, loopbackSignIn } from './loopbackSignIn'

/** Signs in with a browser that visits these pages one after another; answers what each showed. */
const visit = async (paths: readonly string[], limitMs?: number) => {
  const shown: [number, string][] = []
  let address = ''
  const browse = async (): Promise<void> => {
    for (const path of paths) {
      const page = await fetch(new URL(path, address))
      shown.push([page.status, await page.text()])
    }
  }
  const exchange = vi.fn<(code: string) => Promise<void>>(async code => {
    if (code === 'old') throw new Error('Too old.')
  })
  const result = await loopbackSignIn({
    start: async backTo => (address = backTo),
    // Not awaited, as the sign-in goes on to wait for its outcome while the pages are visited.
    open: () => void browse(),
    exchange,
    ...(limitMs !== undefined && { limitMs }),
  }).catch((error: Error) => error.message)
  // The sign-in can end before the last page's text has been read here.
  await vi.waitFor(() => expect(shown).toHaveLength(paths.length))
  // The port must be closed after success, failure and timeout alike.
  await expect(fetch(address)).rejects.toThrow('fetch failed')
  return { result, shown }
}

it.each([
  [['/favicon.ico', '/auth/callback?code=good'], undefined, 200, "You're signed in"],
  // That is "//", in which no address can be read.
  [['..//', '/auth/callback?code=good'], undefined, 200, "You're signed in"],
  [['/auth/callback?code=old'], 'Too old.', 400, 'Too old. Go back to Halvo'],
  [['/auth/callback?error=x&error_description=%3Cb%3E'], '<b>', 400, '&#60;b&#62; Go back'],
  [['/auth/callback'], "The sign-in didn't come back with a code.", 400, 'come back with a code.'],
])('ends a sign-in after %j', async (paths, result, status, words) => {
  const visited = await visit(paths)
  expect(visited.result).toBe(result)
  // A stray request gets an empty 404 and leaves the sign-in waiting for the next path.
  if (paths.length > 1) expect(visited.shown[0]).toEqual([404, ''])
  expect(visited.shown.at(-1)).toEqual([status, expect.stringContaining(words)])
})

// No page is visited, so only the limit of 20 ms can end it.
it('gives up after a while', async () => {
  expect((await visit([], 20)).result).toBe('Sign-in timed out. Try again.')
})

// Only a status from 400 to 499 counts as a refusal: 302 and 503 let the browser open. The words
// in the body choose between the two messages.
it.each([
  [302, '', undefined],
  [503, '', undefined],
  [400, 'Unsupported provider', "Google sign-in isn't available right now. Use email instead."],
  [404, '', "Google sign-in didn't start (HTTP 404). Try again, or use email."],
])('opens the browser or not when the page answers %i %s', async (status, body, failure) => {
  const server = createServer((_, response) => response.writeHead(status).end(body)).listen(0, '127.0.0.1')
  atEnd(() => server.close())
  await vi.waitFor(() => expect(server.listening).toBe(true))
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  const result = await checkAuthorizeUrl(url, 'Google').catch((error: Error) => error.message)
  expect(result).toBe(failure)
})
