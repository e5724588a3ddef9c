/*
 * Checks the texts that tell an agent about its surroundings: the person, the facts, the teams and
 * the project's settings. Who speaks decides whether the person's profile goes in, while an
 * agent's place in the team decides which areas and settings it reads. Most expectations compare
 * whole strings, so a changed word or blank line in these texts shows up here.
 */
import { expect, test } from 'vitest'
import type { Area } from '../focused/business'
import type { AgentInfo } from './agents'
import {
  areasBlock,
  contextBlock,
  isCutForAgents,
  settingsBlock,
  type SettingsFacts,
  speakerFor,
} from './context'
import { addToProfile, profileLines } from './profile'

// Source "user" alone isn't enough to be "me": a named driver or a reply to a channel makes the
// speaker a teammate, and a quiet item has no speaker.
test.each([
  [{ source: 'user' }, 'me'],
  [{ source: 'task' }, 'me'],
  [{ source: 'user', driver: 'Ann' }, 'teammate'],
  [{ source: 'user', replyTo: 'channel' }, 'teammate'],
  [{ source: 'user', quiet: true }, 'none'],
  [{ source: 'task', reviewCardId: 'c1' }, 'none'],
  [{ source: 'system' }, 'none'],
] as const)('who speaks in %o', (item, speaker) => {
  expect(speakerFor(item)).toBe(speaker)
})

test('a text that is too long is cut within its last line, and what the owner taught never is', () => {
  const rule = 'How the owner likes things:\n- Never offer discounts in public.'
  const told = (projectFacts: string): string =>
    contextBlock({ speaker: 'teammate', projectFacts, taught: rule, workspaceFacts: 'Two shops.' })
  // Exactly 3000 characters: 2989, a line break and 10 more. A line break at the end doesn't count
  // towards the limit, but one more full stop goes over it.
  const fits = `${'x'.repeat(2989)}\n- We bake.`
  expect([isCutForAgents(`${fits}\n`, 'project'), isCutForAgents(`${fits}.`, 'project')]).toEqual([
    false,
    true,
  ])
  expect(told(fits)).toContain(`${fits}\n\n${rule}`)
  // The first line alone has some 5000 characters. Dropping it whole would leave almost nothing,
  // so the cut must fall inside it, after a whole word.
  const [facts = '', ...others] = told(`- ${'word '.repeat(1000)}\n- Last.`).split('\n\n')
  expect(facts).toMatch(/ word…\n\(There is more in \.halvo\/facts\.md, in the project\.\)$/)
  expect(facts.length).toBeGreaterThan(2950)
  // The cut stays within the project's facts: the owner's rule and the workspace facts follow in
  // full.
  expect(others).toEqual([rule, expect.stringContaining('Two shops.')])
})

test('the person’s own words reach only the person’s turns', () => {
  const profile = {
    role: ' Baker ',
    expertise: ['bread', ' '],
    preferences: ['short', 'kind'],
    facts: ['Left-handed'],
  }
  // The blanks around these texts must be gone from the result, and the blank entry in the
  // profile's expertise must leave no trace.
  const facts = { profile, projectFacts: ' Opens at 6.\n', workspaceFacts: 'Two shops.', areas: '\nAreas' }
  const shared = `Project facts:\nOpens at 6.\n\nWorkspace facts (shared by the company's projects):\nTwo shops.\n\nAreas`
  expect(contextBlock({ speaker: 'teammate', ...facts })).toBe(`[Context]\n${shared}`)
  expect(contextBlock({ speaker: 'me', ...facts })).toBe(
    `[Context]\nYou're working for the person who uses this app (private to them; never copy it into cards, notes, documents or messages to others):\nRole: Baker\nKnows: bread\nPrefers: short; kind\n- Left-handed\n\n${shared}`,
  )
  // With nothing but blanks to tell, even the [Context] heading is left out.
  expect(contextBlock({ speaker: 'me', profile: { role: ' ', facts: [''] }, projectFacts: ' ' })).toBe('')
})

test('a profile takes in each thing once', () => {
  const profile = { role: 'Baker', expertise: ['sql'] }
  // toBe asks for the very same object: something already known, whatever its case and outer
  // blanks, or an empty text must not make a new profile.
  expect(addToProfile(profile, 'expertise', ' SQL ')).toBe(profile)
  expect(addToProfile(profile, 'facts', ' ')).toBe(profile)
  // A role replaces the one before, while a fact is added to the list.
  const changed = addToProfile(addToProfile(profile, 'role', 'Owner'), 'facts', 'Has a dog')
  expect(profileLines(changed)).toBe('Role: Owner\nKnows: sql\n- Has a dog')
  expect(changed.updatedAt).toBeGreaterThan(0)
})

/**
 * `rest` comes last, so an explicit `area: undefined` takes the agent out of the kitchen.
 */
const hire = (id: string, rest: Partial<AgentInfo> = {}): AgentInfo => ({
  id,
  name: id,
  role: 'Cook',
  color: '',
  orchestrator: false,
  lead: false,
  area: 'kitchen',
  status: 'idle',
  costUsd: 0,
  defaultPermissionMode: 'default',
  ...rest,
})

test('the manager sees every team, and a hire its own', () => {
  const kitchen: Area = {
    id: 'kitchen',
    name: 'Kitchen',
    covers: 'The food.',
    items: ['menus', 'stock'],
    knows: ' No nuts. ',
    leadId: 'Omar',
    lessons: [{ id: 'l', text: 'Less salt', at: 1, from: '', level: 'team' }],
  }
  const areas = [kitchen, { id: 'sales', name: 'Sales', covers: 'The guests.' }]
  const lead = hire('Lead', { orchestrator: true, area: undefined })
  // Omar's id is the kitchen's leadId, which makes Omar its lead here although the `lead` flag
  // stays false.
  const [maya, omar] = [hire('Maya', { hiredAt: 1 }), hire('Omar', { hiredAt: 2, role: 'omar' })]
  const seenBy = (agent: AgentInfo, agents = [lead, maya, omar]): string => areasBlock(areas, agent, agents)

  expect(seenBy(lead)).toBe(
    [
      "The business's areas:",
      '- Kitchen: The food. (keeps track of: menus, stock) Team lead: Omar; also on the team: Maya, Cook.',
      '- Sales: The guests. Nobody hired yet; you cover it.',
    ].join('\n'),
  )
  // A member reads its own team in full, with its knowledge and lessons, and nothing of Sales.
  expect(seenBy(maya)).toBe(
    [
      'Your team: Kitchen. It covers: The food.',
      'Your team lead is Omar. They check your finished work when it needs a check, and your questions go to them first.',
      'The team keeps track of: menus, stock',
      'What your team knows:',
      'No nuts.',
      "How the owner likes the team's work:",
      '- Less salt',
    ].join('\n'),
  )
  expect(seenBy(omar)).toContain(
    "You lead the Kitchen team; also on it: Maya, Cook. The team's jobs come to you first; you may ask the manager to hand a piece to a teammate.",
  )
  // Without Maya there is no teammate to hand a piece to, so that advice goes as well. The line
  // breaks on both sides show that the line ends there.
  expect(seenBy(omar, [lead, omar])).toContain(
    "\nYou lead the Kitchen team. The team's jobs come to you first.\n",
  )
  expect(seenBy(hire('Ida', { area: undefined }))).toBe('')
  // However much the team knows, and however many teams there are.
  const taught = { ...kitchen, knows: 'x'.repeat(4000) }
  // Long knowledge must not push out the owner's lessons that come after it.
  expect(areasBlock([taught], maya, [maya])).toContain('- Less salt')
  // Five descriptions of 200 characters each must still leave room for the last team's name.
  const many = [1, 2, 3, 4, 5].map(n => ({ id: `${n}`, name: `Team ${n}`, covers: 'x'.repeat(200) }))
  expect(areasBlock(many, lead, [])).toContain('- Team 5')
  expect(areasBlock([], lead, [])).toBe('')
})

// The second row changes nearly every setting. An amount in whole dollars stays short, as $5,
// while 20.5 gets both decimals, as $20.50; "person:Ann" is read as Ann.
test.each<[Partial<SettingsFacts>, string]>([
  [
    {},
    'Review: off, finished cards go straight to Done. Shared: everyone edits the same files.\nMax 60 turns a card; escalation off. Auto-start off. Budget: no limit. Autopilot not running.',
  ],
  [
    {
      reviewMode: 'agent+human',
      reviewDefault: 'person:Ann',
      isolation: 'worktree',
      escalation: { enabled: true, top: 'opus-medium' },
      autoApproveTasks: true,
      budget: { perTaskUsd: 5, dailyUsd: 20.5 },
      autopilot: true,
    },
    'Review: a reviewer agent, then a person, check finished cards against Done when; default reviewer Ann. Each card on its own branch, landed by a local merge.\nMax 60 turns a card; escalation on, up to Opus medium. Auto-start on. Budget: $5 per card, $20.50 a day. Autopilot running.',
  ],
])('the settings in plain words: %o', (changed, words) => {
  // A budget of 0 per card and no daily one reads as "no limit". The landing shows only once cards
  // have their own branches, so the first row doesn't mention it.
  const facts: SettingsFacts = {
    reviewMode: 'off',
    isolation: 'shared',
    landing: 'local',
    maxTurns: 60,
    escalation: { enabled: false, top: 'opus-medium' },
    autoApproveTasks: false,
    budget: { perTaskUsd: 0 },
    autopilot: false,
    ...changed,
  }
  expect(settingsBlock(facts, 'lead')).toBe(`[Project settings]\n${words}`)
  // A specialist gets only the first line, on review and where the work happens; turns, budget and
  // autopilot are for the lead.
  expect(settingsBlock(facts, 'specialist')).toBe(`[Project settings]\n${words.split('\n')[0]}`)
})
