/*
 * Looks for tools on the real computer first, then with a made-up platform, lookup and runner. The
 * first test therefore needs Node installed.
 */
import { expect, test } from 'vitest'
import { detectTools } from './detectTools'

test('the tools of this computer are found, with their versions', async () => {
  const node = (await detectTools()).find(({ id }) => id === 'node')
  expect(node).toEqual({ id: 'node', installed: true, version: expect.stringMatching(/^\d+\.\d+\.\d+$/) })
})

// Both paths would print the same version, so the path alone makes the difference.
test.each([
  ['/usr/bin/git', { installed: false }],
  ['/opt/git/bin/git', { installed: true, version: '2.39.3' }],
])("on macOS without Apple's tools, the git at %s is %j", async (git, status) => {
  const tools = await detectTools({
    platform: 'darwin',
    which: command => (command === 'git' ? git : undefined),
    // Any other program gives no output, so Apple's tools count as missing.
    run: async file => (file === git ? 'git version 2.39.3 (Apple Git-146)\n' : undefined),
  })
  expect(tools).toEqual([
    { id: 'xcode', installed: false },
    { id: 'git', ...status },
    { id: 'node', installed: false },
  ])
})
