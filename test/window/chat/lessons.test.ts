/*
 * Follows a correction from the owner through the whole office: a job is sent back with a note,
 * the note becomes a lesson, and later jobs show who is told of it. The scripted model plays
 * everyone and answers by what each request contains. The app is driven through its actions, and
 * the board is polled because the work goes on in the background. The jobs build on each other, so
 * their order matters up to the final count.
 */
import { expect, test } from 'vitest'
import type { OfficeAction } from '../../../src/shared/channels/actions'
import { startApp } from '../../kit/app'
import { HIRE_FILES, MANAGER_FILE } from '../../kit/business'
import { scriptedModel, tool } from '../../kit/model'
import { temporaryProject } from '../../kit/project'

const LESSON = 'Keep subject lines under six words.'

test(
  'a correction becomes a lesson for the hire and its checker, until Undo',
  { timeout: 240_000 },
  async () => {
    const model = await scriptedModel()
    const finish = tool('mcp__workspace__finish_card', { status: 'done', sure: true })
    // This rule fits almost anything. The test needs the more specific ones after it to win, as it
    // waits for a verdict and a lesson.
    model.on(/./, 'Fine.')
    model.on(({ system }) => system.includes('You are Maya'), finish, 'Written.')
    model.on(/Review this finished job/, 'VERDICT: PASS')
    model.on(/\[A correction from the owner\]/, `LEVEL: hire\nLESSON: ${LESSON}`)
    const project = await temporaryProject({ files: { ...MANAGER_FILE, ...HIRE_FILES }, git: false })
    const { page } = await startApp({ project, env: model.env })

    const act = (action: OfficeAction) => page.evaluate(sent => globalThis.app.act('project', sent), action)
    const office = async () => (await page.evaluate(() => globalThis.app.getSnapshot())).offices.project
    const soon = <Seen>(look: () => Promise<Seen>) => expect.poll(look, { timeout: 60_000 })
    const cardOf = async (title: string) => (await office())?.board.find(card => card.title === title)
    // A job counts as checked when it is in review with a pass, which is the state in which the
    // owner can decide on it.
    const isChecked = (title: string) =>
      soon(() => cardOf(title)).toMatchObject({ column: 'review', review: { verdict: 'pass' } })
    const decide = async (title: string, decision: 'approve' | 'send_back', note?: string): Promise<void> =>
      act({ type: 'card_review', id: (await cardOf(title))?.id ?? '', decision, note })
    /** Has Maya do a job, and gives whether she and her checker were told of the lesson for it. */
    const work = async (title: string): Promise<readonly unknown[]> => {
      // Marks where this job's requests begin. Without it, the search below would find those of an
      // earlier job, with or without the lesson.
      const from = model.requests.length
      await act({
        type: 'card_save',
        card: { title, description: `Write ${title}.`, column: 'todo', assignee: 'maya' },
      })
      // Saving gives no id back, so the card is looked up by its title once it is on the board.
      // Titles must therefore differ between jobs.
      await soon(() => cardOf(title)).toBeDefined()
      await act({ type: 'card_move', id: (await cardOf(title))?.id ?? '', column: 'doing' })
      await isChecked(title)
      await decide(title, 'approve')
      const asked = model.requests.slice(from)
      const [job, check] = [/You are Maya/, /built-in reviewer/].map(who =>
        asked.find(({ system }) => who.test(system)),
      )
      // A session keeps the instructions that it began with, and later ones come with its turns.
      const told = [job?.system, ...(job?.body.messages ?? []).map(message => JSON.stringify(message))]
      // The newest instructions count, since older ones in the same session may still hold a
      // lesson that was undone. If none are found the result is undefined, which matches neither
      // true nor false, so a missing request can't pass as "not told".
      return [
        told.findLast(text => text?.includes("Who you're working for"))?.includes(LESSON),
        check?.text.includes(LESSON),
      ]
    }

    await act({
      type: 'card_save',
      card: { title: 'Mail', description: 'Write it.', column: 'todo', assignee: 'maya' },
    })
    await soon(() => cardOf('Mail')).toBeDefined()
    await act({ type: 'card_move', id: (await cardOf('Mail'))?.id ?? '', column: 'doing' })
    await isChecked('Mail')
    await decide('Mail', 'send_back', 'The subject is far too long.')
    await page.locator('.sidebar ::-p-text(Maya)').click()
    // Waiting for the note also keeps the next check from being met by the pass that the card had
    // before it was sent back.
    await page.locator(`::-p-text(Noted for next time: ${LESSON})`).wait()
    await isChecked('Mail')
    await decide('Mail', 'approve')
    expect(await work('Offer')).toEqual([true, true])

    await page.locator('.chat-note ::-p-text(Undo)').click()
    await page.locator('.chat-note ::-p-text(Undone)').wait()
    // Undo has to reach both: the hire's newest instructions and the checker's request for the new
    // job lack the lesson.
    expect(await work('Invitation')).toEqual([false, false])
    // Mail, Offer and Invitation were each approved once, which makes 3. Sending Mail back didn't
    // keep its later approval from counting.
    await soon(async () => (await office())?.agents.find(({ id }) => id === 'maya')?.trust).toEqual({
      clean: 3,
    })
  },
)
