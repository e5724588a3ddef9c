/*
 * Covers how a project's setup is read: first the build command taken out of an e2e script as
 * plain text, then the kinds of checks found in small projects written to a temporary folder.
 */
import { expect, test } from 'vitest'
import { temporaryProject } from '../../../test/kit/project'
import { buildOf, readProject, type CheckedProject } from './project'

// What comes before the Playwright call is the build, without the separator or the `npx` or `pnpm
// exec` that leads to it. Separators within the build stay, and a script without Playwright is
// returned whole.
test.each([
  ['npm run build && npx playwright test', 'npm run build'],
  ['tsc; vite build;playwright test --headed && echo done', 'tsc; vite build'],
  ['vite build && pnpm exec playwright test', 'vite build'],
  ['playwright test', undefined],
  ['npx playwright test', undefined],
  ['node prepare.js', 'node prepare.js'],
])('the build of %j is %j', (script, build) => {
  expect(buildOf(script)).toBe(build)
})

test.each<[Record<string, string>, Partial<CheckedProject>]>([
  [
    { 'package.json': '{ broken', 'tsconfig.json': '' },
    { typecheck: 'tsc', unit: undefined, e2e: undefined },
  ],
  [{ 'package.json': '{"scripts":{"typecheck":"x","test":"x"}}' }, { typecheck: 'script', unit: 'script' }],
  [{ 'package.json': '{"scripts":{"test":"x"},"dependencies":{"vitest":"4"}}' }, { unit: 'vitest' }],
  [{ 'playwright.config.mjs': '' }, { e2e: { specFolder: undefined, build: undefined } }],
  [{ 'playwright.config.ts': 'testDir: "./e2e/"' }, { e2e: { specFolder: 'e2e', build: undefined } }],
])('%j', async (files, expected) => {
  const { folder } = await temporaryProject({ files, git: false })
  // Only the keys named in a case are compared, so each lists just what its files decide.
  expect(await readProject(folder)).toMatchObject(expected)
})
