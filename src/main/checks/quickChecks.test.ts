/*
 * Runs the quick checks in temporary projects whose compiler and Playwright are small scripts
 * planted under node_modules, so each test decides what those programs print, report and exit
 * with. A test writes files, calls runQuickChecks and compares the answer line by line. The order
 * of calls within a test matters, because the failures that one call remembers for a folder decide
 * what a later call with `failed: true` runs.
 */
import { readdir, symlink } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { temporaryProject, type TemporaryProject } from '../../../test/kit/project'
import { runQuickChecks } from './quickChecks'

type Files = Readonly<Record<string, string>>

const FIX_THESE = expect.stringMatching(/^Fix these, then re-run just the failures/)
const NOTHING_FAILED = {
  ok: false,
  text: expect.stringMatching(/^Nothing failed in the last run_checks here/),
}

/**
 * The `bin` entry names the script that stands for the program. Its .cjs ending makes Node read it
 * as CommonJS, so the `require` put before the given code works.
 */
const installed = (home: string, program: string, code: string): Files => ({
  [`node_modules/${home}/package.json`]: JSON.stringify({ bin: { [program]: 'cli.cjs' } }),
  [`node_modules/${home}/cli.cjs`]: `const fs = require('fs')\n${code}`,
})

/** Writes down its arguments, hands in a report and exits with a code. */
const playwright = (report: object, code = 0, file = 'process.env.PLAYWRIGHT_JSON_OUTPUT_FILE'): Files =>
  installed(
    '@playwright/test',
    'playwright',
    `fs.writeFileSync('.arguments', process.argv.slice(2).join('\\n'))
     fs.writeFileSync(${file}, ${JSON.stringify(JSON.stringify(report))})
     process.exit(${code})`,
  )

/**
 * The count in a passing line, "1 test", can only come from `stats` here, since the report has no
 * suites.
 */
const PASSING = { suites: [], stats: { expected: 1 } }

/**
 * Of all this the answer keeps "No button." and out/pay.png. The colour codes, the stack line, the
 * trace and the attachment without a path must not show up.
 */
const failure = {
  status: 'failed',
  errors: [{ message: '\x1B[31mNo button.\x1B[0m\n\n    at click (node_modules/page.js:1:1)' }],
  attachments: [
    { name: 'screenshot', path: 'out/pay.png' },
    { name: 'trace', path: 'out/trace.zip' },
    { name: 'log' },
  ],
}
/**
 * Only "pays" counts as a failure. The second spec's last result passed, and the third was
 * expected to fail, so its failed result is what it should give.
 */
const specs = [
  { title: 'pays', tests: [{ results: [failure] }] },
  { title: 'works at the second try', tests: [{ results: [failure, { status: 'passed' }] }] },
  { title: 'has to fail', tests: [{ status: 'expected', results: [failure] }] },
]
/**
 * The file is named from the spec folder on, so an answer has to put `tests/` before it to name a
 * path of the project.
 */
const FAILING = {
  suites: [{ title: 'shop/cart.spec.ts', file: 'shop/cart.spec.ts', suites: [{ title: 'Cart', specs }] }],
  stats: { expected: 1 },
}

const CART = 'tests/shop/cart.spec.ts'

/**
 * readProject finds `testDir` by searching the configuration's text, so this scrap is enough to
 * make `tests` the spec folder. The given files come last and can replace these two.
 */
const e2eProject = (files: Files): Promise<TemporaryProject> =>
  temporaryProject({ files: { 'playwright.config.ts': "testDir: 'tests'", [CART]: '', ...files } })

const manifest = (scripts: Files): Files => ({ 'package.json': JSON.stringify({ scripts }) })

const answerLines = async (...call: Parameters<typeof runQuickChecks>): Promise<readonly string[]> =>
  (await runQuickChecks(...call)).text.split('\n')

test('a project without checks passes, and says what it couldn’t do', async () => {
  const { folder, write } = await temporaryProject()
  expect(await runQuickChecks(folder, {})).toEqual({ ok: true, text: 'Changed: nothing.\nNothing to run.' })
  // Seven changed files are one more than the heading names, so "g" turns into the "…".
  await write(Object.fromEntries('abcdefg'.split('').map(name => [name, ''])))
  expect(await answerLines(folder, { only: ['typecheck', 'e2e'], specs: ['a'], base: 'gone' })).toEqual([
    'Changed: 7 files (a, b, c, d, e, f, …).',
    "Couldn't compare with gone, so only uncommitted changes count.",
    'No typecheck here (no `typecheck` script or tsconfig.json).',
    'Left out (no Playwright config here): a.',
    'Nothing to run.',
  ])
})

test('a typecheck lists its first 40 errors, and a compiler that is missing isn’t fetched', async () => {
  const { folder, write } = await temporaryProject({ files: { 'tsconfig.json': '{}' } })
  // The first line is the heading with the changed files, which doesn't matter here.
  expect((await answerLines(folder, {})).slice(1)).toEqual([
    'Typecheck failed (npx tsc --noEmit): see below.',
    "tsc isn't installed here. Install the project's packages first.",
    FIX_THESE,
  ])
  // Every error takes two lines, but only the one with the code counts: 45 errors, 40 of them
  // listed, 5 left for the last line. Setting `exitCode` lets all the output get out before the
  // process ends.
  const code = `console.log('a.ts: error TS2322: No.\\n  Because.\\n'.repeat(45)); process.exitCode = 2`
  await write(installed('typescript', 'tsc', code))
  expect(await answerLines(folder, { failed: true })).toEqual([
    'Typecheck failed (npx tsc --noEmit): 45 errors.',
    ...Array.from({ length: 40 }, () => '  a.ts: error TS2322: No.'),
    '  …and 5 more.',
    FIX_THESE,
  ])
})

test('the project’s own scripts run where it has them, and again only if they failed', async () => {
  // `cat fixed` fails for as long as there is no file of that name, so writing one later mends the
  // unit tests without touching the script.
  const { folder, write } = await temporaryProject({
    files: manifest({ typecheck: 'true', test: 'cat fixed' }),
  })
  await write({ 'a.ts': '' })
  expect((await runQuickChecks(folder, {})).text).toMatch(
    /Typecheck passed \(npm run typecheck\)\.\nUnit tests failed \(npm test\)\..*No such file/s,
  )
  await write({ fixed: '' })
  // The typecheck passed the first time, so the second run leaves it out, and it has no heading
  // either.
  expect(await answerLines(folder, { failed: true })).toEqual(['Unit tests passed (npm test).'])
})

test('failed specs are described, and remembered until they pass', async () => {
  // Both specs get picked for Cart.tsx: the menu spec by its text, and the cart spec, which is
  // empty, by its path. Files given here are there from the start and don't count as changed.
  const { folder, write } = await e2eProject({ ...playwright(FAILING, 1), 'tests/menu.spec.ts': 'Cart' })
  await write({ 'Cart.tsx': '' })
  expect(await answerLines(folder, {})).toEqual([
    'Changed: 1 file (Cart.tsx).',
    `E2E failed: 1 of 2 (npx playwright test tests/menu.spec.ts ${CART}).`,
    `  ${CART} > Cart > pays`,
    '    No button.',
    '    Saved: out/pay.png',
    FIX_THESE,
  ])
  // From here on Playwright passes. The `test` script gives the next call a unit step to run.
  await write({ ...playwright(PASSING), ...manifest({ test: 'true' }) })
  // A passing run of another step must not wipe out what is remembered about the specs.
  expect((await runQuickChecks(folder, { only: ['unit'] })).ok).toBe(true)
  // The menu spec ran before too but didn't fail, so only the cart spec runs again.
  expect(await answerLines(folder, { failed: true })).toEqual([
    `E2E passed (1 test in 1 spec: npx playwright test ${CART}).`,
  ])
  expect(await runQuickChecks(folder, { failed: true })).toEqual(NOTHING_FAILED)
  // takeReport has to remove each report from the shared temporary folder. The ending is the one
  // that newReportFile gives.
  expect((await readdir(tmpdir())).filter(name => name.endsWith('-playwright.json'))).toEqual([])
})

// Writing to `1` sends the report to standard output and leaves no file. An empty object doesn't
// fit the report's shape, so the exit code has to tell. For the last case buildOf cuts the script
// at its last `&&` and keeps `echo "${PATH%%:*}"; false`, which prints the first folder of the
// PATH and fails before Playwright would start.
test.each([
  [
    'an error of the run',
    playwright({ suites: [], errors: [{ message: 'No port.' }] }, 1),
    '(run)\n    No port.',
  ],
  ['its exit code alone', playwright(PASSING, 1), `E2E failed (npx playwright test ${CART}).`],
  ['a report in the output', playwright(FAILING, 1, '1'), 'E2E failed: 1 of 2'],
  ['a report of another kind', playwright({}, 1), `E2E failed (npx playwright test ${CART}).`],
  [
    'the build',
    manifest({ 'test:e2e': 'echo "${PATH%%:*}"; false && npx playwright test' }),
    'node_modules/.bin\nFix these',
  ],
])('specs that fail by %s can be run again', async (_, files, said) => {
  const { folder } = await e2eProject(files)
  // The second round works only if the first was remembered, even where no report named a failed
  // spec.
  for (const options of [{ specs: [CART] }, { failed: true }]) {
    expect(await runQuickChecks(folder, options)).toEqual({ ok: false, text: expect.stringContaining(said) })
  }
})

test('8 of the picked specs run, and all that are asked for', async () => {
  const { folder, write } = await e2eProject(playwright(PASSING))
  // Eleven new specs are eleven changed files. Unasked, "a" to "h" run, and "i", "j" and "k" are
  // only named.
  const specs = 'abcdefghijk'.split('').map(name => `tests/${name}.spec.ts`)
  await write(Object.fromEntries(specs.map(spec => [spec, ''])))
  expect((await answerLines(folder, {})).slice(1)).toEqual([
    expect.stringContaining('in 8 specs'),
    `3 more e2e specs mention changed files: ${specs.slice(8).join(', ')}. Pass them in \`specs\` to run them.`,
  ])
  expect((await runQuickChecks(folder, { specs })).text).toContain('in 11 specs')
})

test('names are never code or options, and only files of the folder are taken', async () => {
  // A shell that evaluated either name would create a file called `planted`. The second name also
  // starts like an option.
  const odd = ['a.spec.ts$(touch planted)', '--config="`touch planted`".spec.ts']
  const { folder, read } = await e2eProject({
    ...playwright(PASSING),
    ...Object.fromEntries(odd.map(name => [name, ''])),
  })
  const outside = join((await temporaryProject({ git: false })).folder, 'README.md')
  await symlink(outside, join(folder, 'link.spec.ts'))
  // One of each kind to refuse: a file that doesn't exist, a path outside the folder, a link that
  // leads outside, a folder, and a name that no file can have.
  const others = ['b.spec.ts$(touch planted)', outside, 'link.spec.ts', 'tests', '\0']
  const omitted = `Left out (no such file in this folder): ${others.join(', ')}.`

  // `files` and `specs` each report what they left out, hence the same line twice.
  expect(await answerLines(folder, { files: others, specs: others })).toEqual([
    omitted,
    omitted,
    'Nothing to run.',
  ])
  expect(await answerLines(folder, { specs: [...odd, ...others, join(folder, CART)] })).toContain(omitted)
  // These are the arguments as the program got them, after any shell. The leading `./` keeps a
  // name from being taken for an option, and the backslashes are there because Playwright reads
  // file arguments as regular expressions. The absolute path of the cart spec arrives as one
  // within the folder.
  expect((await read('.arguments')).split('\n')).toEqual([
    'test',
    '--reporter=json',
    './a.spec.ts\\$\\(touch planted\\)',
    `./${odd[1]}`,
    `./${CART}`,
  ])
  expect(await readdir(folder)).not.toContain('planted')
})

test('a run that is stopped starts no further step, and remembers nothing', async () => {
  // The compiler leaves a sign that it began and then idles for a minute, so the stop surely comes
  // during the first step.
  const { folder } = await e2eProject({
    'tsconfig.json': '{}',
    ...installed('typescript', 'tsc', `fs.writeFileSync('started', ''); setTimeout(() => {}, 60_000)`),
    ...playwright(PASSING),
  })
  const stop = new AbortController()
  const answer = runQuickChecks(folder, { specs: [CART] }, stop.signal)
  await expect.poll(() => readdir(folder)).toContain('started')
  stop.abort()
  expect(await answer).toEqual({ ok: false, text: 'The checks were stopped before they finished.' })
  // Playwright would have written this file, so the second step never started.
  expect(await readdir(folder)).not.toContain('.arguments')
  // A stopped run returns before rememberFailures, so there is nothing to run again.
  expect(await runQuickChecks(folder, { failed: true })).toEqual(NOTHING_FAILED)
})
