/** A file on its whole way: from the person's disk through the composer to the model, and into the chat for good. */
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { startApp } from '../../kit/app'
import { scriptedModel } from '../../kit/model'
import { temporaryProject } from '../../kit/project'

const PICTURE =
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg=='

test('an attached picture reaches the model, and stays in the chat after a restart', async () => {
  const model = await scriptedModel()
  const project = await temporaryProject({
    files: { 'logo.png': Buffer.from(PICTURE, 'base64'), 'prices.csv': 'soup,7' },
  })
  const app = await startApp({ project })
  const chooser = await app.page.waitForSelector('input[type=file]')
  await chooser?.uploadFile(join(project.folder, 'logo.png'), join(project.folder, 'prices.csv'))
  model.replies('A red dot.')
  await app.page.locator('.composer textarea').fill('What is this?')
  await app.page.keyboard.press('Enter')
  await app.page.locator('::-p-text(A red dot.)').wait()
  expect(JSON.stringify(model.requests[0]?.body.messages)).toContain(`"data":"${PICTURE}"`)
  expect(model.requests[0]?.text).toMatch(
    /What is this\?\n\nAttached files .*\n- .*logo\.png .*\n- .*prices\.csv /,
  )

  /** The names in the chat, once the picture is drawn. */
  const sent = async (): Promise<string | undefined> => {
    await app.page.waitForFunction(
      () => document.querySelector<HTMLImageElement>('.sent-picture img')?.naturalWidth === 1,
    )
    return app.page.$eval('.attachments', files => files.textContent)
  }
  expect(await sent()).toContain('prices.csv')
  await app.restart()
  expect(await sent()).toContain('prices.csv')
})
