/*
 * Checks version comparison, version parsing and the sign-in link filter against fixed strings.
 * The last test starts the program that the agent SDK brings, so it needs that package installed.
 */
import { expect, test } from 'vitest'
import { claudeBinaryPath, claudeVersion } from './claudeCode'
import { compareVersions, parseVersion } from './versions'
import { claudeSignInUrl } from './claudeLogin'

// Parts compare as numbers, not text: 3 is below 280, and 10 above 9. A missing part counts as 0.
test.each([
  ['2.1.3', '2.1.280', -1],
  ['2.10.0', '2.9.9', 1],
  ['2.1', '2.1.0', 0],
])('%s and %s compare as %i', (one, other, order) => {
  expect(compareVersions(one, other)).toBe(order)
})

test.each([
  ['2.1.267 (Claude Code)\n', '2.1.267'],
  ['version 2.1', undefined],
])('%j holds the version %s', (output, version) => {
  expect(parseVersion(output)).toBe(version)
})

// Space around a link is trimmed, but space within it rules it out.
test.each([
  [' https://claude.ai/oauth?a=1\n', true],
  ['https://console.anthropic.com/oauth', true],
  ['', false],
  ['claude.ai/oauth', false],
  ['http://claude.ai/oauth', false],
  ['https://notclaude.ai/oauth', false],
  ['https://claude.ai.example.com/oauth', false],
  ['https://claude.ai@example.com/oauth', false],
  ['https://me@claude.ai/oauth', false],
  ['https://claude.ai/oauth and more', false],
  [`https://claude.ai/${'x'.repeat(16_384)}`, false],
])('may %j be opened to sign in: %s', (link, allowed) => {
  expect(claudeSignInUrl(link)).toBe(allowed ? link.trim() : undefined)
})

test('the agent SDK brings a Claude Code that starts', async () => {
  expect(await claudeVersion(claudeBinaryPath() ?? '', process.env)).toMatch(/^2\./)
})
