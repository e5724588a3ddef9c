/*
 * Checks the sentences, the summary and the warnings that describeSettings makes. The tests go
 * through one helper, which lays a test's changes over the default settings and adds the same team
 * and a git project based on main, so that each test names just what it is about.
 */
import { expect, test } from 'vitest'
import { settingsFrom } from '../../main/files/project/projectSettings'
import { describeSettings, type Surroundings } from './describeSettings'
import type { ProjectSettings } from './projectSettings'
import type { View } from './view'

const SETTINGS = settingsFrom({})

/**
 * Ben is the one to fall back on as reviewer: Juno is the orchestrator, and "Previews" has no word
 * that starts with "review".
 */
const TEAM = [
  { id: 'lead', name: 'Juno', role: 'Reviews plans', orchestrator: true },
  { id: 'ada', name: 'Ada', role: 'Previews', orchestrator: false },
  { id: 'ben', name: 'Ben', role: 'Code review', orchestrator: false },
]

/**
 * The changes replace whole fields, so a test that sets one cap has to give the full budget.
 */
const described = (
  changes: Partial<ProjectSettings>,
  view: View = 'developer',
  around: Partial<Surroundings> = {},
) => describeSettings({ ...SETTINGS, ...changes }, TEAM, view, { git: true, base: 'main', ...around })

test('the summary has the first five topics, and only the Advanced view the seventh', () => {
  // Models are the sixth topic and have no part in the summary.
  expect(described({}).summary).toBe('Lead + 2 · Shared folder · No review · Auto-start off · $5/card')
  expect([described({}).lines.length, described({}, 'simple').lines.length]).toEqual([7, 6])
})

// Each row has the changes, the view and one line to expect. "agent:gone" is on nobody's id, so
// that row falls back to Ben.
test.each<[Partial<ProjectSettings>, View, string]>([
  [{}, 'developer', 'Lead + 2 specialists: Ada, Ben.'],
  [
    {},
    'developer',
    'By difficulty: light Sonnet medium, standard Sonnet high, hard Opus medium. A struggling card climbs up to 2 steps, no higher than Opus medium.',
  ],
  [
    { isolation: 'worktree', workBranch: 'dev', landing: 'pr' },
    'developer',
    'Each card on its own branch, landing on dev (as a pull request). Main only changes when you Promote.',
  ],
  [
    { isolation: 'worktree', workBranch: 'main', landing: 'local' },
    'developer',
    'Each card on its own branch, landing on main (merged here).',
  ],
  [
    { reviewMode: 'agent', reviewDefault: 'agent:gone' },
    'developer',
    'Ben reviews every card before it lands (reviewMode: agent).',
  ],
  [
    { reviewMode: 'agent+human', reviewDefault: 'person:Kim' },
    'simple',
    'Kim reviews every card, then it waits for your OK before it lands.',
  ],
  [
    { budget: { perTaskUsd: 5, dailyUsd: 20 } },
    'developer',
    'Up to $5 per card and $20 a day. Uses your API key.',
  ],
  [
    { budget: { perTaskUsd: 2.5, dailyUsd: 0 } },
    'simple',
    'Up to $2.50 per card, with no daily limit. Uses your API key.',
  ],
  [
    { defaults: { model: 'opus', effort: 'high' } },
    'simple',
    'Every card uses the smartest setting, and moves up only when it struggles.',
  ],
  [
    { defaults: { model: 'other' }, escalation: { enabled: false, top: 'haiku' } },
    'simple',
    'Every card uses a custom setting.',
  ],
])('%j reads in the %s view: %s', (changes, view, text) => {
  // toContain compares whole entries of the list, so a line has to match to the last character.
  // The billing given here is why the limits end with the API key.
  expect(described(changes, view, { billing: { kind: 'apiKey' } }).lines.map(line => line.text)).toContain(
    text,
  )
})

test('no cap is promised while unlimited usage is on', () => {
  const budget = { perTaskUsd: 5, dailyUsd: 10 }
  const { lines, warnings, summary } = described({ budget, autopilotNeeds: 'decide' }, 'developer', {
    unlimited: true,
  })
  expect(lines.find(({ id }) => id === 'limits')?.text).toMatch(/ Turn it off in the profile menu\.$/)
  expect(summary).toMatch(/ · No caps$/)
  // The daily cap of 10 doesn't prevent the second warning, since unlimited usage switches it off.
  expect(warnings).toHaveLength(2)
})

test('Autopilot is warned of only where it may really decide', () => {
  expect(described({ autopilotNeeds: 'decide' }).warnings).toHaveLength(2)
  // Both risks are still in the settings, but Autopilot has to ask.
  expect(described({ autopilotNeeds: 'decide' }, 'developer', { askOnly: true }).warnings).toEqual([])
})
