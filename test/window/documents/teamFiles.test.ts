/** Files of a shared project, from one person's disk to another's. */
import { randomBytes } from 'node:crypto'
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, it } from 'vitest'
import { hasKeyring } from '../../kit/keyring'
import { answerFileDialog } from '../../kit/question'
import { screenOf } from '../../kit/screen'
import { WALK_MS } from '../../kit/teamApp'
import { type Teammate, teammates } from '../../kit/teammates'

const openDocuments = async ({ app: { page } }: Teammate) => {
  await page.locator('.place::-p-text(Documents)').click()
  return screenOf(page)
}

/**
 * A file input takes a path, so the content is written to that person's project folder first.
 */
const upload = async ({ app: { page }, project }: Teammate, name: string, content: Buffer): Promise<void> => {
  const path = join(project.folder, name)
  writeFileSync(path, content)
  const chooser = await page.waitForSelector('.docs input[type=file]')
  await chooser?.uploadFile(path)
}

it.runIf(hasKeyring)(
  'gives a teammate a file, which stays its uploader’s',
  { timeout: WALK_MS },
  async () => {
    const { ana, ben } = await teammates({ shared: true })
    // 2 * 1024 ** 2 is 2,097,152 bytes, which the page shows as 2 MB. Random content lets the
    // comparison at the end notice any lost or changed part.
    const film = randomBytes(2 * 1024 ** 2)
    const hers = await openDocuments(ana)
    await upload(ana, 'film.mp4', film)
    await hers.sees('2 MB of 5 GB used')

    const his = await openDocuments(ben)
    await his.press('File menu: film.mp4')
    await ben.app.page.locator('.menu ::-p-text(Download…)').wait()
    // This check doesn't wait, so it means something only once the menu is open. Waiting for its
    // Download entry comes first for that reason.
    expect(await ben.app.page.$('.menu-danger')).toBeNull()
    await ben.app.page.locator('.menu ::-p-text(Download…)').click()
    const copy = join(ben.project.folder, 'copy.mp4')
    await answerFileDialog(ben.app.page, copy)
    await his.sees('Saved to')
    expect(readFileSync(copy).equals(film)).toBe(true)

    // The wire is cut only after the download is saved and compared, so the failure can touch
    // nothing but the next upload.
    ben.wire.set('cut')
    await upload(ben, 'menu.txt', Buffer.from('Soup'))
    await his.sees("Couldn't upload: Can't reach the team server at")
  },
)
