import { rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { startApp } from '../../kit/app'
import { endEngine } from '../../kit/engine'
import { temporaryProject } from '../../kit/project'

test('a project that can’t be opened says so', async () => {
  const project = await temporaryProject()
  const app = await startApp({ project })
  // An app that runs would bring the folder back.
  await endEngine(app.engine)
  await rm(join(project.folder, '.halvo'), { recursive: true })
  await writeFile(join(project.folder, '.halvo'), 'A file in the place of the folder')
  await app.restart()
  await app.page.locator("[role=alert] ::-p-text(couldn\\'t be opened)").wait()
  await app.page.locator('[role=alert] button').click()
  await expect.poll(() => app.page.$('[role=alert]')).toBeNull()
})
