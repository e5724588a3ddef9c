/*
 * Writes specs that hold nothing but a few words, and checks which of them a list of changed files
 * picks, and in what order.
 */
import { expect, test } from 'vitest'
import { temporaryProject } from '../../../test/kit/project'
import { readProject } from './project'
import { specsFor } from './specsFor'

/**
 * Button stands in all four specs, over the limit of 3, so it picks none. Cart picks a, b and, by
 * its file name, deep/cart, but not z, which holds Carts.
 */
const files = {
  'playwright.config.ts': "testDir: 'tests'",
  'tests/a.spec.ts': 'Button Cart index Nav',
  'tests/b.spec.ts': 'Button Cart Price [slug]',
  'tests/deep/cart.spec.ts': 'Button',
  'tests/z.spec.ts': 'Button Carts price',
  'tests/steps.ts': 'Cart',
  'tests/node_modules/x.spec.ts': 'Cart',
}

test.each([
  ['by word or name, best first', ['Cart.tsx', 'Price.css'], ['b', 'a', 'deep/cart']],
  ['changed specs first, once', ['Price.ts', 'tests/z.spec.ts', 'tests/b.spec.ts'], ['z', 'b']],
  ['by a name with signs', ['pages/[slug].vue'], ['b']],
  ['none by names that say nothing', ['Button.tsx', 'index.ts', 'Nav.ts'], []],
  ['none by what is no source', ['Cart.md', 'Cart.test.ts', 'tests/Cart.ts'], []],
])('picks %s', async (_, changed, specs) => {
  const { folder } = await temporaryProject({ files, git: false })
  expect(await specsFor(await readProject(folder), changed)).toEqual(
    specs.map(name => `tests/${name}.spec.ts`),
  )
})
