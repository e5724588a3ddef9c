/*
 * Checks the guesses about a folder against real files in temporary projects, with small helpers
 * that turn a table row into a tree of files. The same kind of tree goes through both questions:
 * one kind for the whole folder, and a list of parts with their places. Results are flattened to
 * short strings so that a row shows input and answer side by side. The last tests cover what a
 * table can't hold: a folder's name, a link to a device and the limit on listing.
 */
import { existsSync } from 'node:fs'
import { symlink } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { temporaryProject } from '../../../../test/kit/project'
import { detectParts, detectProject } from '.'
import { listFiles } from './listing'

type Files = Readonly<Record<string, string>>

const folderWith = async (files: Files): Promise<string> =>
  (await temporaryProject({ files, git: false })).folder

/**
 * Puts the packages under devDependencies, which dependency() reads just as it reads dependencies.
 * The version is never looked at.
 */
const needs = (...packages: readonly string[]): string =>
  JSON.stringify({ devDependencies: Object.fromEntries(packages.map(name => [name, '1'])) })

const empty = (...paths: readonly string[]): Files => Object.fromEntries(paths.map(path => [path, '']))

/**
 * The # becomes the index, from 0: many(2, '#.html') gives 0.html and 1.html. A path without #
 * would give the same key each time, and so a single file.
 */
const many = (count: number, path: string): Files =>
  empty(...Array.from({ length: count }, (_, at) => path.replace('#', String(at))))

// Several rows sit just beside a rule. flask-cors isn't a mention of flask, since a hyphen may not
// touch the name, yet its text makes the project Python. A setup.py with only a newline is trimmed
// to nothing, so the CSS files count. In the last row node_modules is skipped by name, .cache by
// its dot, and a/b/c/d lies one folder too deep.
test.each<[Files, string]>([
  [{}, ''],
  [{ 'package.json': needs('react', 'expo') }, 'mobile: Expo'],
  [empty('deploy/k8s/app.yaml'), 'infra: Kubernetes manifests'],
  [{ 'package.json': needs('react'), 'main.tf': '' }, 'web: React'],
  [{ 'requirements.txt': 'Torch>=2', ...many(1, '#.ipynb') }, 'data: 1 notebook, PyTorch'],
  [{ 'requirements.txt': 'pandas\nflask' }, 'backend: Flask'],
  [{ Pipfile: 'flask-cors', ...many(2, '#.html') }, 'backend: Python'],
  [{ 'setup.py': '\n', ...many(2, '#.css') }, 'web: HTML and CSS files'],
  [{ 'package.json': '{}' }, 'backend: Node.js'],
  [{ 'package.json': 'null' }, ''],
  [{ ...many(6, '#.PNG'), ...many(2, '#.md') }, 'design: 6 images and design files'],
  [empty('invoice_march.csv', 'budget.xlsx'), 'business: Business spreadsheets'],
  [empty('a.pdf', 'b.txt', 'c.csv'), 'research: 3 documents and data files'],
  [empty('node_modules/x/main.tf', '.cache/go.mod', 'a/b/c/d/go.mod'), ''],
])('the project of %j is “%s”', async (files, expected) => {
  const { kind, reasons } = await detectProject(await folderWith(files))
  // No kind becomes the empty string, which is how the table writes a folder that gives nothing
  // away.
  expect(kind ? `${kind}: ${reasons.join(', ')}` : '').toBe(expected)
})

// One text file is below the three that research needs, so the chain reaches its last step. The
// named folder is made inside the temporary one because only the last segment of the path is
// tested.
test("a folder's name counts when nothing in it does", async () => {
  const folder = await folderWith(empty('Marketing 2026/notes.txt'))
  expect(await detectProject(join(folder, 'Marketing 2026'))).toEqual({
    kind: 'business',
    reasons: ["The folder's name"],
  })
})

// Each part reads as id, where and why with single spaces between. The top folder has an empty
// where, which leaves two spaces in a row, as in 'desktop  Electron'. The order of the parts is
// compared too.
test.each<[Files, readonly string[]]>([
  [{}, []],
  [
    { 'package.json': needs('electron', 'react'), 'site/package.json': needs('astro') },
    ['desktop  Electron', 'website site Astro'],
  ],
  [
    { 'apps/web/package.json': needs('next'), 'apps/api/package.json': needs('express') },
    ['backend apps/api Express', 'webapp apps/web Next.js'],
  ],
  [
    { 'app/package.json': needs('vue'), 'app/src-tauri/Cargo.toml': '[lib]' },
    ['desktop app Tauri', 'library app/src-tauri a package'],
  ],
  [
    { 'a/requirements.txt': 'numpy fastapi', 'b/setup.py': 'numpy', 'c/Cargo.toml': '  axum = "1"' },
    ['backend a FastAPI', 'data b numpy', 'backend c Rust'],
  ],
  [
    {
      'a/package.json': '{"bin":"x"}',
      'b/package.json': '{"main":"x","private":true}',
      'c/package.json': '[',
    },
    ['library a a command-line tool'],
  ],
  [empty('supabase/config.toml', 'prisma/schema.prisma'), ['backend supabase Supabase']],
  [empty('prisma/schema.prisma'), ['backend prisma Prisma']],
  [empty('ios/A.xcodeproj/x/project.pbxproj', 'android/AndroidManifest.xml'), ['mobile ios Xcode project']],
  [{ 'requirements.txt': 'pandas', ...many(3, 'notebooks/#.ipynb') }, ['data  pandas']],
  [
    { 'go.mod': '', 'ui/Gemfile': '', ...many(2, '#.html'), ...many(2, 'ui/pages/#.html') },
    ['website  2 HTML pages'],
  ],
  [many(12, 'blog/#.docx'), ['copy  12 documents']],
  // A program in C, with the manual of a library that it brings along.
  [{ ...many(20, 'src/#.c'), ...many(5, 'deps/lib/doc/#.html'), ...many(4, 'docs/#.md') }, []],
  [
    {
      'pyproject.toml': '[project.scripts]',
      ...many(3, 'tests/templates/#.html'),
      'examples/shop/package.json': needs('react'),
    },
    ['library  a command-line tool'],
  ],
  [many(3, 'Templates/#.docx'), ['research  3 documents']],
  [
    { ...many(5, 'logo#.svg'), 'uploads/budget.csv': '' },
    ['brand  5 images and design files', 'campaigns  Campaign files', 'finance  Financial spreadsheets'],
  ],
])('the parts of %j are %j', async (files, expected) => {
  const parts = await detectParts(await folderWith(files))
  expect(parts.map(({ id, where, why }) => `${id} ${where} ${why}`)).toEqual(expected)
})

// /dev/zero never ends, so reading it to the end would hang. It doesn't exist on every platform,
// hence the condition.
test.runIf(existsSync('/dev/zero'))('a manifest that is a link to a device is not read', async () => {
  const folder = await folderWith({ 'web/package.json': needs('vue') })
  // The listing counts a link as a file, so package.json does reach readManifests, and the refusal
  // has to come from the reading itself.
  await symlink('/dev/zero', join(folder, 'package.json'))
  expect(await detectParts(folder)).toEqual([{ id: 'webapp', where: 'web', why: 'Vue' }])
  // The whole-project guess reads manifests at the top alone, so the Vue in web/ doesn't help it.
  expect(await detectProject(folder)).toEqual({ reasons: [] })
})

// Reading folder a brings the list to 3, past the limit of 2, but a is still listed whole. Then b
// is not entered, while c is added because the top folder was already under way.
test('a full listing enters no further folder, and finishes those under way', async () => {
  const folder = await folderWith(empty('a/1', 'a/2', 'a/3', 'b/1', 'c'))
  expect(await listFiles(folder, 3, 2)).toEqual(['a/1', 'a/2', 'a/3', 'c'])
})
