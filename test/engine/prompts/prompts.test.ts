/*
 * Checks what an agent is told by way of its system prompt, the instruction files handed to it and
 * the request for its area note. The tests open an office on a temporary project and ask it
 * directly, with no model answering. Agent files, the reviewer's included, are put in place before
 * the office opens. The view is shared by the whole app, so a test that changes it goes through
 * `show`, which sets it back to simple at the end.
 */
import { expect, test, vi } from 'vitest'
import { NO_REVEAL } from '../../../src/main/agents/builtInPrompts'
import { addReviewer } from '../../../src/main/agents/newAgents'
import { setAppView } from '../../../src/main/basics/appView'
import type { Office } from '../../../src/main/office/office'
import type { View } from '../../../src/shared/app/view'
import { atEnd } from '../../kit/cleanup'
import { openOffice } from '../../kit/office'
import { temporaryProject } from '../../kit/project'

/**
 * The file name gives the id. Maya has neither `orchestrator` nor `lead`, so she gets the parts of
 * a specialist.
 */
const AGENTS = {
  '.halvo/agents/lead.md': '---\nname: Lead\norchestrator: true\n---\nBe the lead.\n',
  '.halvo/agents/cook.md': '---\nname: Cook\nlead: true\n---\nBe the cook.\n',
  '.halvo/agents/maya.md': '---\nname: Maya\nrole: Baker\n---\nBe the baker.\n',
}

function show(view: View): void {
  setAppView(view)
  atEnd(() => setAppView('simple'))
}

const promptOf = (office: Office, id: string, map?: boolean): string =>
  office.systemPromptFor(office.mustGet(id).config, map)

/**
 * Takes second-level headings alone: `### ` doesn't match, because the two signs and the space
 * must begin the line. A prompt without headings gives an empty list instead of null.
 */
const headings = (prompt: string): readonly string[] => prompt.match(/(?<=^## ).+/gm) ?? []

const BOARD = ['Board and notes', 'Mentioning files']
const LEAD = [
  'Your team',
  'When to delegate',
  "Who you're talking to",
  'Long requests',
  'Growing the team',
  ...BOARD,
]
const MANAGER = [
  "Who you're talking to",
  'Your first conversation',
  'Growing the team',
  "Checking a hire's work",
  'Connecting tools, accounts and tech trouble',
  'While you have no specialists',
  'Keeping the work moving',
  'Handing work to a hire',
]
const GUIDE = "The app you're in"
const HIRE = "Who you're working for"
const IT = ['Who you are', 'How you talk', 'How you connect things', 'Scope']
const SPECIALIST = ['Working with the lead', 'App tools', ...BOARD]

// The order counts as well, so moving a part within a prompt means changing these lists. The view
// works differently by role: in the developer view the lead loses the `MANAGER` parts, while the
// reviewer swaps its own two for those of a specialist.
test.each<[View, string, readonly string[]]>([
  ['simple', 'lead', [...LEAD, ...MANAGER, GUIDE]],
  ['developer', 'lead', [...LEAD, GUIDE]],
  ['simple', 'cook', ['Your name', 'How you work', 'Your team', ...BOARD, HIRE]],
  ['developer', 'cook', ['How you work', 'Your team', ...BOARD]],
  ['simple', 'maya', ['Your name', ...SPECIALIST, HIRE, 'Your area note']],
  ['developer', 'maya', [...SPECIALIST, 'Your area note']],
  ['simple', 'it', [...SPECIALIST, ...IT, 'Your area note']],
  ['simple', 'reviewer', ['Who you are', 'How you review']],
  ['developer', 'reviewer', [...SPECIALIST, 'Your area note']],
])('in the view "%s" the instructions of "%s" have their parts', async (view, id, expected) => {
  show(view)
  const project = await temporaryProject({ files: AGENTS })
  addReviewer(project.folder)
  const { office } = await openOffice(project)
  // The space and the line break around the text have to be trimmed, since the match below allows
  // exactly one blank line on either side.
  office.setSettings({ ...office.settings, instructions: ' Prices are in euros.\n' })
  const prompt = promptOf(office, id)
  expect(headings(prompt)).toEqual([...expected, 'Project instructions'])
  expect(prompt).toMatch(/:\n\nPrices are in euros\.\n\nDon't quote/)
  expect(prompt.endsWith(NO_REVEAL)).toBe(true)
  // The advice on claiming files comes with the board part, except for the lead, who has that part
  // without it.
  expect(prompt.includes('`claim_files` before')).toBe(expected.includes(BOARD[0] ?? '') && id !== 'lead')
  // Instructions of nothing but white space count as none, so their heading goes too. The prompt
  // therefore follows the settings of the moment.
  office.setSettings({ ...office.settings, instructions: ' \n' })
  expect(headings(promptOf(office, id))).toEqual(expected)
})

test.each([
  [['AGENTS.md'], 'AGENTS.md', undefined],
  [['CLAUDE.md'], undefined, 'CLAUDE.md'],
  [['AGENTS.md', 'CLAUDE.md'], undefined, undefined],
  [[], undefined, undefined],
])('with %o, an agent is given what its program does not read', async (files, onClaude, elsewhere) => {
  const text = 'x'.repeat(50_000)
  const project = await temporaryProject({
    files: { 'README.md': '', ...Object.fromEntries(files.map(name => [name, text])) },
  })
  const { office } = await openOffice(project)
  const { config } = office.mustGet('lead')
  const given = (name: string | undefined) => name && { name, text: text.slice(0, 20_000) }
  // Claude is handed `AGENTS.md` and Codex `CLAUDE.md`, cut to 20,000 of the 50,000 characters.
  // Where both files exist, neither is handed anything.
  expect(office.otherInstructions(config)).toEqual(given(onClaude))
  expect(office.otherInstructions({ ...config, runtime: 'codex' })).toEqual(given(elsewhere))
})

test('without a codebase map no area note is drafted, and another turn tries again', async () => {
  const { office } = await openOffice(await temporaryProject({ files: AGENTS }))
  const ask = vi.spyOn(office, 'areaNoteAsk')
  expect(office.ensureAreaNote(office.mustGet('maya'))).toBeUndefined()
  expect(ask).not.toHaveBeenCalled()
  // With the mark still unset, nothing claims that a draft was made, and a later turn is free to
  // try.
  expect(office.state.agents.get('maya')?.areaNoteDrafted).toBeUndefined()
})

test('an area note is drafted for the reviewer only where its instructions have one', async () => {
  const project = await temporaryProject({ files: { ...AGENTS, '.halvo/codemap.md': '- a.ts' } })
  addReviewer(project.folder)
  const { office } = await openOffice(project)
  const ask = vi.spyOn(office, 'areaNoteAsk').mockResolvedValue('')
  // The spy counts on through both rounds, so the view without a draft must come first: 0, then 1.
  // The other way round it would be 1 both times.
  for (const [view, calls] of [
    ['simple', 0],
    ['developer', 1],
  ] as const) {
    show(view)
    await office.ensureAreaNote(office.mustGet('reviewer'))
    expect(ask).toHaveBeenCalledTimes(calls)
  }
})
