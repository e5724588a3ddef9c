/*
 * Puts the channels of agent files to the test through the same handler table the app answers
 * with, on a real project folder in a temporary place. Before a test, one project is opened and
 * Ada is hired, so the team starts as Lead, IT and Ada. A test then changes the team through
 * `ask`, or changes the files behind its back, and compares the office's agents with what the
 * files say. The project list, the open offices and the view are shared state of the engine, which
 * is why they are set anew before a test and the office is disposed of after it.
 */
import { rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { beforeEach, expect, test } from 'vitest'
import { temporaryFolder } from '../../../test/kit/project'
import { ADVANCED_ONLY_NOTICE } from '../../shared/app/view'
import type { AgentPatch } from '../../shared/channels/agents'
import { setUserDataFolder } from '../../shell/folders'
import { readAgentFiles, teamDir } from '../agents/agentFiles'
import { openOffice } from '../app/projects/openOffice'
import { app, offices } from '../app/state'
import { setAppView } from '../basics/appView'
import { registerAgentFiles } from './agentFiles'
import { handlers } from './channels'

registerAgentFiles()

let folder: string

beforeEach(async () => {
  setUserDataFolder(await temporaryFolder())
  // Tests below switch to the developer view, and the view would otherwise carry over into the
  // next one.
  setAppView('simple')
  folder = await temporaryFolder()
  app.projects = [{ id: 'shop', name: 'Shop', folder }]
  for (const project of app.projects) openOffice(project)
  ask('team:add', { name: 'Ada', role: 'Engineer', instructions: 'Build.' })
  // Vitest runs a function returned from `beforeEach` as the cleanup after the test.
  return () => offices.get('shop')?.dispose()
})

const ask = (channel: string, ...args: unknown[]) => handlers.request(channel, ['shop', ...args])

const teamNow = () => [...(offices.get('shop')?.agents.values() ?? [])].map(({ info }) => info.name)

test('the team follows its files', () => {
  expect(teamNow()).toEqual(['Lead', 'IT', 'Ada'])
  ask('team:update', 'ada', { name: 'Bo' })
  expect(teamNow()).toEqual(['Lead', 'IT', 'Bo'])
  expect(ask('team:files')).toEqual(readAgentFiles(folder))
  // The office has not heard of this file, as nothing was reloaded. Deleting works from the file
  // alone, and the reload further down would bring in a fourth agent if the file were still there.
  writeFileSync(join(teamDir(folder), 'new.md'), 'Hello')
  ask('team:delete', 'new')
  ask('team:delete', 'ada')
  ask('team:reload')
  expect(teamNow()).toEqual(['Lead', 'IT'])
})

test('of two leads one can go, and so can an agent that only ends its work because its file is gone', () => {
  const path = (id: string) => join(teamDir(folder), `${id}.md`)
  writeFileSync(path('boss'), '---\nname: Boss\norchestrator: true\n---\n')
  ask('team:reload')
  const office = offices.get('shop') ?? expect.unreachable()
  // Which of the two leads the office goes by is left open here: the other one is deleted, and
  // four agents become three.
  ask('team:delete', office.leadId === 'boss' ? 'lead' : 'boss')
  expect(teamNow()).toHaveLength(3)
  expect(() => ask('team:delete', office.leadId)).toThrow("The main lead can't be deleted.")

  // Waiting work keeps Ada in the team after her file is gone. Deleting her must then skip the
  // search for a file, which would throw.
  office.mustGet('ada').queue.push({ prompt: 'Hello', source: 'user' })
  rmSync(path('ada'))
  office.takeInTeam()
  expect(teamNow()).toContain('Ada')
  ask('team:delete', 'ada')
  expect(teamNow()).not.toContain('Ada')
})

test('the Focused view leaves instructions, models and modes alone', () => {
  // An empty model counts as a change too, and a harmless name does not carry a mode through with
  // it.
  const patches: AgentPatch[] = [{ instructions: 'x' }, { model: '' }, { name: 'Bo', permissionMode: 'plan' }]
  for (const patch of patches) {
    setAppView('simple')
    expect(() => ask('team:update', 'ada', patch)).toThrow(ADVANCED_ONLY_NOTICE)
    setAppView('developer')
    ask('team:update', 'ada', patch)
  }
  // All three patches end up in one file: the last leaves the instructions of the first as they
  // were.
  expect(readAgentFiles(folder)[0]).toMatchObject({ name: 'Bo', instructions: 'x', permissionMode: 'plan' })
})

test.each([
  ['lead', "The main lead can't be deleted."],
  ['it', "IT can't be let go."],
  ['gone', 'No agent file for gone'],
])('the agent "%s" stays', (id, message) => {
  // The refusal comes before the agent is stopped or a file is touched, so the three are still
  // there.
  expect(() => ask('team:delete', id)).toThrow(message)
  expect(teamNow()).toHaveLength(3)
})

test('the lead’s chat names a file that can’t be read, once until it is mended', async () => {
  const file = join(teamDir(folder), 'broken.md')
  const notes = () =>
    [...(offices.get('shop')?.messages.get('lead') ?? [])].filter(({ kind }) => kind === 'note').length
  // Broken twice gives one note, mending adds none, and breaking it again gives the second.
  for (const [text, told] of [
    ['a: b: c', 1],
    ['a: b: c', 1],
    ['a: b', 1],
    ['a: b: c', 2],
  ] as const) {
    writeFileSync(file, `---\n${text}\n---\n`)
    ask('team:reload')
    // Lets what the reload left in the microtask queue run before the notes are counted.
    await Promise.resolve()
    expect(notes()).toBe(told)
  }
})

test("an area note is the Advanced view's to change, and only an agent has one", () => {
  expect(() => ask('agent:area-note:set', 'ada', 'The kitchen.')).toThrow(ADVANCED_ONLY_NOTICE)
  setAppView('developer')
  ask('agent:area-note:set', 'ada', 'The kitchen.')
  const path = join('.halvo', 'area-notes', 'ada.md')
  expect(ask('agent:area-note:get', 'ada')).toEqual({ text: 'The kitchen.', draft: false, path })
  // A note of nothing but spaces reads back as empty.
  ask('agent:area-note:set', 'ada', ' ')
  expect(ask('agent:area-note:get', 'ada')).toEqual({ text: '', draft: false, path })
  expect(() => ask('agent:area-note:set', 'nobody', 'Hello')).toThrow('No agent file for nobody')
  // Reading asks for no agent file, so an unknown name gets an empty note, while an id that would
  // lead out of the folder is refused.
  expect(ask('agent:area-note:get', 'Café müller')).toMatchObject({ text: '' })
  expect(() => ask('agent:area-note:get', '../ada')).toThrow('Not an agent id: ../ada')
})
