import { expect, test } from 'vitest'
import { card } from '../../../test/kit/card'
import type { ChangelogEntry } from '../board/changelog'
import {
  actualsByCard,
  costRowsCsv,
  monthlyReport,
  reportMonths,
  sprintCostRows,
  sprintEstimate,
} from './costReport'

const tokens = { input: 0, output: 0, cacheRead: 0, cacheWrite5m: 0, cacheWrite1h: 0 }
const day = (month: number, date: number, hour = 12): number =>
  new Date(2026, month - 1, date, hour, 59).getTime()
const record = (cardId: string | undefined, at: number, model: string, usd: number | null) => ({
  cardId,
  at,
  usd: usd ?? 0,
  unpriced: usd === null,
  lines: [{ model, tokens, usd }],
})
const entry = (cardId: string, at: number, kind: ChangelogEntry['kind'] = 'finished'): ChangelogEntry => ({
  id: `${cardId}${at}`,
  agentId: 'ada',
  summary: '',
  cardId,
  at,
  kind,
})

const records = [
  record('menu', day(3, 31, 23), 'small', 0.75),
  record('menu', day(4, 1, 0), 'large', 2),
  record('free', day(4, 2), 'unknown', null),
  record(undefined, day(3, 5), 'small', 168),
]

test('a report tells a card that cost nothing from one that was never metered, and no title runs as a formula', () => {
  const cards = [
    card('menu', { title: 'Soup, "hot"', assignee: 'ada', estimate: { usd: 12.5 } }),
    card('free', { title: '=HYPERLINK("x")', assignee: 'person:@Lena', estimate: { minutes: 5 } }),
    card('new', { title: '-1', assignee: 'me' }),
  ]
  const rows = sprintCostRows(cards, [{ id: 'ada', name: 'Ada' }], actualsByCard(records))
  expect(rows.map(({ partial }) => partial)).toEqual([undefined, true, undefined])
  expect(costRowsCsv(rows).split('\r\n')).toEqual([
    'Card,Agent,Model,Estimate (USD),Actual (USD)',
    '"Soup, ""hot""",Ada,"large, small",12.50,2.75',
    `"'=HYPERLINK(""x"")",'@Lena,unknown,,0.00`,
    "'-1,me,,,",
    '',
  ])
  expect(costRowsCsv([], { model: false })).toBe('Card,Agent,Estimate (USD),Actual (USD)\r\n')
  expect(sprintEstimate(cards)).toEqual({ usd: 12.5, missing: 2 })
})

test('the figures of a model without a list price are those of its provider, and are a card’s own to the cent', () => {
  const [call] = [record('menu', day(3, 2), 'newest', null)]
  const month = (reportedUsd?: number) =>
    monthlyReport('2026-03', [entry('menu', day(3, 9))], [{ ...call, usd: reportedUsd ?? 0, reportedUsd }])
  const known = month(0.0750064)
  expect(known).toMatchObject({ costUsd: 0.08, shipped: [{ actualUsd: 0.075006 }] })
  expect(known).not.toHaveProperty('partial')
  expect(month()).toMatchObject({ partial: true, shipped: [{ actualUsd: 0, partial: true }] })
})

test('a month has what was finished and spent in it', () => {
  const changelog = [
    entry('menu', day(3, 9)),
    entry('sign', day(3, 8)),
    entry('menu', day(3, 2)),
    entry('song', day(1, 3), 'failed'),
    entry('menu', day(2, 1)),
  ]
  expect(monthlyReport('2026-03', changelog, records)).toEqual({
    month: '2026-03',
    shipped: [
      { cardId: 'sign', title: 'sign', at: day(3, 8) },
      { cardId: 'menu', title: 'menu', at: day(3, 9), actualUsd: 2.75 },
    ],
    costUsd: 168.75,
    hours: 1.5,
  })
  expect(monthlyReport('2026-04', changelog, records)).toMatchObject({ costUsd: 2, hours: 0, partial: true })
  expect(monthlyReport('2026-02', changelog, records)).not.toHaveProperty('costUsd')
  const isCut = (month: string): unknown => monthlyReport(month, changelog, records, day(3, 5)).isCut
  expect([isCut('2026-03'), isCut('2026-04')]).toEqual([true, undefined])
  expect(reportMonths(changelog, records, day(10, 1))).toEqual(['2026-10', '2026-04', '2026-03', '2026-02'])
})
