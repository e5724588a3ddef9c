/** From the first start on a new computer to the home of a business, in the whole app. */
import { readdirSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { problemsOf } from '../../kit/accessibility'
import { startApp } from '../../kit/app'
import { hold, scriptedModel, tool } from '../../kit/model'
import { hasOwnClaude, newComputer } from '../../kit/newComputer'
import { screenOf } from '../../kit/screen'

/**
 * One area comes with a hire and the other without, which is why the choice later reads "Manager
 * and one hire".
 */
const areas = [
  {
    name: 'Bookings',
    covers: 'Filling the slow weekdays',
    hire: { name: 'Iris', role: 'Booking assistant', why: '', responsibilities: '', scope: '', check: '' },
  },
  { name: 'Reviews', covers: 'Answering what people write' },
]

const setup = tool('mcp__office__propose_setup', {
  areas,
  reasoning: 'Bookings come back every week, so they have earned a hire.',
})

test.skipIf(hasOwnClaude)(
  'a new person gets to a business of their own, whatever is missing, and however often the app is killed',
  async () => {
    const model = await scriptedModel()
    const computer = await newComputer(model, { git: false })
    const app = await startApp({ env: { ...computer.env, FIRST_RUN_ANSWERED: undefined } })
    /** The page is another one after each restart. */
    const now = () => screenOf(app.page)
    // Each call asks for the current page again. Helpers taken once from `now()` would still point
    // to the page that was killed.
    const [sees, press] = [(text: string) => now().sees(text), (name: string) => now().press(name)]
    /** The app is killed, and comes back where it was. */
    const killedOn = async (text: string): Promise<void> => {
      // Seeing the text first makes sure that the app dies on this screen and not on the one
      // before it.
      await sees(text)
      expect(await problemsOf(app.page)).toEqual([])
      await app.kill()
      await sees(text)
    }

    await killedOn('Your business, run by a team that knows it.')
    await app.page.keyboard.press('Enter')
    await sees('Not installed')
    await killedOn('Connect your AI')
    await press('Install')
    await sees('Check your internet connection and try again.')
    expect(
      await app.page.$eval('.first-actions .button-primary', button => button.matches(':disabled')),
    ).toBe(true)

    // The first try had to fail without a network, and the way on stayed disabled. Now the same
    // button must work, with no restart in between.
    computer.network('online')
    await press('Install')
    await press('Sign in')
    await press('Open')
    // The browser must have been opened, exactly once, before the sign-in there can count as done.
    await expect.poll(() => computer.opened).toHaveLength(1)
    computer.claude.behave({ signedInByBrowser: true })
    await press('Continue')

    await killedOn('What takes most of your time right now?')
    // The spaces around the name are there to be dropped: the next heading and the folder at the
    // end both read "Mango Tuesday".
    await now().type('Business name', ' Mango Tuesday ')
    await app.page.keyboard.press('Enter')
    await killedOn('What does Mango Tuesday do?')
    await now().type('What the business does', 'We run a two-chair barbershop in Austin.')
    await press('Continue')
    await killedOn('Where do you most need help?')

    // The app is killed while the first reply is held, so "Lost." never arrives. After the restart
    // the request goes out again and meets the second hold, which keeps the waiting screen up
    // until `again` is released.
    const [reading, again] = [hold(), hold()]
    model.replies(reading, 'Lost.')
    model.replies(again, 'Good to meet you.\n\nWho **books** most? A rough idea is fine.')
    await now().type('What you want help with first', 'More bookings on slow weekdays.')
    await press('Meet your manager')
    await reading.reached
    await killedOn('Your manager is reading that…')
    again.release()
    await killedOn('Who books most?')
    // The reply is taken apart: the greeting is left out, the question becomes the heading without
    // its asterisks, and what follows the question stands below it.
    expect(await now().textsOf('.first-head p')).toEqual(['A rough idea is fine.'])

    // What they write while they are signed out goes again after the next sign-in.
    computer.claude.behave({ account: null, signedInByBrowser: false })
    await now().type('Your answer', 'Regulars.')
    await press('Continue')
    await sees("Your AI plan isn't connected.")
    // The first of these asks for something the person has already described. The app answers it
    // by itself from that description, so the person only gets to see the second question.
    model.replies('What does your shop sell?')
    model.replies('Which day is the slowest?\n\n1. Monday\n2. Tuesday')
    await press('Connect your AI')
    await press('Sign in')
    computer.claude.behave({ signedInByBrowser: true })
    await sees('Which day is the slowest?')
    expect(await now().textsOf('.first-list li')).toEqual(['Monday', 'Tuesday'])
    expect(model.requests.at(-1)?.text).toContain(
      'You already know that from what I told you: We run a two-chair',
    )

    model.replies("Here's what I heard:\n\n- A barbershop", setup, 'The setups are waiting for you.')
    await press('Skip')
    await killedOn('Pick a setup')
    expect(await now().textsOf('.first-setup h2')).toEqual(['Just a manager', 'Manager and one hire'])

    // This answers everything from here on. Up to now each reply was queued for one request, so
    // the order of the talk was fixed.
    model.on(() => true, 'Fine.')
    await app.page.locator('.first-setup .button-primary').click()
    await app.page.waitForSelector('main[aria-label=Home]')
    await sees('Iris')
    const documents = join(computer.env.HOME ?? '', 'Documents', 'Halvo')
    expect(readdirSync(documents)).toEqual(['Mango Tuesday'])
    const briefs = await app.page.evaluate(async () => {
      const [office] = Object.values((await window.app.getSnapshot()).offices)
      return office?.messages.lead
        ?.filter(({ kind }) => kind === 'user')
        .map(message => 'text' in message && message.text)
    })
    // "Regulars." is there twice because the first one failed while signed out and was sent again.
    // The brief is there once, although the app was killed while it was being read. The last two
    // come from the app's own answer and from Skip.
    expect(briefs).toEqual([
      expect.stringContaining('Where I most need help: More bookings on slow weekdays.'),
      'Regulars.',
      'Regulars.',
      expect.stringContaining('You already know that'),
      'Skip that one. Go with your best guess.',
    ])
  },
)
