/** Documents and the board leave the app as files, which other programs read. */
import { execFile } from 'node:child_process'
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { promisify } from 'node:util'
import { expect, test } from 'vitest'
import { hasPrograms } from '../../../scripts/testPrograms.js'
import { card } from '../../kit/card'
import { temporaryProject } from '../../kit/project'
import { answerFileDialog } from '../../kit/question'
import { screenOf } from '../../kit/screen'
import { startTeamApp, WALK_MS } from '../../kit/teamApp'

/**
 * It resolves with the collected output once the program has ended, and rejects when the program
 * fails.
 */
const run = promisify(execFile)

const doc = (title: string, body: string): string =>
  `---\ntitle: ${title}\nowner: ada\nkind: document\nvisibility: workspace\n---\n\n${body}\n`

/**
 * Each construct here is looked for again in the exported text. The escape characters around "too
 * long" matter for Word above all: a .docx holds XML, and XML 1.0 doesn't allow U+001B in it.
 */
const REPORT = `Refunds take *nine hours*, \u001B[31mtoo long\u001B[0m.[^1]

| Who | Share |
|:--|--:|
| Ana | 40 % |

1. Install

   \`\`\`sh
   cd app
   npm test
   \`\`\`

<details>More</details>

[^1]: Counted in May.`

test.runIf(hasPrograms('soffice', 'pdftotext'))(
  'a report, a copy of it in another project and the board are saved and read elsewhere',
  { timeout: 2 * WALK_MS },
  async () => {
    const done = card('Menu', { column: 'done', assignee: 'ada', actual: { usd: 3 } })
    const {
      app: { page: window },
      project,
    } = await startTeamApp([done], {
      files: { '.halvo/notes/report.md': doc('Refunds', REPORT) },
    })
    // A copied project has the same ids.
    const other = await temporaryProject({
      files: { '.halvo/notes/report.md': doc('Refunds elsewhere', 'Their own words.') },
    })
    await window.evaluate(async folder => app.createProject({ name: 'Other', folder }), other.folder)
    const { press, sees } = screenOf(window)
    // An absolute name passes through unchanged, so `/proc/none.docx` isn't put below the
    // project's folder.
    const at = (name: string): string => (name.startsWith('/') ? name : join(project.folder, name))
    const save = async (button: string, name: string): Promise<void> => {
      await press(button)
      await answerFileDialog(window, at(name))
    }
    const open = (title: string) => window.locator(`.doc-row-title ::-p-text(${title})`).click()
    // `-` sends the text to stdout. `-layout` keeps the cells of a table row on one line, which
    // the pattern `Ana +40 %` relies on.
    const textOf = async (name: string): Promise<string> =>
      (await run('pdftotext', ['-layout', at(name), '-'])).stdout

    await window.locator('.sidebar ::-p-text(Documents)').click()
    await open('Refunds')
    await save('Export PDF', 'report.pdf')
    await save('Export Word', 'report.docx')
    // While the PDF isn't there or can't be read yet, `pdftotext` fails and the text counts as
    // empty, so the poll goes on.
    await expect
      .poll(() => textOf('report.pdf').catch(() => ''))
      .toMatch(/Refunds[^]*too long[^]*Ana +40 %[^]*npm test[^]*<details>More[^]*Counted in May/)
    // With a profile of its own, LibreOffice neither touches the person's settings nor hands the
    // work to an instance that already runs.
    const profile = `-env:UserInstallation=${pathToFileURL(at('profile')).href}`
    await run('soffice', [
      profile,
      '--headless',
      '--convert-to',
      'pdf:writer_pdf_Export',
      '--outdir',
      at('word'),
      at('report.docx'),
    ])
    // `soffice` names the result after its input. It has ended by now, so the text is read once,
    // without a poll.
    expect(await textOf('word/report.pdf')).toMatch(
      /Refunds[^]*too long[^]*Ana +40 %[^]*cd app\s+npm test[^]*<details>More[^]*Counted in May/,
    )

    await open('Refunds elsewhere')
    await sees('Read only')
    await save('Export PDF', 'other.pdf')
    await expect.poll(() => textOf('other.pdf').catch(() => '')).toContain('Their own words.')
    // Nobody can create a file in `/proc`, not even root, so this write is bound to fail.
    await save('Export Word', '/proc/none.docx')
    await sees("Couldn't export: ")

    await window.locator('.sidebar ::-p-text(Board)').click()
    // Each round writes a file of its own, so the second can't pass on what the first one saved.
    for (const costs of [false, true]) {
      await press('Export')
      if (costs) await window.locator('::-p-text(Include costs)').click()
      await press('Save…')
      await answerFileDialog(window, at(`board-${costs}.html`))
      const page = () => readFile(at(`board-${costs}.html`), 'utf8').catch(() => '')
      await expect.poll(page).toContain('1 of 1 done')
      // The card's 3 dollars have to be absent in the first round and present in the second.
      expect((await page()).includes('$3.00')).toBe(costs)
      await window.waitForSelector('dialog', { hidden: true })
    }
  },
)
