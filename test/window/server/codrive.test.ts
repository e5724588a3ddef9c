/*
 * Runs two apps side by side: Ana lets Ben drive her agent Ada, Ben writes to it from his window,
 * and Ana takes the access back. Each side waits until the other's step is visible before it goes
 * on. The answer comes from a scripted model, so the texts are known beforehand.
 */
import { expect, it } from 'vitest'
import { hasKeyring } from '../../kit/keyring'
import { scriptedModel } from '../../kit/model'
import { TEAM_FILES } from '../../kit/team'
import { WALK_MS } from '../../kit/teamApp'
import { type Teammate, teammates } from '../../kit/teammates'

const press = ({ app: { page } }: Teammate, words: string): Promise<void> =>
  page.locator(`::-p-text(${words})`).click()

it.runIf(hasKeyring)(
  'lends a hire to a teammate, who drives it until access is revoked',
  async () => {
    const model = await scriptedModel()
    model.on(/Write a menu/, 'Soup, then cake.')
    const { ana, ben } = await teammates({ shared: true, files: TEAM_FILES })
    await press(ana, 'Chat')
    await press(ana, 'Let someone drive')
    const agents = await ana.app.page.waitForSelector('::-p-aria([name="Agent"][role="combobox"])')
    await agents?.select('ada')
    await press(ana, 'Give access')
    await ana.app.page.waitForSelector('::-p-text(Ben drives Ada)')

    await press(ben, 'Chat')
    await press(ben, "Drive Ana's agent")
    await ben.app.page.waitForSelector("::-p-text(Driving Ana's Ada)")
    await ben.write('Write a menu')
    // What Ben sees and what Ana's office keeps must be the same two messages, with his name in
    // front of his own. One model request proves that the turn ran once, not once in each app.
    const chat = ['[Ben, co-driving] Write a menu', 'Soup, then cake.']
    await expect.poll(() => ben.textsOf('.drive-messages > *'), { timeout: 40_000 }).toEqual(chat)
    expect((await ana.office()).messages.ada).toMatchObject(chat.map(text => ({ text })))
    expect(model.requests).toHaveLength(1)

    await press(ana, 'Revoke')
    await ben.app.page.waitForSelector('[placeholder="Message #Project"]')
    expect((await ben.textsOf('.codrive')).join()).not.toContain('Drive Ana')
  },
  WALK_MS,
)
