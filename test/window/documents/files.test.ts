/** Files in Documents, from the person's disk to the project's folder and back. */
import { chmodSync, readFileSync, truncateSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { MAX_FILE_BYTES } from '../../../src/shared/documents/files'
import { startApp } from '../../kit/app'
import { temporaryProject } from '../../kit/project'
import { answerFileDialog } from '../../kit/question'
import { screenOf } from '../../kit/screen'

/**
 * `Buffer.from` makes these the bytes that the saved copy is compared with later.
 */
const PICTURE = Buffer.from(
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==',
  'base64',
)

/** Stands for the system's opener, which knows no program for spreadsheets. */
const OPENER = '#!/bin/sh\ncase "$1" in *.xlsx) exit 3;; esac\n'

test('files are picked, dropped, looked at, saved and deleted, and a pulled list does no harm', async () => {
  // The keys are also the names handed to the file chooser. `whole` and `large` start empty and
  // get their size below.
  const files = { 'logo.png': PICTURE, 'run.sh': 'ls', empty: '', 'a.xlsx': 'x', whole: '', large: '' }
  const project = await temporaryProject({ files: { ...files, 'bin/xdg-open': OPENER, 'folder/a': '' } })
  const at = (path: string): string => join(project.folder, path)
  // Truncating to more than a file's size fills it with zero bytes, so nothing large has to be
  // written from memory. `whole` is exactly at the limit and is taken; `large` is one byte over
  // and is refused.
  truncateSync(at('whole'), MAX_FILE_BYTES)
  truncateSync(at('large'), MAX_FILE_BYTES + 1)
  chmodSync(at('bin/xdg-open'), 0o755)
  // The project's `bin` comes first, so a search for `xdg-open` finds the script above before the
  // system's own.
  const PATH = `${at('bin')}:${process.env.PATH}`
  const app = await startApp({ project, env: { APP_VIEW_DEFAULT: 'developer', PATH } })
  // It runs again after the restart, because the helpers are bound to the page they were made
  // from. The drag at 900, 500 counts on this window size.
  const openDocuments = async () => {
    await app.page.setViewport({ width: 1400, height: 900 })
    await app.page.locator('.sidebar ::-p-text(Documents)').click()
    return screenOf(app.page)
  }
  const { press, sees, textsOf } = await openDocuments()
  const names = () => textsOf('.doc-file-name')
  const open = (name: string) => app.page.locator(`.doc-file ::-p-text(${name})`).click()

  const chooser = await app.page.waitForSelector('.docs input[type=file]')
  await chooser?.uploadFile(...Object.keys(files).map(at))
  await sees('"large" is 50.1 MB. Files can be up to 50 MB.')
  // Six files were offered and `large` was turned away, which leaves five.
  await expect.poll(names).toHaveLength(5)
  await press('Dismiss large')

  // The DevTools protocol can drag real paths from disk into the page, which an event made by a
  // script in the page can't.
  const client = await app.page.createCDPSession()
  const data = { items: [], files: [at('folder'), at('logo.png')], dragOperationsMask: 1 }
  const drag = (type: 'dragEnter' | 'dragOver' | 'drop') =>
    client.send('Input.dispatchDragEvent', { type, x: 900, y: 500, data })
  await drag('dragEnter')
  await drag('dragOver')
  await sees('Drop to share with your team')
  await drag('drop')
  await sees(`Couldn't upload: "folder" isn't a file.`)
  // The folder is refused without stopping the file beside it. The second `logo.png` gets an entry
  // of its own: five become six.
  await expect.poll(names).toHaveLength(6)
  await app.page.locator('.sidebar ::-p-text(Changelog)').click()
  await app.page.locator('.sidebar ::-p-text(Documents)').click()
  // The message has to outlive a visit to another view.
  await sees(`Couldn't upload: "folder" isn't a file.`)

  await open('run.sh')
  await sees("This kind of file isn't opened from Documents.")
  await sees('No preview for this kind of file. Open it to see it.')
  // The opener ends with 3 for this name, and the app has to turn that into words.
  await open('a.xlsx')
  await sees("Couldn't open “a.xlsx”: No program here opens this kind of file.")
  await open('logo.png')
  // A picture that failed to load has a natural width of 0, so this waits for one that was really
  // decoded.
  await app.page.waitForFunction(
    () => document.querySelector<HTMLImageElement>('.file-preview img')?.naturalWidth === 1,
  )
  await press('Download…')
  await answerFileDialog(app.page, at('copy.png'))
  await sees(`Saved to ${at('copy.png')}`)
  expect(readFileSync(at('copy.png'))).toEqual(PICTURE)

  await press('File menu: run.sh')
  await app.page.locator('.menu ::-p-text(Delete)').click()
  await sees('Delete “run.sh” for everyone?')
  await app.page.locator('.menu .menu-danger').click()
  await expect.poll(names).toHaveLength(5)

  // A record may name any folder, and git leaves its marks.
  await app.restart()
  const after = await openDocuments()
  const left = () => after.textsOf('.doc-file-name')
  await expect.poll(left).toHaveLength(5)
  const index = at('.halvo/files/index.json')
  const [file] = JSON.parse(readFileSync(index, 'utf8')) as unknown[]
  // Writes the list as a pull would, then sends the event a window gets when the person comes back
  // to it.
  const pull = async (text: string): Promise<void> => {
    writeFileSync(index, text)
    await app.page.evaluate(() => dispatchEvent(new Event('focus')))
  }
  // Of the two records, the one whose id climbs out of the folder is dropped and the real one
  // stays, hence one name.
  await pull(JSON.stringify([{ ...Object(file), id: '../..', name: 'run.sh' }, file]))
  await expect.poll(left).toHaveLength(1)
  // Text that isn't JSON leaves an empty list with its usual invitation.
  await pull('[\n<<<<<<< HEAD\n')
  await after.sees('Share files with your team: upload one')
})
