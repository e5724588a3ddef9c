import { expect, test, vi } from 'vitest'
import { startApp } from '../../kit/app'
import { scriptedModel } from '../../kit/model'
import { temporaryProject } from '../../kit/project'
import { screenOf } from '../../kit/screen'
import { WALK_MS } from '../../kit/teamApp'

vi.setConfig({ testTimeout: WALK_MS })

test('an owner begins a second business from its kind, leaves, and begins again', async () => {
  const model = await scriptedModel()
  model.on(() => true, 'Noted.')
  model.on(/Night meals/, 'Who would buy the first box?')
  const { page } = await startApp({ project: await temporaryProject(), home: true })
  const { press, sees, type, textsOf } = screenOf(page)
  const businesses = () => textsOf('.business-card h2')

  await press('Your businesses')
  await press('Client work or an agency')
  await sees('A new client business')
  await press('Your businesses')
  await expect.poll(businesses).toEqual(['Project'])

  await press("A new idea I'm testing")
  await sees('A new idea')
  await type('Business name', 'Night meals')
  await type('What the business does', 'Meal boxes for night-shift nurses.')
  await press('Continue')
  await type('What you want help with first', 'Would anyone pay for one?')
  await press('Meet your manager')
  await sees('Who would buy the first box?')
  expect(model.requests.map(({ text }) => text).join('\n')).toContain("a new idea I'm testing")
  await press('Your businesses')
  await expect.poll(businesses).toEqual(['Night meals', 'Project'])
  await expect
    .poll(() => textsOf('.business-card .business-name p'))
    .toEqual(['Avery, no hires yet', 'Lead, no hires yet'])
})
