/** Files of a shared project, from one person's disk to another's. */
import { createHash, randomBytes } from 'node:crypto'
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, it } from 'vitest'
import { MAX_FILE_BYTES } from '../../../src/shared/documents/files'
import { hasKeyring } from '../../kit/keyring'
import { answerFileDialog } from '../../kit/question'
import { screenOf } from '../../kit/screen'
import { WALK_MS } from '../../kit/teamApp'
import { type Teammate, teammates } from '../../kit/teammates'

const openDocuments = async ({ app: { page } }: Teammate) => {
  await page.locator('.place::-p-text(Documents)').click()
  return screenOf(page)
}

it.runIf(hasKeyring)(
  'a file goes to a teammate whole, and stays the uploader’s',
  { timeout: 2 * WALK_MS },
  async () => {
    const { ana, ben } = await teammates({ shared: true })
    const shot = async (name: string, { app }: Teammate) => {
      if (process.env.SHOTS)
        await app.page.screenshot({ path: `${process.env.SHOTS}/${name}.png` as `${string}.png` })
    }
    const content = randomBytes(MAX_FILE_BYTES)
    const film = join(ana.project.folder, 'A film of the whole bakery on the morning of the opening day.mp4')
    writeFileSync(film, content)
    const hers = await openDocuments(ana)
    await shot('files-empty', ana)
    const chooser = await ana.app.page.waitForSelector('.docs input[type=file]')
    const at = Date.now()
    await chooser?.uploadFile(film)
    for (let i = 0; i < 12; i++) {
      await new Promise(r => setTimeout(r, 150))
      await shot(`files-up-${i}`, ana)
    }
    await hers.sees('50 MB of 5 GB used')
    console.log('uploaded in', Date.now() - at)
    await shot('files-ana', ana)

    const his = await openDocuments(ben)
    await his.sees('A film of')
    await shot('files-ben', ben)
    await ben.app.page.locator('[aria-label^="File menu: A film"]').click()
    await ben.app.page.locator('.menu ::-p-text(Download)').wait()
    expect(await ben.app.page.$('.menu-danger')).toBeNull()
    await shot('files-menu', ben)
    await ben.app.page.locator('.menu ::-p-text(Download)').click()
    const copy = join(ben.project.folder, 'film.mp4')
    await answerFileDialog(ben.app.page, copy)
    await his.sees('Saved to')
    expect(createHash('sha256').update(readFileSync(copy)).digest('hex')).toBe(
      createHash('sha256').update(content).digest('hex'),
    )

    ben.wire.set('cut')
    const other = join(ben.project.folder, 'menu.txt')
    writeFileSync(other, 'Soup')
    await (await ben.app.page.waitForSelector('.docs input[type=file]'))?.uploadFile(other)
    await his.sees("Can't reach the team server")
    await shot('files-cut', ben)
    ben.wire.set('up')
    for (const [name, theme, size] of [
      ['light', 'light', { width: 760, height: 520 }],
      ['dark', 'dark', { width: 760, height: 520 }],
      ['dark-wide', 'dark', { width: 1400, height: 900 }],
    ] as const) {
      await ben.app.page.emulateMediaFeatures([{ name: 'prefers-color-scheme', value: theme }])
      await ben.app.page.setViewport(size)
      await new Promise(r => setTimeout(r, 800))
      await shot(`files-${name}`, ben)
    }
  },
)
