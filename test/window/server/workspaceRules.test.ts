/** Two people of one team: what one allows, the other's agents keep to. */
import { expect, it } from 'vitest'
import type { WorkspaceRules } from '../../../src/shared/server/teamServer'
import { hasKeyring } from '../../kit/keyring'
import { scriptedModel, tool } from '../../kit/model'
import { WALK_MS } from '../../kit/teamApp'
import { teammates } from '../../kit/teammates'

it.runIf(hasKeyring)(
  'a teammate’s next turn obeys, also when the server is gone',
  { timeout: WALK_MS },
  async () => {
    const model = await scriptedModel()
    // Answers any prompt, so that the turns for "first" and the like need no script of their own.
    model.on(() => true, 'Noted.')
    const { ana, ben, team } = await teammates({ shared: true, env: model.env })
    // Reads the current rules and lays the change over them, since saving takes the whole set.
    // That is why the plan mode set first still holds after the caps are changed.
    const setRules = (changed: Partial<WorkspaceRules>): Promise<void> =>
      ana.app.page.evaluate(
        async (teamId, rules) =>
          globalThis.app.setWorkspaceRules({ ...(await globalThis.app.workspaceRules(teamId)), ...rules }),
        team,
        changed,
      )
    // Asks through Ben's app and by project, so it shows what his agents go by and not what Ana's
    // side has saved.
    const rulesOf = () => ben.app.page.evaluate(() => globalThis.app.projectWorkspaceRules('project'))
    await expect.poll(rulesOf).toMatchObject({ maxPermissionMode: 'bypassPermissions' })

    await setRules({ maxPermissionMode: 'plan' })
    await expect.poll(rulesOf).toMatchObject({ maxPermissionMode: 'plan' })
    model.on(
      /write it down/,
      tool('Write', { file_path: `${ben.project.folder}/a.txt`, content: 'x' }),
      'No.',
    )
    await ben.write('write it down')
    // The refused write is reported back to the model, so the reason turns up in its next request.
    await expect.poll(() => model.requests.at(-1)?.text).toContain('only let agents plan')

    // The turn that reaches the cap is the last one, though nobody can be told of it.
    await ben.app.page.evaluate(() => globalThis.app.setDevFlags({ unlimitedUsage: false }))
    const budget = async () => (await ben.office()).teamBudget
    // A cap far out of reach makes the office report what Ben has spent without stopping him.
    await setRules({ personMonthlyUsd: 1000 })
    await expect.poll(budget).toMatchObject({ personCap: 1000, person: expect.any(Number) })
    const spent = (await budget())?.person ?? 0
    expect(spent).toBeGreaterThan(0)
    // Leaves room for a sliver of a turn. With 0.02 spent, the cap is 0.02001: "first" may start
    // because he is still below it, and its cost takes him over, so "second" is held back.
    await setRules({ personMonthlyUsd: spent + 0.000_01 })
    await expect.poll(budget).toMatchObject({ personCap: spent + 0.000_01 })
    // From here the server can't add anything up, so the app has to count the turn itself.
    ben.wire.set('cut')
    const chat = () => ben.textsOf('.transcript')
    await ben.write('first')
    // Has to come before the idle check, which would also pass before the turn has begun.
    await expect.poll(() => model.requests.at(-1)?.text).toContain('first')
    const isIdle = async () => (await ben.office()).agents.every(({ status }) => status === 'idle')
    await expect.poll(isIdle).toBe(true)
    await ben.write('second')
    await expect.poll(chat).toEqual([expect.stringContaining('Paused: you')])
    expect(model.requests.at(-1)?.text).not.toContain('second')

    // A start without a network goes by the last rules until it can read newer ones.
    await ben.app.restart()
    // Still cut off, and not polled: the last known rules must be there as soon as the app is.
    expect(await rulesOf()).toMatchObject({ maxPermissionMode: 'plan' })
    await setRules({ maxPermissionMode: 'default' })
    ben.wire.set('up')
    await expect.poll(rulesOf).toMatchObject({ maxPermissionMode: 'default' })
    await ben.app.page.evaluate(() => globalThis.app.unshareProject('project'))
    // Without a share, no team's rules apply to the project.
    expect(await rulesOf()).toBeNull()
  },
)
