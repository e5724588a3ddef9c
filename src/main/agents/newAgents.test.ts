/*
 * Hires agents into a new temporary project folder for each test and checks the ids, files and
 * icons that result. `hire` goes through `writeAgent` with a name and filler details, and `read`
 * fetches an agent's Markdown from the team's folder. Some cases first put a file or a note there,
 * since what is on disk changes what hiring does.
 */
import { mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { beforeEach, expect, test, vi } from 'vitest'
import { temporaryFolder } from '../../../test/kit/project'
import { writeAreaNote } from '../files/project/areaNotes'
import { teamDir } from './agentFiles'
import { iconFor } from './agentIcons'
import { loadTeam } from './loadTeam'
import { addReviewer, writeAgent } from './newAgents'

let folder: string
beforeEach(async () => {
  folder = await temporaryFolder()
})

const read = (id: string) => readFileSync(join(teamDir(folder), `${id}.md`), 'utf8')

const hire = (name: string) => writeAgent(folder, { name, role: 'Anything', instructions: 'x' })

test('writes what is known of a new agent', () => {
  // Both hires fall in the same frozen millisecond: the first takes 4000000000000 and the second
  // one more, which keeps their order.
  vi.useFakeTimers({ now: 4e12, toFake: ['Date'] })
  hire('First')
  const id = writeAgent(
    folder,
    { name: ' Web engineer ', role: ' Pages ', instructions: '\nBuild.\n', permissionMode: 'plan' },
    { lead: true, reportsTo: 'first', area: 'web' },
  )
  vi.useRealTimers()
  expect(id).toBe('web-engineer')
  // One agent's file is there already, so the second colour of the palette is used.
  expect(read(id)).toBe(`---
name: Web engineer
role: Pages
color: "#1f9e6e"
icon: preset:coder
lead: true
reportsTo: first
area: web
hiredAt: 4000000000001
permissionMode: plan
---
Build.
`)
})

test('every agent gets an id of its own', () => {
  const names = ['Designer', 'designer!', 'Designer', '…', '設計', 'Me', 'Constructor']
  // '…' and '設計' leave no slug and share the fallback `agent`; `me` is refused because cards call
  // the person that.
  expect(names.map(hire)).toEqual([
    'designer',
    'designer-2',
    'designer-3',
    'agent',
    'agent-2',
    'me-2',
    'constructor',
  ])
})

test('where others may hire too, an id ends in a code, but for the one reviewer', () => {
  const hireShared = (name: string) =>
    writeAgent(folder, { name, role: '', instructions: '' }, {}, true).replace(/-[\da-f]{4}$/, '-code')
  expect(['Mia', 'Reviewer', 'Reviewer'].map(hireShared)).toEqual(['mia-code', 'reviewer', 'reviewer-code'])
})

test('the app’s reviewer takes nobody’s place', () => {
  expect([addReviewer(folder), addReviewer(folder)]).toEqual([true, false])
  expect(read('reviewer')).toContain('builtIn: true')
})

test('nothing is written where the project is gone', () => {
  rmSync(folder, { recursive: true })
  expect(() => hire('Ada')).toThrow(`There is no folder at ${folder}.`)
  expect(() => readdirSync(folder)).toThrow('ENOENT')
})

// "Contest" holds "test", "Builder" holds "ui" and "Shipment" holds "pm", yet letters inside a
// longer word must not choose an icon.
test.each([
  ['Tester Finds bugs', 'qa'],
  ['Contest host', undefined],
  ['Copywriter Product copy and docs', 'writer'],
  ['Frontend engineer UI, components, styling and accessibility', 'designer'],
  ['Builder of things', undefined],
  ['ML person', 'data'],
  ['PM', 'manager'],
  ['Shipment planning', undefined],
  ['Runner CI/CD', 'ops'],
  ['Web engineer', 'coder'],
])('the icon for "%s"', (text, icon) => {
  expect(iconFor(text)).toBe(icon && `preset:${icon}`)
})

test('whoever leads without saying so stays the lead when somebody joins', () => {
  const rita = join(teamDir(folder), 'rita.md')
  mkdirSync(teamDir(folder), { recursive: true })
  // Nothing here marks Rita as lead, so `writeAgent` has to mark her before it writes Ada's file,
  // which comes first by name.
  writeFileSync(rita, '---\nname: Rita\n---\n')
  hire('Ada')
  expect(loadTeam(folder, 'Shop').agents[0]?.id).toBe('rita')
})

test('gives nobody the note of somebody who left on another computer', () => {
  // No `pia.md` exists; the note alone makes the id taken.
  writeAreaNote(join(folder, '.halvo'), 'pia', 'The oven is hot.')
  expect(hire('Pia')).toBe('pia-2')
})
