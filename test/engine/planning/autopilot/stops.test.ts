/** Checkpoints, Undo and the spending cap. */
import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { beforeEach, expect, test, vi } from 'vitest'
import { setDevFlags } from '../../../../src/main/accounts/devFlags'
import { HOUR } from '../../../../src/shared/basics/durations'
import { planGoesOn } from '../../../../src/shared/focused/plan'
import { type HeldTeam, openHeldTeam } from '../../../kit/heldTurns'

/**
 * Each test opens a team whose turns stay open until the test closes them, so the order of events
 * is in its hands. It lays out phases of cards with plan or run, sends the person's actions
 * through act, closes turns with end or park, and then reads the run, the board and the last note.
 * Files are real ones in the office folder, and costs are charged by hand, so where a run meets
 * its cap follows from the numbers in the test.
 */
let team: HeldTeam
beforeEach(async () => {
  team = await openHeldTeam()
})

const run = () => team.office.state.autopilot
const lastNote = () => team.notesOf('lead').at(-1)
const pathOf = (file: string): string => join(team.office.folder, file)
const write = (cardId: string, file: string, text: string): void => {
  // The original has to be remembered before the file is overwritten, since that is what Undo puts
  // back. It belongs to the card's open turn, so the card must be at work here.
  team.office.rememberOriginal(team.agentAt(cardId).turn ?? expect.unreachable(), pathOf(file))
  writeFileSync(pathOf(file), text)
}
const tick = (cardId: string, selected: boolean) => ({ type: 'autopilot_select', cardId, selected }) as const

test('at a checkpoint cards are unticked and ticked again, and one that comes back is readied', async () => {
  const small = { difficulty: 'light', files: ['menu/all.md'] } as const
  await team.plan([{ a: {} }, { b: small, c: small, d: { agent: 'ben', after: ['c'] }, e: { agent: 'cy' } }])
  await team.act(tick('e', false), { type: 'autopilot_run' })
  // The checkpoint shows the heading of these words without its mark, “Made it”, and leaves out
  // the list below.
  await team.end('a', '# Made it\n\n- all of it')
  expect(run().checkpoint).toMatchObject({ title: 'Phase 1', cards: [{ outcome: 'Made it' }] })
  expect([team.working(), team.cardOf('e').assignee]).toEqual([[], undefined])
  // The ticks go ahead of Continue and shape what it starts. With c out, b starts without it, e
  // starts although it had no assignee while unticked, and d drops out because it comes after c.
  await team.act(tick('c', false), tick('e', true), { type: 'autopilot_continue' })
  expect([team.office.board.idsIn('doing'), run().budgetUsd]).toEqual([['b', 'e'], 20])
  expect(team.entryOf('d')?.skipped).toBe('After “c”, which is unchecked.')
})

test('a run that shows the first of its last two cards stays until the person goes on', async () => {
  await team.plan([{ a: {}, b: { agent: 'ben' } }])
  await team.act({ type: 'autopilot_checkpoints', mode: 'card' }, { type: 'autopilot_run' })
  await team.end('a')
  // b was under way when the checkpoint opened with a. The checkpoint stays without taking b in,
  // and after Continue there is no second stop for b.
  await team.end('b')
  expect(run()).toMatchObject({ status: 'checkpoint', checkpoint: { cards: [{ cardId: 'a' }] } })
  await team.act({ type: 'autopilot_continue' })
  expect(team.status()).toBe('finished')
})

test('Undo puts files back and reopens their cards, but leaves alone what has landed or was built on', async () => {
  const { office } = team
  team.set({ fillIdle: undefined, maxParallel: 1 })
  await team.run([{ a: {}, b: {}, c: {}, landed: {} }, { later: { agent: 'ben' } }])
  writeFileSync(pathOf('one.md'), 'old')
  for (const [id, file] of [
    ['a', 'one.md'],
    ['b', 'one.md'],
    ['c', 'two.md'],
  ] as const) {
    write(id, file, id)
    await team.end(id)
  }
  office.logEntry({
    kind: 'finished',
    agentId: 'ada',
    cardId: 'landed',
    taskId: team.taskOf('landed').id,
    summary: '',
    diff: { branch: 'b' },
  })
  await team.end('landed')
  team.start('other', { assignee: 'cy' })
  await team.settle()
  write('other', 'two.md', 'other')

  // Pressed twice in one go: the second press must neither put anything back again nor change what
  // the first one reported.
  await team.act({ type: 'autopilot_undo' }, { type: 'autopilot_undo' })
  expect(['one.md', 'two.md'].map(file => readFileSync(pathOf(file), 'utf8'))).toEqual(['old', 'other'])
  // Files are counted, not changes: one.md went from “old” to “a” to “b”, and that makes one file
  // put back.
  expect(run()).toMatchObject({ checked: ['c', 'landed'], checkpoint: { undone: { files: 1 } } })
  expect(lastNote()).toMatch(/^Undid phase “Phase 1”: 1 file back .* Couldn't undo “c”, “landed”/)
  await team.end('other')
  await team.act({ type: 'autopilot_continue' })
  expect(team.working()).toEqual(['a'])
})

test('Undo that has to wait for an agent says so, and works once that is done', async () => {
  const { office } = team
  await team.run([{ a: {} }, { later: {} }])
  writeFileSync(pathOf('menu.md'), 'old')
  write('a', 'menu.md', 'a')
  team.start('other', { assignee: 'cy' })
  await team.settle()
  write('other', 'menu.md', 'other')
  await team.end('a')
  expect(run().checkpoint).toMatchObject({ title: 'Phase 1' })
  await team.act({ type: 'autopilot_undo' })
  expect(lastNote()).toBe(
    'Nothing was undone: “other” is changing the same files. Try again once that is done.',
  )
  expect(run().checkpoint?.kept).toBeUndefined()
  await team.end('other')
  // The file went from “old” to “a” to “other”. Undoing the last turn brings back “a”, and only
  // then can the run's own Undo reach “old”.
  office.undoTurn(office.state.turns.at(-1)?.id ?? '')
  await team.act({ type: 'autopilot_undo' })
  expect(readFileSync(pathOf('menu.md'), 'utf8')).toBe('old')
})

test('Undo stops at a file that can’t be put back, and goes on from there when it is pressed again', async () => {
  vi.spyOn(console, 'error').mockReturnValue()
  await team.run([{ a: {}, b: {}, c: {} }, { later: {} }])
  for (const [id, file] of [
    ['a', 'menu.md'],
    ['b', 'menu.md'],
    ['c', 'c.md'],
  ] as const) {
    write(id, file, id)
    await team.end(id)
  }
  const menu = pathOf('menu.md')
  rmSync(menu)
  mkdirSync(join(menu, 'in the way'), { recursive: true })
  await team.act({ type: 'autopilot_undo' })
  expect(lastNote()).toContain("“menu.md” couldn't be put back.")
  // Undo goes from the newest card to the oldest: c is reopened, b fails on menu.md, and a, which
  // is older, isn't reopened either.
  expect(team.office.board.idsIn('todo')).toEqual(['c', 'later'])
  rmSync(menu, { recursive: true })
  writeFileSync(menu, 'by hand')
  await team.act({ type: 'autopilot_undo' })
  // There was no file before a, so putting its original back means removing it, whatever it holds
  // by now.
  expect(existsSync(menu)).toBe(false)
  expect(team.office.board.idsIn('todo')).toEqual(['a', 'b', 'c', 'later'])
})

test('at the cap no turn begins, however it came about, until the cap is raised', async () => {
  // The cost of old stays out of the run because it is unticked: the final $12.00 is 10 from a
  // plus 2 from c.
  await team.plan([{ a: {}, b: { agent: 'ben' }, c: {}, old: { actual: { usd: 12 } } }])
  await team.act(tick('old', false), { type: 'autopilot_run' })
  await team.park('b')
  await team.act({ type: 'autopilot_pause' })
  team.spend('a', 10)
  expect(team.notices().at(-1)).toBe('The team reached your spending limit and stopped')
  // A loop, an answer, a fix and a resume follow, and each could begin a turn. begun stays at 2,
  // the first turns of a and b, until the cap is raised.
  await team.park('a', { reason: 'loop', question: 'In circles.' })
  await team.act({ type: 'card_answer', id: 'b', answer: 'Leek soup' })
  await team.fix('a', 'raise-budget')
  await team.act({ type: 'autopilot_resume' })
  expect(lastNote()).toBe('Autopilot is at its cap. Raise the cap first, then resume.')
  expect([team.begun.length, team.blockers()]).toEqual([2, ['budget budget']])

  await team.act({ type: 'autopilot_fix', blockerId: 'budget', fix: 'raise-budget', usd: 11 })
  expect(team.working()).toEqual(['a', 'b'])
  expect(team.begun.findLast(({ cardId }) => cardId === 'b')?.prompt).toContain('Leek soup')
  await team.end('a')
  await team.end('b')
  team.spend('c', 2)
  await team.end('c')
  expect(lastNote()).toBe('Autopilot finished: 3 done, 0 waiting on you, 1 skipped, $12.00.')
})

test('no further card starts once the turns under way have used up the cap, until they end', async () => {
  await team.run([{ a: {}, b: { agent: 'ben' }, c: { agent: 'ben' } }])
  await team.act({ type: 'autopilot_cap', usd: 3 })
  // What an open turn has used counts before it is charged: 2 in a plus 1 spent by b reach the cap
  // of 3, so c waits though ben is free. Then a is charged only 1.9, the sum is 2.9, and c starts.
  team.use('a', 2)
  team.spend('b', 1)
  await team.end('b')
  expect([team.working(), team.status()]).toEqual([['a'], 'running'])
  team.spend('a', 1.9)
  await team.end('a')
  expect(team.working()).toEqual(['c'])
})

test('a deleted card’s cost stays under the cap, and a cap that is changed holds or frees the run at once', async () => {
  await team.run([{ a: {}, b: { agent: 'ben' }, c: { agent: 'cy' } }])
  team.spend('a', 3)
  const [ada, a] = [team.agentAt('a'), team.cardOf('a')]
  team.office.act({ type: 'card_delete', id: 'a' })
  // A teammate who had changed it brings it back.
  team.office.applyRemote({ cards: [{ ...a, column: 'backlog', taskId: undefined }] })
  team.office.act({ type: 'card_delete', id: 'a' })
  // Two charges of 3 make 6, however often the card is deleted. A cap of 5 holds the run, 7 frees
  // it, and 1 more from b reaches 7. Counting the first 3 again at the second deletion would make
  // 9.
  team.office.charge(ada, 3, { input: 0, output: 0, cacheRead: 0, cacheWrite: 0 }) // Its turn ends only now.
  await team.settle()
  expect(team.working()).toEqual(['b', 'c'])
  await team.act({ type: 'autopilot_cap', usd: 5 })
  expect([team.status(), team.blockers()]).toEqual(['paused', ['budget budget']])
  await team.act({ type: 'autopilot_cap', usd: 7 })
  expect([team.status(), team.blockers()]).toEqual(['paused', []])
  await team.act({ type: 'autopilot_resume' })
  team.spend('b', 1)
  expect(run()).toMatchObject({ status: 'paused', pausedAtCap: true })
})

test('a cap of nothing ends a run at its start, unless usage is unlimited, which the run then says', async () => {
  for (const unlimitedUsage of [false, true]) {
    setDevFlags({ unlimitedUsage })
    await team.plan([{ a: {} }])
    await team.act({ type: 'autopilot_cap', usd: 0 }, { type: 'autopilot_run' })
  }
  expect(run().history).toMatchObject([{ skipped: [{ why: "The run's $0.00 budget cap was reached." }] }])
  expect([team.working(), lastNote()]).toEqual([['a'], 'Unlimited usage is on, so the cap stops nothing.'])
})

test('Continue leaves a run paused whose account can’t be used', async () => {
  await team.run([{ a: {} }, { b: {} }])
  await team.end('a')
  team.office.pauseForAccount('Not logged in')
  await team.act({ type: 'autopilot_continue' })
  expect([team.status(), team.working()]).toEqual(['paused', []])
  await team.act({ type: 'autopilot_fix', blockerId: 'account', fix: 'sign-in' })
  expect(team.working()).toEqual(['b'])
})

test.each(['before', 'after'])(
  'a run that the person paused %s its account was held goes on by their word alone',
  async when => {
    await team.run([{ a: {}, b: {} }])
    if (when === 'before') await team.act({ type: 'plan_stop' })
    team.office.hitUsageLimit(Date.now() + HOUR)
    await team.settle()
    if (when === 'after') {
      // A plan that the usage limit holds still counts as going on, so a stop at this moment is a
      // pause by the person.
      expect(planGoesOn(team.office.snapshot())).toBe(true)
      await team.act({ type: 'plan_stop' })
    }
    // Only the date is faked, and set past the limit's hour. Timers stay real, so that settling
    // and waiting still work.
    vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 2 * HOUR })
    team.office.limitReset()
    team.office.pauseForAccount('Not logged in')
    // Both holds on the account are lifted by now, and a ends and frees its agent, yet b starts
    // only at the resume.
    team.office.signedInAgain()
    await team.settle()
    await team.end('a')
    expect([team.status(), team.working()]).toEqual(['paused', []])
    await team.act({ type: 'autopilot_resume' })
    expect(team.working()).toEqual(['b'])
  },
)
