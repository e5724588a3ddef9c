/*
 * Checks the logic behind the Focused view's teams: which ids a setup's teams get, who would be on
 * them, how the owner is welcomed, what connections are called and when the manager suggests a
 * team. The tests pass plain objects in and compare what comes back, and they share no state. The
 * last one feeds each hint back into the ideas until none is left.
 */
import { expect, test } from 'vitest'
import { DAY } from '../basics/durations'
import { areasOf, staffOfSetup } from './areas'
import { friendlyToolName, toolsFromMcpJson } from './connectedTools'
import { countJob, putOff, teamHint, type TeamIdeas } from './teamIdeas'
import { welcomeLine } from './welcome'

// In the second row " sales " claims the id "sales" by name before new ids are made, so "Sales!"
// gets "sales-2" although it comes first. Names in Cyrillic make "area", and an id of that kind is
// passed over if a current team or a hire's file has it: with "area" and "area-2" known, the new
// team gets "area-3".
test.each<[readonly string[], Record<string, string>, readonly string[], readonly string[]]>([
  [['Sales & marketing', 'Sales', 'Sales!'], {}, [], ['sales-marketing', 'sales', 'sales-2']],
  [['Sales!', ' sales '], { sales: 'Sales' }, [], ['sales-2', 'sales']],
  [['Закупки', 'ПРОДАЖИ', 'Учёт'], { area: 'Продажи', 'area-2': 'Учёт' }, [], ['area-3', 'area', 'area-2']],
  [['Закупки'], { area: 'Продажи' }, ['area-2'], ['area-3']],
])('the teams %o after %o, with hires in %o, get the ids %o', (names, before, hiredInto, ids) => {
  const current = Object.entries(before).map(([id, name]) => ({ id, name, covers: '' }))
  // An empty "covers" matches no team, so these rows depend on names alone.
  const proposed = names.map(name => ({ name, covers: '' }))
  expect(areasOf(proposed, current, hiredInto).map(({ id }) => id)).toEqual(ids)
})

test('a team that gets another name stays the same team', () => {
  const [shop, sales] = [
    { id: 'shop', name: 'Shop', covers: 'The counter.' },
    { id: 'sales', name: 'Sales', covers: 'Finding customers.', leadId: 'maya' },
  ]
  const renamed = { name: 'Outreach', covers: sales.covers }
  // No current team is called Outreach, so the second pass finds Sales by what it covers and keeps
  // its id and lead. The result follows the proposed order, not the current one.
  expect(areasOf([renamed, shop], [shop, sales], ['sales'])).toEqual([{ ...sales, ...renamed }, shop])
})

test('a setup names whom each team would have, also those who would come from another', () => {
  const [shop, sales] = [
    { id: 'shop', name: 'Shop', covers: 'The counter.' },
    { id: 'sales', name: 'Sales', covers: 'Finding customers.' },
  ]
  const hires = Object.entries({ Maya: 'sales', Theo: 'sales', Ines: 'shop' }).map(([name, area]) => {
    return { id: name.toLowerCase(), name, area, orchestrator: false, lead: false }
  })
  const omar = { name: 'Omar', role: '', instructions: '' }
  const proposed = [
    { name: 'Outreach', covers: sales.covers },
    { name: 'Bar', covers: 'Drinks.', hire: { ...omar, name: 'Theo' } },
    { name: 'Kitchen', covers: 'Food.', hire: omar },
  ]
  // Outreach keeps the id "sales" and with it Maya. Theo's file says "sales" too, but Bar names
  // him as its hire, so he moves. Omar isn't among today's people, and Ines's shop isn't proposed,
  // so neither is listed.
  expect(staffOfSetup(proposed, [shop, sales], hires)).toEqual([['Maya'], ['Theo'], []])
})

test.each([
  [['A', 'B'], ['Maya', 'Theo'], /^I set up two teams and hired Maya and Theo\. Press Start/],
  [['Sales'], [], /^I set up the Sales team\. Until you hire for it,/],
  [[], [], /^Your business is set up\. Until you hire for them,/],
  [['Sales'], [], /^I set up the Sales team\. Press Start/, true],
] as const)('the welcome for %o and %o', (teams, hired, line, hasPeople?: boolean) => {
  expect(welcomeLine(teams, hired, hasPeople)).toMatch(line)
})

// A whole key is looked up first; after that the first known beginning wins, so
// "google-calendar-work" stops at "google". A key of separators alone leaves no words and gets the
// fallback.
test.each([
  ['slack_bot', 'Slack'],
  ['Google-Calendar', 'Google Calendar'],
  ['google-calendar-work', 'Google'],
  ['acme_crm.sync', 'Acme crm sync'],
  ['constructor', 'Constructor'],
  ['--', 'A tool'],
])('the connection "%s" is called %s', (key, name) => {
  expect(friendlyToolName(key)).toBe(name)
})

test.each(['{', 'null', '{"mcpServers":["a"]}'])('%s connects nothing', text => {
  expect(toolsFromMcpJson(text)).toEqual([])
})

test('the manager hears of work without a team, of two kinds of work and of a backlog, each once in two weeks', () => {
  const thrice = (before: TeamIdeas, title: string, areaId?: string): TeamIdeas =>
    [1, 2, 3].reduce(
      (all, n) => countJob(all, { title: `${title} ${n}`, agentId: 'constructor', areaId, isLead: true }),
      before,
    )
  let ideas = thrice(thrice({}, 'Write blog post'), 'Tidy the shared folder')
  ideas = thrice(thrice(ideas, 'Call leads', 'sales'), 'Send invoices', 'sales')
  const teams = [{ name: 'Sales', lead: { id: 'constructor', name: 'Maya' } }]
  const business = { now: DAY, teams, backlog: new Map([['constructor', 3]]) }
  expect(teamHint(putOff(ideas, ' MARKETING', 0), business)?.key).toBe('twokinds:constructor:Finance')
  const lines: string[] = []
  for (let hint; (hint = teamHint(ideas, business));) {
    lines.push(hint.line)
    // Marking the hint's key as told changes the input of the next call; the loop ends once
    // teamHint has nothing left to return.
    ideas = { ...ideas, hinted: { ...ideas.hinted, [hint.key]: DAY } }
  }
  expect(lines).toEqual([
    expect.stringMatching(/^\[Team idea\] 3 marketing jobs .* \(“Write blog post 1”, .*If a Marketing team/),
    expect.stringMatching(/Maya \(Sales\) .*: sales and finance\. If finance deserves/),
    expect.stringMatching(/Maya has 3 jobs waiting .*\(area "Sales"\)/),
  ])
  // The hints were marked at one DAY, so 15 days is exactly two weeks later and the first may come
  // again.
  expect(teamHint(ideas, { ...business, now: 15 * DAY })?.key).toBe('noteam:Marketing')
})
