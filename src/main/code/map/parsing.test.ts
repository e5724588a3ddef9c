/*
 * Checks the steps from a file's text to its line in the map: the purpose taken from its top
 * comment, the names it exports, and the way the whole map shrinks to fit its cap. The first two
 * are tables of small texts with the expected result. The others build large or repetitive input,
 * to pin the limits on time and length and the order in which details are given up.
 */
import { expect, test } from 'vitest'
import { exportsOf } from './exportsOf'
import { purposeOf } from './purposeOf'
import { renderMap } from './renderMap'

// Whether a comment speaks of the file depends on what surrounds it: after an import, one right
// above a declaration gives nothing, but a blank line between them makes it count. In the last
// row, 40 words are cut to 30, and the comma before the ellipsis goes.
test.each([
  [
    'a.ts',
    '/** Reads config.json and writes it. Then more. */\nconst a = 1',
    'Reads config.json and writes it.',
  ],
  ['a.ts', "import {\n  a,\n} from 'a'\n/** Of the function. */\nconst b = 1", ''],
  ['a.ts', "'use strict'\nimport {\n  a,\n} from 'a'\n// Of the\n// file\n\nconst b = 1", 'Of the file'],
  ['a.js', '\uFEFF#!/bin/node\n/*!\n * eslint-disable\n * ====== Menu ======\n * @license MIT\n */', 'Menu'],
  ['a.py', '"""Sends the mail.\r\n\r\nMore."""\r\nimport os', 'Sends the mail.'],
  ['a.sql', '-- All orders\nselect 1', 'All orders'],
  ['a.html', '<!DOCTYPE html>\n<!-- The shop -->\n\n<p>', 'The shop'],
  ['a.c', '#include <stdio.h>\n', ''],
  ['a.c', '/* Keeps the keys.\n * Copyright (c) 2009, Ann\n * All rights reserved. */', 'Keeps the keys.'],
  [
    'a.c',
    '/*\n * Copyright (c) 2009, Ann\n *\n * Redistribution is permitted.\n */\n\n/* Keeps the keys. */\n\nint a;',
    'Keeps the keys.',
  ],
  ['a.go', '// Copyright 2009 Ann. All rights reserved.\n// Use is governed by a licence.\n\npackage a', ''],
  ['a.py', '# SPDX-License-Identifier: MIT\n\n# Reads licence files.\n\nimport os', 'Reads licence files.'],
  ['a.sh', `# ${'word, '.repeat(40)}`, `${'word, '.repeat(29)}word…`],
])('the purpose of %s with %j', (file, text, purpose) => expect(purposeOf(text, file)).toBe(purpose))

// Names are expected in the order of the text, whichever pattern finds them. The last two rows
// hide exports in a template and a comment, next to quotes and slashes that could mislead the
// blanking.
test.each([
  [
    "export const f = async (x) => x\nexport { a as b, type C }\nexport * from './x'\nexport default {",
    'f(), b, C, * from "./x", default',
  ],
  ['export const f: () => void = <T>(a = g()): T => a\nexport const n = (1 + 2) * 3', 'f(), n'],
  ['export const { a, b: c, d = 1, ...e } = x\nexport let [f] = y', 'a, c, d, e, f'],
  ['export default async function () {}\nexport function* g() {}\nexport const enum E {}', 'default, g(), E'],
  ["export type { A as B } from 'a'\nexport * as all from 'a'\nexport abstract class K {}", 'B, all, K'],
  ['module.exports = { a, b: 1, async c() {} }\nexports.d = 1', 'a, b, c, d'],
  ['const t = `\nexport const no = ${{ a: `}` }.a}\nexport let no2`\nexport let yes', 'yes'],
  ["const r = /[/`]'/, half = a / 2 // `\n/*\nexport let no\n*/\nexport let yes", 'yes'],
])('the exports of %j', (text, names) => expect(exportsOf(text).join(', ')).toBe(names))

test('no file holds the app up or floods the map', () => {
  // CPU time, unlike the clock, doesn't grow while other processes hold the machine. It comes in
  // microseconds, so the limit is two seconds for all three texts together.
  const started = process.cpuUsage()
  for (const line of ['export {\n', 'export const {\n', 'module.exports = {\n'])
    exportsOf(line.repeat(50_000))
  expect(process.cpuUsage(started).user / 1000).toBeLessThan(2000)
  const endless = 'a'.repeat(100_000)
  expect(purposeOf(`// ${endless}`, 'a.ts')).toHaveLength(400)
  // A name beyond 200 characters is dropped whole, not cut, and the export after it is still
  // found.
  expect(exportsOf(`export let ${endless}\nexport let b`)).toEqual(['b'])
})

test('a map that is too long gets coarser: tests first, then purposes, then what exports least', () => {
  const purpose = 'one two three four five six seven eight nine ten eleven twelve, thirteen'
  const files = {
    'src/a.ts': ['a()', 'B'],
    'src/tests/e2e/a.ts': [],
    'src/tests/unit/b.ts': [],
    'top.sh': [],
  }
  const entries = new Map(Object.entries(files).map(([path, exports]) => [path, { purpose, exports }]))
  // Caps run from 120 words down to 1. The set drops repeated maps and keeps the order of
  // insertion, so the maps go from finest to coarsest.
  const maps = new Set(Array.from({ length: 120 }, (_, less) => renderMap(entries, 120 - less)))
  // The first two paragraphs are the fixed head, the same in every map.
  const [whole, ...coarser] = [...maps].map(map => map.trimEnd().split('\n\n').slice(2).join(' '))
  expect(whole).toContain(
    `## (root) - top.sh — ${purpose} ## src - a.ts — ${purpose} → a(), B ## src/tests/e2e - a.ts`,
  )
  // Four steps come before these: both test folders lose their purposes, then their names. Next
  // they merge into one line, and only then is the 13-word purpose cut to 12.
  expect(coarser.slice(4, 6)).toEqual([
    expect.stringMatching(/thirteen → a\(\), B ## src\/tests\/\*\* \(2 files\)$/),
    expect.stringContaining('eleven twelve… →'),
  ])
  // The root exports nothing and `src` exports two names, so the root is reduced first at each
  // stage.
  expect(coarser.slice(-5)).toEqual([
    expect.stringMatching(/^## \(root\) \(files only\) top.sh ## src - a.ts — .* eight… →/),
    '## (root) (files only) top.sh ## src (files only) a.ts ## src/tests/** (2 files)',
    '## (root) (1 file) ## src (files only) a.ts ## src/tests/** (2 files)',
    '## (root) (1 file) ## src (1 file) ## src/tests/** (2 files)',
    '## (root) (1 file) ## src/** (3 files)',
  ])
  const home = Array.from({ length: 2000 }, (_, at) => [`code/${at}/a.c`, { purpose, exports: [] }] as const)
  expect(renderMap(new Map(home))).toMatch(/alone\.\n\n## code\/\*\* \(2000 files\)\n$/)
})

test('many small projects that look alike are one line before any source loses its exports', () => {
  // Two of the three files in each case have the same names everywhere: 800 of 1,200, more than
  // the half that makes projects look alike.
  const examples = Array.from({ length: 400 }, (_, at) =>
    ['app/page.tsx', 'app/layout.tsx', `${at}.ts`].map(file => `apps/case-${at}/${file}`),
  ).flat()
  // Fifteen folders of ten files would be enough projects, but no file name occurs twice, so they
  // aren't taken for examples.
  const sources = Array.from({ length: 150 }, (_, at) => `core/part${at % 15}/file${at}.ts`)
  const entries = (paths: readonly string[], exports: readonly string[]) =>
    paths.map(path => [path, { purpose: 'Does its part of the work.', exports }] as const)
  const map = renderMap(
    new Map([...entries(examples, ['default']), ...entries(sources, ['makePart()', 'Part'])]),
  )
  expect(map).toContain('## apps/** (1200 files)\n\n## core/part0\n\n- file0.ts — Does its part')
  expect(map.match(/makePart\(\)/g)).toHaveLength(150)
  // What 4,000 words of plain text take.
  expect(
    renderMap(new Map(entries(sources.concat(examples.map(path => `core/${path}x`)), ['a']))),
  ).toHaveProperty(
    'length',
    expect.toSatisfy((length: number) => length <= 24_000),
  )
})
