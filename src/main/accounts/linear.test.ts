import { once } from 'node:events'
import { existsSync, readFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { atEnd } from '../../../test/kit/cleanup'
import { temporaryFolder } from '../../../test/kit/project'
import { setUserDataFolder } from '../../shell/folders'
import { encrypt } from '../../shell/secrets'
import { Linear } from './linear'

// The keychain has tests of its own.
vi.mock('../../shell/secrets', () => ({
  encrypt: vi.fn(async (text: string) => Buffer.from(text).toReversed()),
  decrypt: async (bytes: Uint8Array) => Buffer.from(bytes.toReversed()).toString(),
}))

/**
 * Ends the paging after one request.
 */
const LAST_PAGE = { pageInfo: { hasNextPage: false, endCursor: null } }
const ISSUE = { identifier: 'ENG-7', number: 7, title: 'Slow', description: null, url: 'https://x.test/7' }
const LABELS = { labels: { nodes: [{ name: 'design' }, { name: 'ui' }] }, team: { key: 'ENG' } }

/** What each key is answered. */
const ANSWERS: Readonly<Record<string, readonly [number, unknown]>> = {
  good: [
    200,
    { data: { viewer: { name: 'Kim' }, issues: { nodes: [{ ...ISSUE, ...LABELS }], ...LAST_PAGE } } },
  ],
  old: [400, { errors: [{ message: 'Authentication required' }] }],
  busy: [200, { data: {}, errors: [{ message: 'Rate limit exceeded' }] }],
  broken: [502, '<html>'],
}

const standInLinear = async () => {
  const userData = await temporaryFolder()
  setUserDataFolder(userData)
  const server = createServer((request, response) => {
    // A key that isn't listed, such as "wrong", gets a 401.
    const [status, body] = ANSWERS[request.headers.authorization ?? ''] ?? [401, {}]
    response.writeHead(status).end(typeof body === 'string' ? body : JSON.stringify(body))
  })
  // Port 0 lets the system pick a free one, which is known only once the server listens.
  await once(server.listen(0, '127.0.0.1'), 'listening')
  // Connections that fetch keeps open would otherwise delay the close.
  atEnd(() => server.close().closeAllConnections())
  const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  return { start: () => new Linear(address), keyFile: join(userData, 'linear-key.bin') }
}

test('a key that Linear takes is kept unreadable, lists issues after a restart, and can be removed', async () => {
  const { start, keyFile } = await standInLinear()
  expect(await start().setLinearKey('')).toEqual({ connected: false })
  expect(await start().setLinearKey(' good\n')).toEqual({ connected: true, name: 'Kim' })
  expect(readFileSync(keyFile, 'utf8')).not.toContain('good')

  // This client has no key in memory and must read the file. The refused key below must not
  // replace the kept one, so the issues still arrive.
  const linear = start()
  await expect(linear.setLinearKey('wrong')).rejects.toThrow("Linear didn't accept that key.")
  expect(await linear.linearIssues()).toEqual([
    { number: 7, key: 'ENG-7', title: 'Slow', body: '', url: ISSUE.url, labels: ['ENG', 'design', 'ui'] },
  ])
  await linear.setLinearKey('')
  await expect(linear.linearIssues()).rejects.toThrow('Connect Linear first')
  expect(await start().linearStatus()).toEqual({ connected: false })
})

// Blanks pass the check for an empty key and fail only after trimming. The key with a line break
// is refused before any request, and "busy" is an error that comes with status 200.
test.each([
  ['  ', 'Connect Linear first, in Settings → Integrations.'],
  ['old', "Linear didn't accept that key."],
  ['two\nlines', "Linear didn't accept that key."],
  ['busy', 'Rate limit exceeded'],
  ['broken', 'Linear answered 502.'],
  ['good', 'No keyring'],
])('the key %j is not kept: %s', async (key, sentence) => {
  const { start, keyFile } = await standInLinear()
  // Linear takes this key, so the failure comes from the encryption, before anything is written.
  if (key === 'good') vi.mocked(encrypt).mockRejectedValueOnce(new Error('No keyring'))
  const linear = start()
  await expect(linear.setLinearKey(key)).rejects.toThrow(sentence)
  expect([await linear.linearStatus(), existsSync(keyFile)]).toEqual([{ connected: false }, false])
})
