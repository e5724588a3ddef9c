/** Real turns under a clock that the test sets. It makes the ticks itself, since the turns need real timers. */
import { setImmediate as nextStep } from 'node:timers/promises'
import { expect, test, vi } from 'vitest'
import { HOUR, MINUTE } from '../../../src/shared/basics/durations'
import { type Business, openBusiness } from '../../kit/business'
import { atEnd, setEnvironment } from '../../kit/cleanup'
import { scriptedModel, tool } from '../../kit/model'

const at = (time: string): number => new Date(`2026-${time}`).getTime()

/** A business in Berlin, where summer time begins on the 29th of March. */
async function openAt(time: string): Promise<Business> {
  setEnvironment({ TZ: 'Europe/Berlin' })
  vi.useFakeTimers({ toFake: ['Date'], now: at(time) })
  atEnd(() => vi.useRealTimers())
  return openBusiness()
}

async function tickAt({ office }: Business, time: number): Promise<void> {
  vi.setSystemTime(time)
  office.driveTick()
  await nextStep()
  await vi.waitFor(() => expect(office.allIdle()).toBe(true))
  await nextStep()
}

test('a standing job that was missed starts once and keeps its hour, and a week later comes the look-back', async () => {
  const model = await scriptedModel()
  model.on(/./, 'Fine.')
  model.on(
    /Write the post/,
    tool('mcp__workspace__finish_card', { status: 'done', stakes: 'low' }),
    'Written.',
  )
  model.on(/\[Look back on the week\]/, '## What got done\n\nOne post.')
  const shop = await openAt('03-21T08:00')
  const { office } = shop
  office.setTrustMode('maya', 'trust')
  office.addRoutine('sales', { title: 'Post', brief: 'Write the post.', hireId: 'maya', every: 'day' })
  await tickAt(shop, at('03-21T08:05'))

  await tickAt(shop, at('03-28T10:00'))
  expect(office.state.tasks.list).toMatchObject([{ title: 'Post', status: 'done' }])
  expect(shop.notesOf('maya')).toContain('Started “Post” on its schedule (Every day).')
  expect(office.areaById('sales')?.routines?.[0]?.nextAt).toBe(Date.parse('2026-03-29T07:00Z'))
  for (const { id } of office.board.list) office.moveCard(id, 'done')

  await tickAt(shop, at('03-28T10:05'))
  await tickAt(shop, at('03-28T10:10'))
  const asked = model.requests.filter(({ text }) => text.includes('[Look back on the week]'))
  expect(asked.map(({ text }) => text)).toEqual([expect.stringContaining('- Sales: “Post” (Maya)')])
  expect(office.notes).toMatchObject([
    { title: expect.stringMatching(/^How the team is doing, .*28/), kind: 'document' },
  ])
  expect(office.state.outputs).toMatchObject([{ agentId: 'lead', tool: 'doc_create' }])
})

test('a standing job starts once a day, also when a missed one is made up for in the morning or after a flight west', async () => {
  const shop = await openAt('03-20T12:00')
  const { office } = shop
  office.held = true
  const started = (time: string): number => {
    vi.setSystemTime(at(time))
    office.checkRoutines()
    return office.state.tasks.size
  }
  const post = { title: 'Post', brief: '', hireId: 'maya', every: 'day' } as const
  // The home names the day on which it comes next.
  const next = () => office.areaById('sales')?.routines?.[0]?.nextAt
  vi.setSystemTime(at('03-20T08:00'))
  office.addRoutine('sales', { ...post, lastAt: Date.now() })
  expect(next()).toBe(at('03-21T09:00'))
  expect(started('03-22T08:30')).toBe(1)
  expect(next()).toBe(at('03-23T09:00'))
  for (const task of office.state.tasks.list) office.updateTask(task, { status: 'done' })
  expect(started('03-22T09:00')).toBe(1)
  setEnvironment({ TZ: 'America/New_York' })
  expect(started('03-23T04:05')).toBe(2)
  for (const task of office.state.tasks.list) office.updateTask(task, { status: 'done' })
  expect(started('03-23T09:00')).toBe(2)
})

test('a business left alone for a day costs one planning turn', async () => {
  const model = await scriptedModel()
  model.on(/\[Plan the week\]/, 'Nothing comes to mind.')
  const shop = await openAt('06-01T08:00')
  for (let tick = 0; tick < 24 * 12; tick++) await tickAt(shop, at('06-01T08:00') + tick * 5 * MINUTE)
  expect(model.requests).toHaveLength(1)
  expect(shop.office.chatOf('lead').list).toEqual([])
})

test('the 40th automatic turn pauses the drive until Keep going, or until midnight', async () => {
  const model = await scriptedModel()
  model.on(/\[Plan the week\]/, 'Nothing comes to mind.')
  const shop = await openAt('06-01T20:00')
  const { office, events } = shop
  office.dollarCapOff = () => true // As on a plan. The scripted model is reached by a key.
  const countUpTo = (count: number): void => {
    while (office.autoToday() < count) office.countAutoTurn()
  }
  countUpTo(39)
  await tickAt(shop, at('06-01T20:00'))
  expect(office.snapshot()).toMatchObject({ autoPaused: true, autoToday: 40 })
  expect([office.maybeLookBack({ asked: true }), shop.openNotices()]).toEqual([false, ['auto-pause']])
  office.act({ type: 'auto_continue' })
  expect([office.autoTurnsBlocked(), shop.openNotices()]).toEqual([false, []])

  countUpTo(81)
  expect(shop.notices()).toEqual(
    [40, 80].map(n => `Your team has started ${n} things on its own today. Keep going?`),
  )
  await tickAt(shop, at('06-01T20:00') + 4 * HOUR)
  expect(events.findLast(event => event.type === 'snapshot')?.snapshot.autoPaused).toBeUndefined()
  expect([office.autoTurnsBlocked(), shop.openNotices()]).toEqual([false, []])
})
