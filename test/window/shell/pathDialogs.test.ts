/** The page's own dialogs to save and to open a file, as a hidden window always shows them. */
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import type { PathQuestion } from '../../../src/shared/channels/desktop'
import { listFolder, lookUp } from '../../../src/shell/pageDialog'
import { problemsOf } from '../../kit/accessibility'
import { temporaryFolder } from '../../kit/project'
import { answerFileDialog, answerQuestion } from '../../kit/question'
import { openWindow } from '../../kit/window'

test('a file is saved under its type, replaced only when meant, and opened only when it is there', async () => {
  const folder = await temporaryFolder()
  mkdirSync(join(folder, 'older'))
  for (const name of ['team.zip', 'notes.txt']) writeFileSync(join(folder, name), '')
  // The dialogs get their lists from the shell's own functions, run on real folders. A request
  // without a path falls back to the temporary folder, which the open dialog needs as it is told
  // none.
  const { page, tell, told } = await openWindow(undefined, {
    answers: { 'desktop:folder': path => listFolder(path ?? folder), 'desktop:look-up': lookUp },
  })
  const type = { name: 'Team pack', extension: 'zip' }
  const save: PathQuestion = { kind: 'save', title: 'Export', folder, name: 'team.zip', type }
  // Each message told is a channel, an id and a path, and the third item is kept in the order of
  // arrival.
  const answers = () =>
    told.filter(([channel]) => channel === 'desktop:path-picked').map(([, , path]) => path)
  const sees = (text: string) => page.locator(`.path-dialog ::-p-text(${text})`).wait()
  const closed = () => page.waitForSelector('.path-dialog', { hidden: true })

  tell('desktop:pick-path', 1, save)
  await sees('older')
  // The folder stands before the file, and notes.txt is missing because its ending isn't the
  // type's.
  expect(await page.$eval('.path-list', list => list.textContent)).toBe(' Up one folder older team.zip')
  expect(await problemsOf(page)).toEqual([])
  // Enter accepts the offered name team.zip, which exists, so a question comes first. Cancel leads
  // back to the dialog, which still takes the next names.
  await page.keyboard.press('Enter')
  expect(await answerQuestion(page, 'Cancel')).toContain('Replace “team.zip”?')
  await answerFileDialog(page, 'nowhere/team')
  await sees('There is no folder')
  // Without its ending, "team" becomes team.zip and meets the existing file again.
  await answerFileDialog(page, 'team')
  await answerQuestion(page, 'Replace')
  await closed()

  tell('desktop:pick-path', 2, save)
  // The path counts from the dialog's folder and gains the ending: older/first.zip. Nothing is
  // there yet, so no question follows.
  await answerFileDialog(page, 'older/first')
  await closed()

  tell('desktop:pick-path', 3, { kind: 'open', title: 'Import', button: 'Import', type })
  await answerFileDialog(page, 'other.zip')
  await sees('There is no file')
  await page.locator('.path-list ::-p-text(team.zip)').click({ count: 2 })
  await closed()

  tell('desktop:pick-path', 4, save)
  await sees('older')
  // Escape answers too, with null, the last item expected below.
  await page.keyboard.press('Escape')
  await expect
    .poll(answers)
    .toEqual([...['team.zip', 'older/first.zip', 'team.zip'].map(name => join(folder, name)), null])
})
