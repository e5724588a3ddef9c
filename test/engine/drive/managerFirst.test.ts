/*
 * Follows a hire's question on its way up to the owner. One helper opens a held business and lets
 * a hire ask; the tests then type the replies of the team lead and the manager and look at the
 * card, the queues and the owner's notices. A reply has numbered lines, with either an answer or
 * ASK, which passes the question on. The last test does the same for questions that a turn waits
 * for.
 */
import { expect, test } from 'vitest'
import type { AskedQuestion } from '../../../src/shared/chat/askUser'
import { type Business, openBusiness, restart } from '../../kit/business'
import { plansOf } from '../../kit/office'

const TONES = ['Formal (recommended)', 'Warm']

/** A business in which a hire has asked a question on its job. */
async function asking(assignee: string, options = TONES, plans = plansOf()): Promise<Business> {
  const shop = await openBusiness({ held: true, plans })
  await shop.work('menu', { assignee })
  shop.office.askUser(shop.office.mustGet(assignee), 'Which tone?', options)
  return shop
}

test('a question goes to the team lead, then to the manager, and only then to the owner', async () => {
  const shop = await asking('theo')
  const { office, cardOf } = shop
  expect([office.ownerWaiting(), shop.notices()]).toEqual([false, []])
  expect(office.mustGet('maya').queue).toMatchObject([{ silent: true }])
  // The owner can't see it, so their words are no answer to it.
  office.mustGet('theo').turn = undefined
  office.act({ type: 'send', agentId: 'theo', text: 'How far along are you?' })
  expect(cardOf('menu').ownerAnswers).toBeUndefined()

  // Here reply returns the prompt that was being answered, so its wording can be checked. The
  // asterisks around ASK must not hide it.
  expect(await shop.reply('maya', '1: **ASK**')).toContain("You're Theo's team lead, so you answer first")
  expect(await shop.reply('lead', '1: ASK warm')).toContain(
    '1. Which tone? Options: “Formal (recommended)”, “Warm”.',
  )
  // The word after ASK is matched to an option whatever its case. It becomes the suggestion and
  // moves to the front, and Formal loses its “(recommended)” mark.
  expect(cardOf('menu').needsInput).toMatchObject({
    manager: 'passed',
    suggest: 'Warm',
    options: ['Warm', 'Formal'],
  })
  expect([office.ownerWaiting(), shop.notices()]).toEqual([true, ['Which tone?']])
})

test('a hire’s own pick stands in front without counting as the manager’s', async () => {
  const shop = await asking('maya', TONES.toReversed())
  // The manager gives no usable reply. The option that the hire itself recommends still comes
  // first, but there is no suggestion, since nobody above picked one.
  await shop.reply('lead', undefined)
  expect(shop.cardOf('menu').needsInput).toMatchObject({ manager: 'passed', options: TONES })
  expect(shop.cardOf('menu').needsInput?.suggest).toBeUndefined()
})

test('the manager answers a team lead, but not the same question twice, also after a restart', async () => {
  const before = await asking('maya')
  await before.reply('lead', '1: Warm')
  expect(before.notesOf('maya')).toContain('Sam answered: Warm')
  const shop = await restart(before)
  const { office, taskOf } = shop
  office.updateTask(taskOf('menu'), { status: 'running' })
  await shop.beginTurn('maya', { source: 'task', taskId: taskOf('menu').id })
  office.askUser(office.mustGet('maya'), 'Which tone?', TONES)
  // The same question is not put to the manager again: the lead's queue is empty and the hire's
  // job is set to wait for the owner.
  expect([shop.queueOf('lead'), office.mustGet('maya').pendingPark?.reason]).toEqual([[], 'asked'])
})

test.each([
  ['a price in its options', ['$49 a month', '$99 a month'], plansOf()],
  ['a plan that is nearly used up', TONES, plansOf(() => [{ runtime: 'claude', hot: true }])],
])('with %s, a question goes straight to the owner', async (_, options, plans) => {
  const { office, queueOf } = await asking('theo', options, plans)
  // Theo's question would otherwise go to Maya first, so both queues have to be empty.
  expect([...queueOf('lead'), ...queueOf('maya')]).toEqual([])
  expect(office.mustGet('theo').pendingPark).toEqual({ reason: 'asked', question: 'Which tone?', options })
})

test('a reply is dropped once the job has moved on, and a restart leaves the question with the owner', async () => {
  const stopped = await asking('maya')
  // The card leaves the job while the manager is still thinking, so the late ASK must neither
  // bring the question back nor notify the owner.
  stopped.office.userMoveCard('menu', 'backlog')
  await stopped.reply('lead', '1: ASK')
  expect([stopped.cardOf('menu').needsInput, stopped.notices()]).toEqual([undefined, []])

  // Nobody had replied before the restart, and the question counts as passed on instead of getting
  // lost.
  const shop = await restart(await asking('maya'))
  expect(shop.cardOf('menu').needsInput).toMatchObject({ manager: 'passed', options: TONES })
})

test('questions that hold up a turn are answered together, or go to the owner with picks', async () => {
  const shop = await openBusiness({ held: true })
  await shop.work('menu', { assignee: 'maya' })
  const maya = shop.office.mustGet('maya')
  const question = (text: string, more: Partial<AskedQuestion> = {}): AskedQuestion => ({
    question: text,
    options: TONES.map(label => ({ label })),
    multiSelect: false,
    ...more,
  })
  // The outcome isn't awaited before the reply, because it may depend on it and would then never
  // settle. When nothing was queued for the lead, there is nothing to reply to.
  const ask = async (reply: string, ...questions: readonly AskedQuestion[]) => {
    const outcome = shop.office.managerFirstChoices(maya, questions)
    if (shop.queueOf('lead').length) await shop.reply('lead', reply)
    return outcome
  }
  // A reply that matches an option comes back as that option's full label, and one that matches
  // none is kept as free text.
  expect(await ask('1: formal\n2: Cheeky', question('A?'), question('B?'))).toEqual({
    answers: { 'A?': 'Formal (recommended)', 'B?': 'Cheeky' },
  })
  // One ASK sends both questions to the owner. The answer given to the other is kept as a
  // suggestion only.
  expect(await ask('1: Warm\n2: ASK.', question('C?'), question('D?'))).toEqual({
    suggest: { 'C?': 'Warm' },
  })
  // With several choices allowed, the manager's word neither answers nor suggests. The same goes
  // for a price, here found in an option's description.
  expect(await ask('1: Warm', question('E?', { multiSelect: true }))).toEqual({})
  expect(
    await ask('1: Big', question('F?', { options: [{ label: 'Big', description: '£9 each' }] })),
  ).toEqual({})
  // Once the turn is aborted, the questions come back without an answer too.
  maya.abort?.abort()
  expect(await ask('1: Warm', question('G?'))).toEqual({})
})
