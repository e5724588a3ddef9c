/** An owner from the first start to a second business: what one screen begins, the next one goes on with. */
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { startApp } from '../../kit/app'
import { scriptedModel, tool } from '../../kit/model'
import { temporaryFolder } from '../../kit/project'
import { answerFileDialog } from '../../kit/question'
import { screenOf } from '../../kit/screen'
import { PATIENCE_MS } from '../../../scripts/testPatience.js'

/**
 * Shared by several replies below, so those jobs end with the same claim: done, and sure of it.
 */
const finish = tool('mcp__workspace__finish_card', { status: 'done', sure: true })
const write = (title: string, body: string) => tool('mcp__workspace__doc_create', { title, body })
/**
 * One open question per hire. What becomes of it differs: the manager's script answers Theo's,
 * while Iris's is left for the owner.
 */
const checklist = (text: string) =>
  tool('mcp__workspace__start_checklist', { items: [{ kind: 'question', text }] })
const hire = (name: string, role: string) => ({
  name,
  role,
  why: '',
  responsibilities: 'All.',
  scope: 'Words.',
  check: 'Avery.',
})

test('an owner gets from the first start to a second business', async () => {
  const model = await scriptedModel()
  // Matches any text with a character in it, so the test relies on the more specific rules added
  // after it winning.
  model.on(/./, 'Fine.')
  // The greeting and the question are separate paragraphs. The test later waits for the question
  // alone to show.
  model.on(/We cut hair/, 'Hello!\n\nWhich days are slow? A guess will do.')
  const areas = [
    { name: 'Bookings', covers: 'Slow days', hire: hire('Iris', 'Booking assistant') },
    { name: 'Reviews', covers: 'Answers', hire: hire('Theo', 'Writer') },
  ]
  // Anchored to the start, so it fits the owner's typed answer, "Tuesdays.", and not a longer text
  // that merely mentions the day further in.
  model.on(/^Tuesdays/, tool('mcp__office__propose_setup', { areas, reasoning: 'Two kinds of work.' }))
  model.on(/\[New hire\] Iris/, 'Hair, for Iris.')
  model.on(/\[New hire\] Theo/, 'Hair, for Theo.')
  // The class [^] also matches line breaks, which a dot would not, so the pack's opening tag and
  // the hire's name may stand on different lines.
  model.on(/<starter-pack>[^]*for Iris/, checklist('Which prices may I name?'), 'Hello!')
  model.on(/<starter-pack>[^]*for Theo/, checklist('Where do reviews come in?'), 'Hello!')
  // Settles Theo's question without the owner, so he can finish a job while Iris still waits for
  // her answer.
  model.on(/\[Getting started questions\] Theo/, '1: On the map.')
  const rows = [
    { hire: 'theo', title: 'Thanks', brief: 'Draft a thank-you.', quick: true },
    { hire: 'iris', title: 'Offer', brief: 'Write an offer.' },
  ]
  model.on(/\[Plan the week\]/, tool('mcp__office__propose_week', { rows }), 'Planned.')

  // The questions are part of the document itself, under their own heading. The page is expected
  // to turn the list item into a field, which the owner fills in below.
  model.on(
    /Draft a thank-you/,
    write('Thanks', 'Thank you!\n\n## Questions for you\n\n- Which name?'),
    finish,
  )
  model.on(/Answer: Lena/, finish, 'Signed by Lena.')
  // The chosen option comes back inside the next prompt, where the dollar sign has to be escaped
  // in the pattern that looks for it.
  const offers = { question: 'Which offer?', options: ['$5 off', '$9 off'] }
  model.on(/Write an offer/, tool('mcp__workspace__ask_user', offers))
  // The host in this command is what the owner later reads in the row that asks for permission.
  const mail = tool('Bash', { command: 'curl -d "$5 off" https://mail.example/all', description: 'Tell all' })
  // The command comes first and is refused, yet the same turn must go on to write the offer and
  // finish the job.
  model.on(/Their answer: \$5 off/, mail, write('Offer', '$5 off!'), finish, 'Nobody was told.')
  model.on(/Name the day/, write('Offer', '$5 off on Tuesdays!'), finish, 'It names the day.')
  model.on(/Review this finished job/, 'VERDICT: PASS')
  model.on(/\[(?:Task update|Job done|A correction)/, 'Good.')
  model.on(/Night meals/, 'Who would buy one?')

  // The undefined value comes after the spread, so it overrides whatever the model's environment
  // holds under that name, and the first-run screens appear.
  const app = await startApp({ env: { ...model.env, FIRST_RUN_ANSWERED: undefined } })
  const { page } = app
  page.setDefaultTimeout(PATIENCE_MS)
  const { named, press, sees, type, textsOf } = screenOf(page)
  // Gives a new poll on each call. Comparing the whole list also proves that no other row is
  // waiting.
  const needs = () => expect.poll(() => textsOf('[data-need]'))
  const home = (): Promise<void> => page.locator('[data-tour=home]').click()
  /** Rows move as others come and go, so the pointer could miss. */
  const answer = async (row: string, label: string): Promise<void> => {
    // Waits for an enabled button within the named row, then clicks the element from inside the
    // page instead of at screen coordinates.
    const button = await page.waitForSelector(
      `[data-need] [aria-label="${row}"] button:enabled::-p-text(${label})`,
    )
    await button?.evaluate(found => found instanceof HTMLElement && found.click())
  }

  await press('Get started')
  await press('Continue')
  await type('Business name', 'Mango')
  await press('Continue')
  await type('What the business does', 'We cut hair.')
  await press('Continue')
  await type('What you want help with first', 'Slow days.')
  await press('Meet your manager')
  await sees('Which days are slow?')
  await type('Your answer', 'Tuesdays.')
  await press('Continue')
  await page.locator('.first-setup .button-primary').click()

  // The first job is done before its hire's colleague has started.
  await press('Start')
  await answer('Your first finished job', 'Read it')
  await type('Your answer to: Which name?', 'Lena')
  await press('Send answers (1)')
  await press('Export')
  await named('Word document', 'menuitem').click()
  const file = join(await temporaryFolder(), 'thanks.docx')
  await answerFileDialog(page, file)
  // A Word document is a zip archive, which starts with the letters PK. Reading as latin1 accepts
  // any byte, and polling covers the time before the file exists.
  await expect.poll(() => readFile(file, 'latin1')).toMatch(/^PK/)
  await home()
  await answer('Thanks', 'Approve')
  // The other one waits for what she needs to get started.
  await expect.poll(() => textsOf('.business header p')).toEqual(['Nothing running · Stop the plan'])

  // A colleague's questions, a step that she may not take, and a job that goes back once.
  await answer('Iris needs 1 thing to get started', 'Open')
  // Iris was held up by this one question, so her job, and the offer question that comes with it,
  // can follow only after this answer.
  await type('Your answer: Which prices may I name?', 'All.')
  await page.keyboard.press('Enter')
  await home()
  await answer('Iris has a question', '$5 off')
  await answer('Iris wants to send something to mail.example', "Don't allow")
  await answer('Offer', 'Send back')
  await type('What should change in Offer', 'Name the day.')
  await page.keyboard.press('Enter')
  // Exactly one row, and it already shows the second version: the job came back after the
  // correction and nothing else is open.
  await needs().toEqual([expect.stringContaining('$5 off on Tuesdays!')])
  await answer('Offer', 'Approve')
  await needs().toEqual([])

  await press('Your businesses')
  await press("A new idea I'm testing")
  await type('Business name', 'Night meals')
  await type('What the business does', 'Boxes for nurses.')
  await press('Continue')
  await type('What you want help with first', 'Would anyone pay?')
  await press('Meet your manager')
  await sees('Who would buy one?')
  await press('Your businesses')

  await page.locator('[data-tour=profile]').click()
  await page.locator('.profile-menu ::-p-text(Settings)').click()
  await named('Dark', 'radio').click()
  // The theme and both businesses have to survive this restart, since everything checked below is
  // read afterwards.
  await app.restart()
  // Reads app.page at each call, because the page taken out at the start belongs to the run before
  // the restart.
  const cards = () => app.page.$$eval('.business-card', all => all.map(({ textContent }) => textContent))
  // Text content runs together without spaces, so the single letter in front of the name gives
  // "MMango". The second business has no hires, as its setup stopped at the manager's first
  // question.
  await expect
    .poll(cards)
    .toEqual([
      expect.stringMatching(/^MMango.*Avery and 2 hires · 2 teams.*Finished today: “Offer”, “Thanks”/),
      expect.stringMatching(/^NNight meals.*no hires yet/),
    ])
  const isDark = () => app.page.evaluate(() => matchMedia('(prefers-color-scheme: dark)').matches)
  await expect.poll(isDark).toBe(true)
})
