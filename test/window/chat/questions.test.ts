/*
 * Plays the things an agent asks the person in the chat: questions with options, a step to be
 * explained, and offers to push work or to save what was learned. The tests open a window with
 * such a request or message, answer it by mouse or keys, and compare `actions`, the list of what
 * the window has sent. A request stays open until the test sends `permission_resolved`, so one
 * question can be answered several times in a row. Words that were typed but not sent are followed
 * too, through a change of view, a reload and the end of their question.
 */
import type { Page } from 'puppeteer-core'
import { expect, test } from 'vitest'
import type { PermissionRequest } from '../../../src/shared/permissions/permissions'
import { screenOf } from '../../kit/screen'
import type { PlayedWindow } from '../../kit/window'
import { lead, message, openWindow } from '../../kit/window'

/**
 * The question's own words are the key under which its answer is sent back, so tests use this
 * constant on both sides.
 */
const LATE = 'How late can someone cancel?'
/**
 * "Two hours before" stands last here so that it shows when a suggestion moves it to the front.
 */
const options = [
  { label: 'The day before' },
  { label: 'Never' },
  { label: 'Two hours before', description: 'As now' },
]

/**
 * `questions` is left unknown so that a test can pass what can't be read as questions, such as an
 * empty list. `more` is spread last and so can replace the tool and the input.
 */
const asks = (id: string, questions: unknown, more?: Partial<PermissionRequest>): PermissionRequest => ({
  id,
  agentId: 'lead',
  toolName: 'AskUserQuestion',
  input: { questions },
  at: 1,
  ...more,
})

const openWith = (...permissions: readonly PermissionRequest[]): Promise<PlayedWindow> =>
  openWindow({ agents: [{ ...lead, status: 'needs_you' }], permissions }, { view: 'simple' })

/**
 * Finds things by accessible name and role, so a press also checks what a screen reader would be
 * told.
 */
const named = (name: string, role: string): string => `::-p-aria([name="${name}"][role="${role}"])`

/**
 * Has three outcomes: undefined if there is no send button, false if it is there but disabled, and
 * true if it can be pressed.
 */
const offersToSend = (page: Page): Promise<boolean | undefined> =>
  page.$$eval('.asked .button-primary', ([send]) => send && !send.matches(':disabled'))

test('one question is answered by one press, or in words', async () => {
  const suggest = { [LATE]: 'Two hours before' }
  const { page, actions, send } = await openWith(asks('late', [{ question: LATE, options }], { suggest }))
  await page.locator(named('A question for you', 'group')).wait()
  // Buttons, since a press is the answer. Only what a later "Send" takes along is a radio.
  expect(
    await page.$$eval('.asked-options button:not([role])', all => all.map(each => each.textContent)),
  ).toEqual(['Two hours beforeJuno suggestsAs now', 'The day before', 'Never', 'Something else'])
  expect(await offersToSend(page)).toBeUndefined()

  // By keyboard alone. Passing an option doesn't pick it.
  await page.focus('.asked-option')
  // Going up from the first option wraps around to the last, "Something else". Space then picks
  // it, which opens the text box.
  await page.keyboard.press('ArrowUp')
  await page.keyboard.press('Space')
  await page.locator(named(`Your answer: ${LATE}`, 'textbox')).wait()
  // Enter in an empty box must send nothing. The full list of actions below would show an extra
  // entry if it did.
  await page.keyboard.press('Enter')
  expect(await offersToSend(page)).toBe(false)
  await page.keyboard.type('At noon')
  await page.keyboard.press('Enter')
  // Nothing has resolved the request, so the card still stands and can be answered again, by an
  // option and then by "Skip".
  await page.locator(named('Two hours before Juno suggests As now', 'button')).click()
  await page.locator(named('Skip', 'button')).click()
  const answered = { type: 'permission_decision', id: 'late', allow: true }
  await expect
    .poll(() => actions)
    .toEqual([
      { ...answered, answers: { [LATE]: 'At noon' } },
      { ...answered, answers: { [LATE]: 'Two hours before' } },
      { type: 'permission_decision', id: 'late', allow: false },
    ])
  // Takes the first question away, so that the names used below can't match its buttons.
  send({ type: 'permission_resolved', id: 'late' })
  await page.waitForFunction(() => !document.querySelector('.asked'))

  // One that waits no longer leaves the person's words in the message box, where they go on.
  send({ type: 'permission', request: asks('later', [{ question: LATE, options }]) })
  await page.locator(named('Something else', 'button')).click()
  await page.locator(named(`Your answer: ${LATE}`, 'textbox')).wait()
  await page.keyboard.type('Until noon on ')
  send({ type: 'permission_resolved', id: 'later' })
  // The focus has to be in the message box before the typing goes on, or the next letters would be
  // lost. The space at the end of the draft must survive the move, as "Sundays" is typed right
  // after it.
  await page.waitForFunction(() => document.activeElement?.matches('.composer textarea'))
  await page.keyboard.type('Sundays')
  expect(await page.$eval('.composer textarea', box => box.value)).toBe('Until noon on Sundays')
})

test('several questions are sent once all have an answer', async () => {
  const many = {
    question: 'Which days?',
    header: 'Days',
    multiSelect: true,
    options: [{ label: 'Mon' }, { label: 'Tue' }],
  }
  // The second request has an empty list of questions, so it has to show as an ordinary step card.
  const { page, actions, send } = await openWith(
    asks('two', [{ question: LATE, options }, many]),
    asks('odd', []),
  )
  await page.locator('::-p-text(2 questions for you)').wait()
  // What can't be read as questions is asked like any other step.
  await page.locator('.ask:not(.asked)').wait()

  // "Tue" is ticked before "Mon", yet the answer below reads "Mon, Tue, a holiday": options keep
  // the order in which they were offered, and the person's own words come last.
  await page.locator(named('Tue', 'checkbox')).click()
  await page.locator(named('Mon', 'checkbox')).click()
  await page.locator(named('Something else', 'checkbox')).click()
  await page.keyboard.type('a holiday')
  // The first question has no answer yet, so Enter must not send and the send button stays
  // disabled.
  await page.keyboard.press('Enter')
  expect(await offersToSend(page)).toBe(false)
  // What was chosen and written is there again after a look elsewhere, and when the page loads again.
  await page.locator('[data-tour=home]').click()
  await page.locator(named('Open conversation', 'button')).click()
  await page.locator('.chat .asked').wait()
  await page.reload()
  // Only the first question is answered after the reload. The days in the answer below must
  // therefore come from what was kept.
  await page.locator(named('Never', 'radio')).click()
  await page.locator(named('Send answers', 'button')).click()
  await expect
    .poll(() => actions)
    .toEqual([
      {
        type: 'permission_decision',
        id: 'two',
        allow: true,
        answers: { [LATE]: 'Never', 'Which days?': 'Mon, Tue, a holiday' },
      },
    ])

  // When a question waits no longer by then, their words are in the message box.
  send(
    { type: 'permission_resolved', id: 'two' },
    { type: 'permission', request: asks('later', [{ question: 'Since when?', options }]) },
  )
  await page.locator(named('Something else', 'button')).click()
  await page.locator(named('Your answer: Since when?', 'textbox')).wait()
  await page.keyboard.type('Since May')
  await page.locator('[data-tour=home]').click()
  await page.locator('main.business').wait()
  // The question ends while the person is on the home view, not in the chat where the words were
  // typed. They must turn up in the message box once the chat is opened again.
  send({ type: 'permission_resolved', id: 'later' })
  await page.waitForFunction(() => !document.querySelector('.asked'))
  await page.locator(named('Open conversation', 'button')).click()
  await expect.poll(() => page.$eval('.composer textarea', box => box.value)).toBe('Since May')
})

test('a step is explained to those who ask', async () => {
  const step = {
    toolName: 'Bash',
    input: { command: 'brew install pandoc' },
    risk: 'install',
    target: 'pandoc',
  } as const
  // `step` replaces both the tool and the input that `asks` fills in, so the empty list of
  // questions is dropped and this is a plain Bash request.
  const { page } = await openWith(asks('step', [], { ...step, job: 'Timetable' }))
  await page.locator('::-p-text(Juno wants to install pandoc, a document converter)').wait()
  await page.locator(named('What is Juno doing?', 'button')).click()
  await page.locator('::-p-text(Install a tool called pandoc on this)').wait()
  // The explanation comes in plain words first. The command itself appears after one more press.
  expect(await page.$('.step-why pre')).toBeNull()
  await page.locator(named('Show the exact step', 'button')).click()
  await page.locator('.step-why pre ::-p-text(brew install pandoc)').wait()
})

test.each([
  ['developer', 'Push finished work to github.com/shop/site?', 'Push it there after all'],
  ['simple', 'Send finished work to github.com/shop/site, too?', 'Send it there after all'],
] as const)('in the %s view, the person says where finished work goes', async (view, question, after) => {
  const offer = message({ kind: 'push_offer', place: 'github.com/shop/site' })
  // This offer was answered before the window opened, so the question looked for next belongs to
  // the other one.
  const kept = message({ kind: 'push_offer', place: 'old.example', resolved: 'kept' })
  const { page, actions } = await openWindow({ messages: { lead: [kept, offer] } }, { view })
  const { press, sees } = screenOf(page)
  await sees(question)
  await press('Keep it on this computer')
  // Keeping the work isn't final: after the no, a press can still send a yes.
  await press(after)
  await expect
    .poll(() => actions)
    .toMatchObject([
      { type: 'push_offer_decide', push: false },
      { type: 'push_offer_decide', push: true },
    ])
})

test.each([
  ['developer', 'Saved to About me.', 'in every project'],
  ['simple', 'Saved to You, in Settings.', 'in every business'],
] as const)(
  'in the %s view, what an agent learned is kept only if the person says so',
  async (view, ...told) => {
    const offer = (value: string, more = {}) =>
      message({ kind: 'profile_offer', field: 'expertise', value, ...more })
    // One offer is settled and one is open, and they show different notes. The first text in
    // `told` belongs to the saved "Bread", the second to "Cakes".
    const lead = [offer('Bread', { resolved: 'saved' }), offer('Cakes')]
    const { page, actions } = await openWindow({ messages: { lead } }, { view })
    const { press, sees, textsOf } = screenOf(page)
    await sees('Save “Cakes” to what you know?')
    // The list must match in length and order, with each note needing to contain its text rather
    // than equal it.
    expect(await textsOf('.ask .muted')).toEqual(told.map(text => expect.stringContaining(text)))
    await press('Save')
    await expect
      .poll(() => actions)
      .toMatchObject([{ type: 'profile_offer_decide', agentId: 'lead', save: true }])
  },
)
