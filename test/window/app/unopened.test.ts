import { rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { startApp } from '../../kit/app'
import { endEngine } from '../../kit/engine'
import { temporaryProject } from '../../kit/project'

test('a project that can’t be opened says so, and so do damaged settings', async () => {
  const project = await temporaryProject()
  const app = await startApp({ project })
  // An app that runs would bring the folder back.
  await endEngine(app.engine)
  await rm(join(project.folder, '.halvo'), { recursive: true })
  await writeFile(join(project.folder, '.halvo'), 'A file in the place of the folder')
  await writeFile(join(app.userData, 'settings.json'), '{"view":{"mode":"developer"}')
  await app.restart()
  await app.page.locator("[role=alert] ::-p-text(couldn\\'t be opened)").wait()
  await app.page.locator('[role=alert] ::-p-text(settings.json: it is damaged)').wait()
  for (const left of [1, 0]) {
    await app.page.locator('[role=alert] button').click()
    await expect.poll(async () => (await app.page.$$('[role=alert]')).length).toBe(left)
  }
})
