/*
 * Plays a whole first day against a scripted model: the owner describes the business, approves the
 * proposed team, starts the week, answers or skips the manager's questions and approves jobs. The
 * owner's part goes through office.act or the chat, and the steps in between are awaited by
 * polling the office's state. Order matters throughout, since a step looks up the proposal,
 * question or job that the one before it brought about.
 */
import { expect, test, vi } from 'vitest'
import type { BoardCard } from '../../../src/shared/board/board'
import { businessOf, MANAGER_FILE } from '../../kit/business'
import { ADA_FILE, scriptFirstDay } from '../../kit/firstDay'
import { say } from '../../kit/lead'
import { scriptedModel } from '../../kit/model'
import { openOffice, plansOf } from '../../kit/office'
import { temporaryProject } from '../../kit/project'

test('a business’s first day, from its setup to the step after its first job', async () => {
  const model = await scriptedModel()
  const project = await temporaryProject({ files: { ...MANAGER_FILE, ...ADA_FILE }, git: false })
  scriptFirstDay(model, project.folder)
  const shop = businessOf(await openOffice(project, { plans: plansOf() }))
  const { office } = shop
  const soon = <Seen>(look: () => Seen) => expect.poll(look)
  const rows = () => office.mustGet('maya').info.start?.items ?? []
  const states = (): string =>
    rows()
      .map(({ state }) => state)
      .join(' ')
  // Jobs are looked up by title on each call, so a poll sees the card as soon as it exists.
  const job = (title: string): BoardCard | undefined => office.board.list.find(card => card.title === title)
  const answer = (row: number, said: string, skip = false): void =>
    office.act({ type: 'start_answer', agentId: 'maya', itemId: rows()[row]?.id ?? '', answer: said, skip })
  const approve = async (title: string): Promise<void> => {
    // Review alone isn't enough: the office must be idle too, so the approval doesn't cut into a
    // turn that still runs.
    await soon(() => job(title)?.column === 'review' && office.idle()).toBe(true)
    office.act({ type: 'card_review', id: job(title)?.id ?? '', decision: 'approve' })
  }
  office.startDrive()

  say(shop, 'I run a bakery.')
  // The unreachable call throws while there is no proposal yet, and waitFor tries again after a
  // throw.
  const { id: proposalId } = await vi.waitFor(() => office.state.proposals[0] ?? expect.unreachable())
  office.act({ type: 'proposal_decision', proposalId, approve: true })
  await soon(() => office.state.week?.status).toBe('open')
  expect(office.notes.map(({ title }) => title).toSorted()).toEqual([
    'Maya: getting started',
    'Theo: getting started',
  ])
  expect([states(), office.mustGet('theo').info.start?.doneAt]).toEqual([
    'done waiting waiting waiting',
    expect.any(Number),
  ])
  expect(shop.notices()).toContain('Maya needs 3 things to get started.')

  office.act({ type: 'week_start', rows: ['r1', 'r2'], choices: {} })
  await soon(() => shop.notesOf('maya').at(-1)).toMatch(/^“Flyer” is next\. .* press Start work anyway\.$/)
  await approve('Loaves')
  // Rows count from 0, and row 0 is done already. Rows 1 and 3 are answered here, while row 2
  // stays open to be skipped below.
  answer(1, 'Two to five euros.')
  answer(3, 'Google Drive')
  // The owner named the service, and not its address.
  const asked = await vi.waitFor(() => office.snapshot().permissions[0] ?? expect.unreachable())
  office.act({ type: 'permission_decision', id: asked.id, allow: true })
  await soon(states).toBe('done done waiting done')
  // A skipped question still gets an answer: the flyer's prompt further down has Sam's guess,
  // marked as skipped by the owner.
  answer(2, '', true)

  await soon(() => job('Flyer')?.needsInput?.question).toBe('Which offer?')
  const heard = model.requests.find(
    ({ text }) => text.includes('Write the flyer.') && !text.includes('[A hire'),
  )
  // A new conversation has in its instructions what an older one hears in front of its prompt.
  expect(`${heard?.system}${heard?.text}`).toContain(
    '- Which colour? Sam answered (the owner skipped it): Brown, I guess.',
  )
  // Ada settled the question of tone among the agents, so the owner must not have been notified of
  // it.
  expect(shop.notesOf('maya')).toContain('Ada answered: Warm')
  expect(shop.notices()).not.toContain('Which tone?')
  office.act({ type: 'card_answer', id: job('Flyer')?.id ?? '', answer: '$2 off' })

  await soon(() => job('Flyer')?.review).toMatchObject({ verdict: 'pass', by: 'ada' })
  // The check has to see the owner's answer from the start questions along with what else is
  // known.
  expect(model.requests.find(({ text }) => text.includes('Review this'))?.text).toMatch(
    /Two to five euros[^]*Rye sells best/,
  )
  await approve('Flyer')
  // Nobody starts the poster by hand; approving the flyer is what sets it off.
  await soon(() => office.taskById(job('Poster')?.taskId)).toMatchObject({
    agentId: 'maya',
    startedBy: 'next',
    status: 'done',
  })
  // Only when all is quiet does the missing message mean anything, since a running turn could
  // still add it.
  await shop.idle()
  expect(office.chatOf('lead').list.filter(({ kind }) => kind === 'assistant')).not.toContainEqual(
    expect.objectContaining({ text: 'Planned.' }),
  )
})
