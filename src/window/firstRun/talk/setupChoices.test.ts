/*
 * Checks which cards setupChoices makes of a proposal, and in what order. Each row turns the cards
 * into key, title, first line and option, so a row fails on a card too many as well as on a wrong
 * option.
 */
import { expect, test } from 'vitest'
import type { Proposal, ProposedArea } from '../../../shared/agents/proposals'
import { hireLine, setupChoices } from './setupChoices'

/**
 * Without a name the hire is left out altogether, which makes the area one that the manager
 * handles.
 */
const area = (name: string, hire?: string): ProposedArea => ({
  name,
  covers: '',
  ...(hire && { hire: { name: hire, role: 'Helper', instructions: '' } }),
})

/**
 * The given fields come last and win. Areas are missing unless a row sets them, so rows with
 * options alone also cover the empty default.
 */
const setup = (fields: Partial<Proposal>): Proposal => ({
  id: 'p',
  kind: 'setup',
  status: 'proposed',
  createdAt: 1,
  fromId: 'lead',
  agent: { name: 'Setup', role: '', instructions: '' },
  members: [],
  ...fields,
})

/**
 * The four lists differ in hires per team: none of 2, 1 of 2, 2 of 3, and 3 of 3. Only the last
 * can be titled "A full team".
 */
const TEAMS = [area('Bookings'), area('Books')]
const ONE = [area('Bookings', 'Iris'), area('Books')]
const TWO = [area('Bookings', 'Iris'), area('Books', 'Theo'), area('Shop')]
const ALL = [area('Bookings', 'Iris'), area('Books', 'Theo'), area('Shop', 'Maya')]

// In the row with a full team offered twice, the options after the first have 2, 3 and 3 hires.
// The first 3 wins, at place 1 of those, which is option 2 of the whole list. In the last row
// "Larger" has 2 hires for 3 teams, so it keeps its label.
test.each<[string, Partial<Proposal>, readonly (readonly unknown[])[]]>([
  [
    'no hires, one setup',
    { areas: TEAMS },
    [
      [
        'suggested',
        'Just a manager',
        'Your manager does everything and tells you when a hire would help.',
        undefined,
      ],
    ],
  ],
  [
    'no hires, among options',
    {
      areas: TEAMS,
      options: [
        { label: 'Suggested', areas: TEAMS },
        { label: 'Same', areas: TEAMS },
      ],
    },
    [
      [
        'suggested',
        'Just a manager',
        'Your manager does everything and tells you when a hire would help.',
        0,
      ],
    ],
  ],
  [
    'one hire',
    { areas: ONE },
    [
      ['manager', 'Just a manager', 'Your manager does everything and tells you when a hire would help.', -1],
      ['suggested', 'Manager and one hire', 'Iris for Bookings.', undefined],
    ],
  ],
  [
    'two hires, and a full team that is offered twice',
    {
      options: [
        { label: 'Suggested', areas: TWO },
        { label: 'As many', areas: TWO },
        { label: 'All', areas: ALL },
        { label: 'Later', areas: ALL },
      ],
    },
    [
      ['manager', 'Just a manager', 'Your manager does everything and tells you when a hire would help.', -1],
      ['suggested', 'Manager and 2 hires', 'Iris for Bookings, and 1 more.', 0],
      ['full', 'A full team', 'One hire for each team.', 2],
    ],
  ],
  [
    'names of its own',
    {
      options: [
        { label: 'Small', areas: ONE },
        { label: 'Larger', areas: TWO },
      ],
    },
    [
      ['manager', 'Just a manager', 'Your manager does everything and tells you when a hire would help.', -1],
      ['suggested', 'Small', 'Iris for Bookings.', 0],
      ['full', 'Larger', 'Iris for Bookings, and 1 more.', 1],
    ],
  ],
])('the cards for %s', (_, fields, cards) =>
  expect(
    setupChoices(setup(fields)).map(({ key, title, lines, option }) => [key, title, lines[0], option]),
  ).toEqual(cards),
)

test('the manager alone hires nobody', () => {
  // If there were no first card, this would be undefined and fail too.
  expect(setupChoices(setup({ areas: ONE }))[0]?.areas.every(({ hire }) => !hire)).toBe(true)
  expect(hireLine([area('Bookings', 'Maya'), area('Books', 'Bo'), area('Shop', 'Al')])).toBe(
    'Maya for Bookings, and 2 more.',
  )
})
