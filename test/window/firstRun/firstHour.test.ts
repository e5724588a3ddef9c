/** A developer's first hour: the two questions, the sample, its tour and its sprint, and the home that shows it. */
import { expect, test } from 'vitest'
import { problemsOf } from '../../kit/accessibility'
import { startApp } from '../../kit/app'
import { showBoard } from '../../kit/board'
import { hold, scriptedModel } from '../../kit/model'
import { temporaryProject } from '../../kit/project'
import { screenOf } from '../../kit/screen'
import { finish } from '../../kit/teamApp'

test('someone who never said how they work is asked, tours the sample by keyboard and starts its sprint', async () => {
  const model = await scriptedModel()
  // Nothing releases this hold, so the sprint's task is still being worked on when the project
  // card is read further down.
  const works = hold()
  model.on(() => true, 'Noted.')
  model.on(/New task from/, works, finish, 'It is done.')
  const started = await startApp({
    project: await temporaryProject(),
    env: { FIRST_RUN_ANSWERED: undefined },
  })
  const titled = (title: string): Promise<unknown> =>
    started.page.locator(`dialog h2::-p-text(${title})`).wait()
  const choose = (words: string): Promise<void> => started.page.locator(`.choice ::-p-text(${words})`).click()

  await titled('How do you want to work?')
  // Neither Escape nor a click in the corner may close the question. The choice that follows would
  // find nothing to click if one of them did.
  await started.page.keyboard.press('Escape')
  await started.page.mouse.click(5, 5)
  expect(await problemsOf(started.page)).toEqual([])
  await choose('Advanced')
  await titled('How will you use projects?')
  // The restart falls between the two questions: the first answer must be kept, and only the
  // second question asked again.
  await started.restart()
  await titled('How will you use projects?')
  await choose('Projects are parts of one business')

  // These are taken after the restart because they stay bound to one page. `titled` and `choose`
  // read `started.page` on each call, so they work before and after it.
  const { page } = started
  const { press, sees, textsOf } = screenOf(page)
  const { keyboard } = page
  await page.setViewport({ width: 1400, height: 900 })
  await page.waitForSelector('dialog', { hidden: true })
  await press('All projects')
  await press('Try a sample')
  await titled('Talk to your lead')
  const heading = async (): Promise<string> =>
    (await textsOf('.tour-card > p:first-child, .tour-card h2')).join(' ')
  expect(await heading()).toMatch(/^1 of \d Talk to your lead$/)
  // Enter and the right arrow go on, the left arrow goes back: from step 1 the walk is 2, 3, 2, 3,
  // 4. The dot in each pattern stands for the number of steps. The heading is read straight after
  // the key, so the card has to change without delay.
  for (const [key, next] of [
    ['Enter', '2 of . Your team'],
    ['ArrowRight', '3 of . Plan a sprint'],
    ['ArrowLeft', '2 of . Your team'],
    ['ArrowRight', '3 of . Plan a sprint'],
    ['Enter', '4 of . The board'],
  ] as const) {
    await keyboard.press(key)
    expect(await heading()).toMatch(new RegExp(next))
  }
  expect(await problemsOf(page)).toEqual([])
  // The tour's length isn't fixed here. The loop ends on the step whose heading ends with "You",
  // and the Enter after it closes the tour.
  while (!(await heading()).endsWith('You')) await keyboard.press('ArrowRight')
  await keyboard.press('Enter')
  await page.waitForSelector('dialog', { hidden: true })

  // The settings are read and written back with one field changed, so the others keep their
  // values. This has to happen before the sprint starts.
  await page.evaluate(async () => {
    const sample = (await app.getSnapshot()).projects.find(({ name }) => name === 'Rediv (sample)')
    const settings = await app.getProjectSettings(sample?.id ?? '')
    await app.setProjectSettings(sample?.id ?? '', { ...settings, autoApproveTasks: true })
  })
  await showBoard(page)
  await press('Start sprint')
  await expect.poll(() => textsOf('.sidebar-row')).toContainEqual(expect.stringMatching(/Writer/))
  await page.locator('.sidebar ::-p-text(Agents)').click()
  await sees('Write the hero headline and subline')

  await press('All projects')
  const sample = () => textsOf('.project-card')
  await expect
    .poll(sample)
    .toContainEqual(expect.stringMatching(/^RRediv \(sample\).*1 working1 running0 done/))
  expect(await problemsOf(page)).toEqual([])
  await page.locator('.segment[data-tip=List]').click()
  await page.waitForSelector('.projects-list')
  await page.locator('.segment[data-tip^=Standup]').click()
  await sees('Since yesterday')
  await press('Generate standup')
  await sees('Since the last standup, 1d ago')
  await expect
    .poll(() => textsOf('.standup-lines'))
    .toEqual([expect.stringContaining('“Write the hero headline and subline” (Writer')])
  expect(await problemsOf(page)).toEqual([])
  // The standup must outlast the app: after the restart its lines are expected without a click on
  // the view or on the button.
  await started.restart()
  await started.page.locator('.standup-lines').wait()
})
