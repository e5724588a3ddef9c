/** What a hire wrote for the owner: found, answered, sent back and checked. */
import { expect, test } from 'vitest'
import { card } from '../../kit/card'
import { hold, tool } from '../../kit/model'
import type { Script } from '../../kit/modelScript'
import { screenOf } from '../../kit/screen'
import { finish, startTeamApp, WALK_MS } from '../../kit/teamApp'

/**
 * For the polls that wait while a job runs and is then checked.
 */
const SLOW = { timeout: 60_000 }
const MENU =
  '# Menu\n\nSoup and bread.\n\n## Questions for you\n\n1. Which day?\n2. Which price?\n3. Who cooks?\n'

test(
  "an owner answers a document's questions, and has its job changed and checked",
  { timeout: WALK_MS },
  async () => {
    const jobs = [card('menu', { assignee: 'ada', description: 'Write the menu.' })]
    const { app, model, act, cardOf } = await startTeamApp(jobs, { view: 'simple' })
    const { press, type, sees } = screenOf(app.page)
    // The replies are used in turn: the document is created, the job is finished, and a last
    // sentence ends the run.
    model.on(
      /Write the menu/,
      tool('mcp__workspace__doc_create', { title: 'Menu', body: MENU }),
      finish,
      'Written.',
    )
    // The newest rule counts, and a checker reads all that the job was told.
    const reviews = (...script: Script) => model.on(/Review this finished job/, ...script)
    reviews('VERDICT: PASS')
    await act({ type: 'card_delegate', id: 'menu', agentId: 'ada' })
    const passed = { column: 'review', review: { verdict: 'pass' } }
    // Answers only make sense for work that is over, so the walk waits until the card is in review
    // with a verdict.
    await expect.poll(() => cardOf('menu'), SLOW).toMatchObject(passed)

    await app.page.locator('.sidebar ::-p-text(Finished work)').click()
    await app.page.locator('::-p-text(Needs you · 1)').click()
    await sees('Other · 1')
    await app.page.locator('input[type=search]').fill('no such')
    await sees('Nothing matches.')
    // Neither the title nor the text holds "ada", so the match has to come from who wrote it.
    await app.page.locator('input[type=search]').fill('ada')
    await app.page.locator('.finished-doc > button').click()
    await sees('3 questions for you from Ada')

    // The hold stops the model in the middle of the run, which keeps the job unfinished until
    // `release`.
    const running = hold()
    model.on(/Answers to the questions/, running, finish, 'Updated.')
    // Set again after the job's new rule. The checker's request also holds the answers, so the
    // job's rule would otherwise take it.
    reviews('VERDICT: PASS')
    // The second question stays open on purpose. The button then counts two answers, and "Who
    // cooks?" goes out as number 2 instead of 3.
    await type('Your answer to: Which day?', 'Monday')
    await type('Your answer to: Who cooks?', 'Ben')
    // They look something up first.
    await press('Finished work')
    await app.page.locator('.finished-doc > button').click()
    await press('Send answers (2)')
    await sees('Sent to Ada. The job is open again.')
    // Only now is the newest request sure to be the one that carries the answers.
    await running.reached
    expect(model.requests.at(-1)?.text).toContain(
      '1. Which day?\n   Answer: Monday\n2. Who cooks?\n   Answer: Ben\n',
    )

    // A job that runs would lose what is sent to it.
    await press('Ask Ada to change something')
    await type('What should Ada change?', 'Add a pie')
    // Enter must not send while the job runs. The hover then shows the reason on the disabled
    // button.
    await app.page.keyboard.press('Enter')
    await app.page.hover('.doc-strip .reply-box button')
    await sees("This job isn't finished yet")
    running.release()
    const canSend = () => app.page.$eval('.doc-strip .reply-box button', ({ disabled }) => !disabled)
    // The button comes back once the released run is through.
    await expect.poll(canSend, SLOW).toBe(true)
    const checking = hold()
    model.on(/Add a pie/, finish, 'With a pie.')
    // This check is held and never released, so the "Checked by" at the end can't come from it.
    reviews(checking, 'VERDICT: PASS')
    await press('Send')
    await sees('Sent to Ada. The job is open again.')
    await checking.reached

    // The owner takes it before it is checked, and thinks again.
    await act({ type: 'card_move', id: 'menu', column: 'done' })
    // A newer rule without a hold answers the check that the owner asks for.
    reviews('VERDICT: PASS')
    await press('Have it checked')
    await sees('Checked by Priya')
  },
)
