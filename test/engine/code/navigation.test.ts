/*
 * Asks the code navigation for definitions, outlines and references in throwaway projects and
 * compares the answers with what is on disk at that moment. The first tests repeat one course of
 * questions, edits and a killed server for two compiler packages and three layouts. The others
 * cover project settings and copied files, then a hire that uses the navigation as a tool in its
 * task.
 */
import { mkdirSync, rmSync, symlinkSync } from 'node:fs'
import { join, resolve } from 'node:path'
import { describe, expect, test, vi } from 'vitest'
import { CodeNav } from '../../../src/main/code/navigation/codeNav'
import { atEnd } from '../../kit/cleanup'
import { scriptedModel } from '../../kit/model'
import { tool } from '../../kit/modelScript'
import { temporaryProject } from '../../kit/project'
import { openTeam } from '../../kit/team'
import { PATIENCE_MS } from '../../../scripts/testPatience.js'

const PACKAGES = resolve(import.meta.dirname, '../../../node_modules')

/**
 * Links the wanted compiler in under the plain name typescript, so the project seems to have its
 * own. The folder must not have a node_modules yet, or mkdirSync throws.
 */
const install = (folder: string, compiler: string): void => {
  mkdirSync(join(folder, 'node_modules'))
  symlinkSync(join(PACKAGES, compiler), join(folder, 'node_modules', 'typescript'))
}

const TSCONFIG = '{ "compilerOptions": { "module": "esnext", "moduleResolution": "bundler" } }'
/**
 * The line numbers matter to the expectations below: total is on 2, Cart on 5 with its count on 6,
 * shelf on 8 with its count on 9.
 */
const CART = `// The cart.
export function total(prices) {
  return prices.length
}
export class Cart {
  count() {}
}
export const shelf = {
  count() {},
}
`
const caller = (from: string) => `import {\n  total,\n} from '${from}'\ntotal([])\n`

const LAYOUTS = {
  'one project': { ending: 'ts', files: { 'tsconfig.json': TSCONFIG } },
  'several packages': {
    ending: 'ts',
    files: {
      'package.json': '{}',
      'vite.config.js': '',
      'a/tsconfig.json': TSCONFIG,
      'b/tsconfig.json': TSCONFIG,
      // The file that is opened last knows nothing of the others.
      'c/tsconfig.json': TSCONFIG,
      'c/other.ts': '// No total, and nothing to count.',
    },
  },
  'plain JavaScript': { ending: 'js', files: { 'package.json': '{}' } },
}

describe.each(['typescript', 'typescript5'])('with the package %s', compiler => {
  test.for(Object.entries(LAYOUTS))('answers fit the disk in %s', async ([, { ending, files }]) => {
    vi.stubEnv('LSP_BIN_DIRS', join(PACKAGES, '.bin'))
    const [cart, till, desk] = [`a/cart.${ending}`, `b/till.${ending}`, `b/desk.${ending}`]
    const { folder, write } = await temporaryProject({
      git: false,
      files: { ...files, [cart]: CART, [till]: caller('../a/cart') },
    })
    install(folder, compiler)
    const nav = new CodeNav(() => true)
    nav.timeoutMs = 60_000
    atEnd(() => nav.stopAll())

    const definition = `${cart}:2
    1  // The cart.
    2  export function total(prices) {
    3    return prices.length
    4  }
    5  export class Cart {
    6    count() {}`
    // One question goes by name, the other by a line without a column, both at once and before any
    // server is up. They must end at the same excerpt.
    const asked = await Promise.all([
      nav.findDefinition(folder, 'total'),
      nav.findDefinition(folder, `${till}:4`),
    ])
    expect(asked).toEqual([definition, definition])
    expect(await nav.findDefinition(folder, 'Cart.count')).toContain(`${cart}:6\n`)
    expect(await nav.findDefinition(folder, 'shelf.count')).toContain(`${cart}:9\n`)
    expect(await nav.findDefinition(folder, 'Till.count')).toBe(
      'No symbol named Till.count in this project. Close matches: count.',
    )
    expect(await nav.symbolOutline(folder, cart)).toMatch(
      /\n2: export function total\n5: export class Cart\n {2}6: method count\n8: export \w+ shelf\n {2}9: method count$/,
    )
    expect(await nav.symbolOutline(folder, till)).toBe(`${till} has no top-level symbols.`)
    expect(await nav.symbolOutline(folder, '../x.ts')).toBe("../x.ts isn't a file in this project.")

    // The new first line moves everything in the cart down by one, so answers from the old text
    // would show wrong lines.
    await write({
      [cart]: `export const tax = 1\n${CART}`,
      [desk]: caller('../a/cart') + 'total([])\n'.repeat(50),
    })
    rmSync(join(folder, till))
    const references = await nav.findReferences(folder, 'total')
    // One definition, one import and one call make 3, and the 50 repeated calls make 53. The list
    // stops at 50, which leaves 3 to mention.
    expect(references).toMatch(/^53 references to total [^]*\n… and 3 more \(showing the first 50\)\.$/)
    expect(references).toContain(`${desk}:4: total([])`)
    expect(references).not.toContain(till)

    // Waiting until the client counts as dead keeps the next question from going to the killed
    // process. The answer then has to come from a new one.
    const killed = (await nav.service(folder, []))?.client
    killed?.proc.kill('SIGKILL')
    await vi.waitFor(() => expect(killed?.dead).toBe(true))
    expect(await nav.findDefinition(folder, 'tax')).toContain(`${cart}:1\n`)
  })
})

test('answers follow the settings, pass over copies, and say when they may be partial', async () => {
  // Both copies hold the same text as src/cart.ts, so a search by name alone would find total
  // three times.
  const copies = ['.claude/worktrees/one/src/cart.ts', 'lib/cart.js']
  const { folder, write } = await temporaryProject({
    files: {
      '.gitignore': 'node_modules\nlib',
      'tsconfig.json': '{ "include": ["src"] }',
      ...Object.fromEntries([...copies, 'src/cart.ts'].map(path => [path, CART])),
      'src/till.ts': caller('@/cart'),
      'src/build/desk.ts': caller('../cart'),
    },
  })
  install(folder, 'typescript')
  const nav = new CodeNav(() => true)
  nav.timeoutMs = 60_000
  atEnd(() => nav.stopAll())
  expect(await nav.findDefinition(folder, 'total')).toMatch(/^src\/cart.ts:2\n/)

  // Until now nothing says what @/cart stands for, so the call in till.ts leads nowhere. The added
  // path mapping makes it count, and the blank line moves the call in desk.ts from 4 to 5.
  await write({
    'tsconfig.json': '{ "include": ["src"], "compilerOptions": { "paths": { "@/*": ["./src/*"] } } }',
    'src/build/desk.ts': `\n${caller('../cart')}`,
  })
  const references = await nav.findReferences(folder, 'total')
  expect(references).toContain('src/till.ts:4: total([])')
  expect(references).toContain('src/build/desk.ts:5: total([])')

  const scripts = (place: string, from: string) =>
    Object.fromEntries(Array.from({ length: 60 }, (_, at) => [`${place}/${at}.ts`, caller(from)]))
  await write(scripts('src/shelves', '../cart'))
  // Column 17 is where the name total starts. The definition gives 1, till.ts and desk.ts 2 each,
  // and the 60 new files 2 each: 1 + 4 + 120 = 125.
  expect(await nav.findReferences(folder, 'src/cart.ts:2:17')).toMatch(/^125 references/)
  // These files lie outside the include setting, so the answer has to admit that it may have
  // missed some.
  await write(scripts('loose', '../src/cart'))
  expect(await nav.findReferences(folder, 'total')).toMatch(/\nThis may not be all: .* grep to be sure\.$/)
})

test("a hire's server ends with its task, and a folder that isn't trusted gets none", async () => {
  const model = await scriptedModel()
  const team = await openTeam({
    files: { '.gitignore': 'node_modules', 'tsconfig.json': '{}', 'cart.ts': CART },
  })
  const { office } = team
  install(office.folder, 'typescript')
  office.codenav.timeoutMs = PATIENCE_MS
  // The spy still calls the real method; it is here to get hold of the client the task was given.
  const started = vi.spyOn(office.codenav, 'service')
  model.replies(tool('mcp__codenav__find_definition', { target: 'total' }), 'Done.')
  team.start('menu', { assignee: 'ada' })
  await team.taskIs('menu', 'done')
  // The tool's result goes back to the model in a later request, so the cart's text there shows
  // that the lookup worked.
  expect(JSON.stringify(model.requests)).toContain('export function total')
  const { client } = await vi.waitUntil(() => started.mock.settledResults[0]?.value)
  // Both are null while the process runs; an exit sets the first, a signal the second.
  await vi.waitFor(() => expect(client.proc.exitCode ?? client.proc.signalCode).not.toBeNull())

  office.folderTrust = { brings: ['A command'], declined: true }
  expect(await office.createCodenavServer(office.mustGet('ada'), () => office.folder)).toBeUndefined()
})
