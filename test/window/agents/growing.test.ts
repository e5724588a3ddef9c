import { mkdir, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { problemsOf } from '../../kit/accessibility'
import { startApp } from '../../kit/app'
import { failure, hold, scriptedModel, tool } from '../../kit/model'
import { temporaryProject } from '../../kit/project'
import { answerQuestion } from '../../kit/question'
import { screenOf } from '../../kit/screen'
import { TEAM_FILES } from '../../kit/team'
import { lead, message, openWindow } from '../../kit/window'

const person = (name: string) => ({
  name,
  role: `${name}'s trade`,
  instructions: 'Work.',
  why: 'It is needed.',
})

const recommend = (...names: readonly string[]) =>
  tool('mcp__office__recommend_team', { members: names.map(person), reasoning: 'Nobody sells yet.' })

test(
  'a team grows by recommendations, by a sub-team and by hand, and hands its work on',
  { timeout: 240_000 },
  async () => {
    const model = await scriptedModel()
    const explores = hold()
    model.on(/Recommend specialists we're missing/, explores, recommend('Cleo', 'Dev'))
    model.on(/Who else\?/, recommend('Eli', 'Fay'), 'These two.')
    model.on(/Think again/, recommend('Gus', 'Hal'), 'Rather these.')
    model.on(
      /We launch/,
      tool('mcp__office__propose_team', {
        lead: person('Ivy'),
        members: [person('Jo')],
        brief: 'Launch in May.',
      }),
      'A team for it.',
    )
    model.on(/set up your team/, 'I have the brief.')
    const project = await temporaryProject({ files: TEAM_FILES })
    const { page } = await startApp({ project, env: { APP_VIEW_DEFAULT: 'developer' } })
    const { named, press, type, sees, textsOf } = screenOf(page)
    const write = async (text: string, answer: string): Promise<void> => {
      await page.locator('.composer textarea').fill(text)
      await page.keyboard.press('Enter')
      await sees(answer)
      await page.waitForSelector('::-p-aria([name="Stop"])', { hidden: true })
    }

    await press('Recommend specialists')
    await sees('Exploring the project…')
    explores.release()
    await page.locator('.recommendations .check:has(:enabled) ::-p-text(Dev)').click()
    await press('Add 1 specialist')
    await sees('Added Cleo to the team.')

    await write('Who else?', 'These two.')
    await write('Think again', 'Rather these.')
    expect(await textsOf('.proposal-head .chip')).toEqual(['Replaced', 'Needs approval'])
    const blocked = join(project.folder, '.halvo/agents/hal.md.tmp')
    await mkdir(blocked)
    await page.locator('.proposal-waits .button-primary').click()
    await sees("Couldn't add them: ")
    await rm(blocked, { recursive: true })
    await page.locator('.proposal-waits .button-primary').click()
    await sees('Added Gus and Hal to the team.')
    expect(await project.git('status', '--short', '.halvo/agents')).toMatch(
      /^.*cleo\.md\n.*gus\.md\n.*hal\.md$/,
    )

    await write('We launch', 'A team for it.')
    await page.locator('.proposal .card-row-main').click()
    await press('Edit')
    await type('Brief', 'Launch in June.')
    await page.reload()
    await press('Create team')
    await expect.poll(() => model.requests.at(-1)?.text).toContain('Your brief:\n\nLaunch in June.')

    await press('Add a specialist')
    await type('Name', 'Kit')
    await type('Role', 'Cook')
    await type('Instructions', 'No fish.')
    const typed = () => page.$eval('dialog textarea', box => box.value)
    model.replies(failure(400))
    await press('Write with AI')
    await sees("Couldn't write the instructions: ")
    model.replies('You cook, and never fish.')
    await press('Write with AI')
    await expect.poll(typed).toBe('You cook, and never fish.')
    expect(await problemsOf(page)).toEqual([])
    await press('Undo')
    await expect.poll(typed).toBe('No fish.')
    await press('Add specialist')
    await page.waitForSelector('dialog', { hidden: true })
    expect(await project.read('.halvo/agents/kit.md')).toMatch(/No fish\.\n$/)

    model.replies('## Goal\nLunch.')
    await page.locator('.sidebar ::-p-text(Kit)').click({ button: 'right' })
    await named('Hand off to a teammate…', 'menuitem').click()
    await sees('This project has no remote to push to yet.')
    await type('For', 'Kim')
    await page.keyboard.press('Enter')
    await sees('Handoff saved in .halvo/handoffs/')

    model.replies('The menu is half done.')
    await project.write({
      '.halvo/handoffs/h1.md': '---\nagentId: ada\nfrom: Kim\nstatus: open\n---\nGo on.',
    })
    await press('Pick up')
    await sees('The menu is half done.')
  },
)

const members = ['Ada', 'Ben', 'Cleo'].map(person)
const roster = {
  id: 'r',
  kind: 'roster',
  status: 'proposed',
  createdAt: 0,
  fromId: 'lead',
  agent: person('Ada'),
  members,
} as const

test("the sidebar's names come one by one, and nobody bypasses permissions without a second yes", async () => {
  const { page, send, actions } = await openWindow()
  const { press, choose, textsOf } = screenOf(page)
  for (const count of [1, 2]) {
    send({ type: 'agent', agent: { ...lead, recommending: { draft: members.slice(0, count) } } })
    await expect.poll(() => textsOf('.recommendations :has(> :checked:disabled)')).toHaveLength(count)
  }
  send({ type: 'proposal', proposal: { ...roster, inSidebar: true } })
  const modes = () => textsOf('.recommendations .select-value')
  await choose('Permissions for everyone', 'auto')
  await choose('Permissions for Cleo', '')
  await choose('Permissions for everyone', 'bypassPermissions')
  expect(await answerQuestion(page, 'Cancel')).toContain('Bypass permissions for everyone?')
  await expect.poll(modes).toEqual(['Mixed', 'Auto', 'Auto', 'Project default'])

  await page.focus('.recommendations input')
  for (const key of ['ArrowUp', 'ArrowDown', 'Space'] as const) await page.keyboard.press(key)
  await press('Add 2 specialists')
  await expect
    .poll(() => actions.at(-1))
    .toEqual({
      type: 'proposal_decision',
      proposalId: 'r',
      approve: true,
      start: false,
      selected: [0, 2],
      modes: { 0: 'auto', 1: 'auto' },
    })
})

test('in the Focused view a kickoff has no modes, and can start without anybody', async () => {
  const proposal = { ...roster, members: [person('Ada')], plan: { goal: 'Open', cards: [{ title: 'Menu' }] } }
  const messages = { lead: [message({ kind: 'proposal', proposalId: 'r' })] }
  const { page, actions } = await openWindow({ proposals: [proposal], messages }, { view: 'simple' })
  await page.locator('.suggestion input').click()
  expect(await page.$('.proposal select')).toBeNull()
  await screenOf(page).press('Start the goal')
  await expect.poll(() => actions.at(-1)).toMatchObject({ approve: true, start: true, selected: [] })
})

test('a re-plan is decided on its card', async () => {
  const changes = [{ cardId: 'menu', why: 'Soup is out.', brief: 'Stew.', doneWhen: 'It is served.' }]
  const autopilot = { entries: [], totalUsd: 0, changedCardId: 'stock', changes }
  const messages = { lead: [message({ kind: 'proposal', proposalId: 'r' })] }
  const { page, actions } = await openWindow({
    proposals: [{ ...roster, kind: 'autopilot', autopilot }],
    messages,
  })
  await screenOf(page).press('Update the cards')
  await expect
    .poll(() => actions.at(-1))
    .toEqual({ type: 'proposal_decision', proposalId: 'r', approve: true })
})
