/*
 * Sends an agent from Ana's project through the team's library into Ben's, then follows later
 * changes to it. Ana changes the agent directly in her app and shares it by the menu; Ben adds,
 * updates or declines by the dialogs he sees. His copy is read from the agent files after each
 * step, so a refused update can be told from a taken one.
 */
import { expect, it } from 'vitest'
import type { AgentPatch } from '../../../src/shared/channels/agents'
import { hasKeyring } from '../../kit/keyring'
import { answerQuestion } from '../../kit/question'
import { screenOf } from '../../kit/screen'
import { TEAM_FILES } from '../../kit/team'
import { WALK_MS } from '../../kit/teamApp'
import { type Teammate, teammates } from '../../kit/teammates'

const filesOf = ({ app }: Teammate) => app.page.evaluate(() => globalThis.app.listAgentFiles('project'))

it.runIf(hasKeyring)(
  'lends an agent from project to project, and offers what changes in it',
  { timeout: WALK_MS },
  async () => {
    const { ana, ben } = await teammates({ shared: true, files: TEAM_FILES })
    const [anas, bens] = [screenOf(ana.app.page), screenOf(ben.app.page)]
    const change = (patch: AgentPatch) =>
      ana.app.page.evaluate(sent => globalThis.app.updateAgent('project', 'ada', sent), patch)
    const share = async (): Promise<void> => {
      await anas.press('More for Ada')
      await ana.app.page.locator('::-p-text(Share to library)').click()
      await expect.poll(() => anas.textsOf('.sidebar-said')).toEqual(["Ada is in Harbour Bakery's library."])
    }
    await change({ instructions: 'Write.', permissionMode: 'bypassPermissions' })
    await share()

    await bens.press('Add a specialist')
    await ben.app.page.locator('::-p-text(From library)').click()
    await bens.press('Add to project')
    expect(await answerQuestion(ben.app.page, 'Add to project')).toContain('Bypass permissions for Ada?')
    // The copy has an id of its own, ada-2, and is undefined until the file exists, so the first
    // look has to poll.
    const copy = async () => (await filesOf(ben)).find(({ id }) => id === 'ada-2')
    const added = { name: 'Ada', role: 'Writer', instructions: 'Write.', permissionMode: 'bypassPermissions' }
    await expect.poll(copy).toMatchObject(added)

    await change({ instructions: 'Write well.', permissionMode: '' })
    await share()
    // The reload makes his window ask for library updates anew.
    await ben.app.page.reload()
    await bens.press('1 library update')
    await bens.sees('Write well.')
    // The dialog is still open when it changes once more.
    await change({ role: 'Editor' })
    await share()
    await bens.press('Update')
    const problem = "Couldn't update Ada: It changed again. Look at the new version."
    await expect.poll(() => bens.textsOf('.dialog-foot p')).toEqual([problem])
    // The refused update must leave nothing behind: the copy is still as it was first added,
    // without even the older change.
    expect(await copy()).toMatchObject(added)
    await bens.sees('Editor')
    await bens.press('Update')
    await expect.poll(copy).toMatchObject({ role: 'Editor', instructions: 'Write well.' })
    // Ana's empty mode removes the field from his copy; it isn't stored as an empty string.
    expect((await copy())?.permissionMode).toBeUndefined()

    await change({ role: 'Publisher' })
    await share()
    await ben.app.page.reload()
    await bens.press('1 library update')
    await bens.press('Keep mine')
    await ben.app.page.waitForSelector('body:not(:has(.library-updates))')
    expect(await copy()).toMatchObject({ role: 'Editor' })
    // Declining also settles the matter: the Publisher version isn't offered again.
    expect(await ben.app.page.evaluate(() => globalThis.app.libraryUpdates('project'))).toEqual([])
  },
)
