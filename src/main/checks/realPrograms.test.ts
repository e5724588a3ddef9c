/*
 * Runs the quick checks with the real compiler, Playwright and Chromium, taken from this
 * repository's own node_modules. The tests write small projects, break and mend them, and compare
 * what the answers say. Within a test each call builds on the failures remembered by the one
 * before, so the steps can't be reordered.
 */
import { execFileSync } from 'node:child_process'
import { existsSync, mkdirSync, readdirSync, symlinkSync } from 'node:fs'
import { join, resolve } from 'node:path'
import { expect, test, vi } from 'vitest'
import { temporaryProject } from '../../../test/kit/project'
import { freePort } from '../../../test/kit/site'
import { findChromium } from '../../shell/findChromium.js'
import { runQuickChecks } from './quickChecks'
import { screenshotContent } from './screenshots'

const installed = async (files: Readonly<Record<string, string>>) => {
  const project = await temporaryProject({
    files: { '.gitignore': 'node_modules\ntest-results\n', ...files },
  })
  // The project borrows the packages through a link. The .gitignore names `node_modules` without a
  // trailing slash, since a pattern with one matches only real folders and the link would count as
  // a change.
  symlinkSync(resolve(import.meta.dirname, '../../../node_modules'), join(project.folder, 'node_modules'))
  return project
}

test('the compiler checks the projects that a configuration only refers to, and every error counts', async () => {
  // The root configuration has no files of its own, so compiling it alone would find nothing. The
  // 300 errors, one on each line of src/a.ts, can be seen only by following the references.
  const { folder, write } = await installed({
    'tsconfig.json':
      '{ "files": [], "references": [{ "path": "./tsconfig.app.json" }, { "path": "./tools" }] }',
    'tsconfig.app.json': '{ "include": ["src"], "compilerOptions": { "types": [] } }',
    'tools/tsconfig.json': '{ "compilerOptions": { "types": [] } }',
    'tools/b.ts': 'export {}',
    'src/a.ts': Array.from({ length: 300 }, (_, at) => `export const n${at}: number = ''`).join('\n'),
  })
  const { text } = await runQuickChecks(folder, {})
  expect(text).toMatch(/: 300 errors\.\n {2}src\/a\.ts\(1,/)
  await write({ 'src/a.ts': 'export {}' })
  expect(await runQuickChecks(folder, { failed: true })).toMatchObject({ ok: true })
})

test.each(['typescript', 'typescript5'])(
  'packages that refer to each other are checked by their sources, and nothing is left behind: %s',
  async compiler => {
    const config = (more: object) =>
      JSON.stringify({
        compilerOptions: { composite: true, outDir: 'dist', rootDir: 'src', types: [], module: 'nodenext' },
        include: ['src'],
        ...more,
      })
    // Core's package.json leads to declarations in `dist`, which don't exist until something is
    // built. The app imports core both by path and by package name, as the two can resolve
    // differently.
    const project = await temporaryProject({
      files: {
        '.gitignore': 'node_modules\ndist',
        'tsconfig.json': '{ "files": [], "references": [{ "path": "./core" }, { "path": "./app" }] }',
        'core/tsconfig.json': config({}),
        'core/package.json': '{ "name": "@shop/core", "exports": { ".": { "types": "./dist/index.d.ts" } } }',
        'core/src/index.ts': 'export const price = 1',
        'app/tsconfig.json': config({ references: [{ path: '../core' }] }),
        'app/src/byPath.ts':
          "import { price } from '../../core/src/index.js'\nexport const a: number = price * 2",
        'app/src/byName.ts': "import { price } from '@shop/core'\nexport const b: number = price * 2",
      },
    })
    const { folder, write, git } = project
    mkdirSync(join(folder, 'node_modules/@shop'), { recursive: true })
    symlinkSync(join(folder, 'core'), join(folder, 'node_modules/@shop/core'))
    const installedAt = resolve(import.meta.dirname, '../../../node_modules', compiler)
    symlinkSync(installedAt, join(folder, 'node_modules/typescript'))
    const check = async (): Promise<string> => (await runQuickChecks(folder, { only: ['typecheck'] })).text

    // Nothing has been built yet, so the types behind the package name can only come from core's
    // sources.
    expect(await check()).toMatch(/^Typecheck passed \([^)]*\)\.$/m)
    // A real build now leaves declarations that call the price a number. They go stale with the
    // next write, and a check that trusted them would miss the error in byName.ts.
    execFileSync(process.execPath, [join(installedAt, 'bin/tsc'), '-b'], { cwd: folder })
    await git('add', '-A')
    await git('commit', '-qm', 'Built')
    await write({ 'core/src/index.ts': "export const price = '1'" })
    // A string times 2 is an error on the second line of both byPath.ts and byName.ts.
    expect(await check()).toMatch(/: 2 errors\.\n {2}app\/src\/by\w+\.ts\(2,/)
    expect((await git('status', '--short')).trim()).toBe('M core/src/index.ts')
    // Git ignores node_modules, so its status wouldn't show a leftover in there.
    expect(readdirSync(join(folder, 'node_modules')).toSorted()).toEqual(['@shop', 'typescript'])
  },
)

test('Playwright: a failure and its picture, a Stop in the middle, and a fix', async () => {
  const port = await freePort()
  const spec = (steps: string) => ({
    'e2e/shop.spec.ts': `import { test } from '@playwright/test'
      test('sells', async ({ page }, { retry }) => { await page.goto('/'); ${steps} })`,
  })
  // The configuration names no `testDir`, so the spec folder is unknown and Playwright itself has
  // to list the specs.
  const { folder, write } = await installed({
    'package.json': '{ "type": "module" }',
    'server.js': `import { createServer } from 'node:http'
      createServer((_, answer) => answer.end('Shop')).listen(${port}, '127.0.0.1')`,
    'playwright.config.ts': `export default {
      retries: 1,
      webServer: { command: 'node server.js', url: 'http://127.0.0.1:${port}' },
      use: { baseURL: 'http://127.0.0.1:${port}', launchOptions: { executablePath: ${JSON.stringify(findChromium())} } },
    }`,
  })

  // A spec that can't be parsed makes that listing fail. This counts as a failure to remember,
  // which the next call with `failed: true` relies on.
  await write({ 'e2e/shop.spec.ts': 'not a script' })
  expect((await runQuickChecks(folder, {})).text).toContain("its specs couldn't be listed")

  // The picture is taken before the timeout drops to a millisecond, so it is saved although the
  // click on a missing button then fails.
  await write(
    spec(
      `await page.screenshot({ path: '.halvo/screenshots/shop.png' }); test.setTimeout(1); await page.click('#buy')`,
    ),
  )
  const { text } = await runQuickChecks(folder, { failed: true })
  expect(text).toMatch(/E2E failed: 1 of 1 [^]*e2e\/shop\.spec\.ts > sells\n.*Test timeout[^]*page\.click/)
  expect(await screenshotContent(join(folder, '.halvo/screenshots'), {}, '')).toMatchObject([
    {},
    { type: 'image' },
  ])

  // The picture shows that the test is under way. The click after it waits for a button that never
  // comes, which leaves time to stop the run.
  await write(spec(`await page.screenshot({ path: 'test-results/begun.png' }); await page.click('#buy')`))
  const stop = new AbortController()
  const stopped = runQuickChecks(folder, { failed: true }, stop.signal)
  await vi.waitUntil(() => existsSync(join(folder, 'test-results/begun.png')), 60_000)
  stop.abort()
  expect((await stopped).ok).toBe(false)

  // The stopped run left the remembered failure alone, so there is still something to run again.
  // The first try throws and the retry passes, which counts as passed. By default Playwright
  // refuses to start a server whose address already answers, so this also shows that the stop
  // ended the earlier one.
  await write(spec(`if (!retry) throw new Error('Not yet.')`))
  expect((await runQuickChecks(folder, { failed: true })).text).toContain('E2E passed (1 test in 1 spec')
})
