/*
 * Turns documents into Word and PDF files and reads them back with outside programs, so that the
 * tests judge what a reader gets and not the markup. Those two tests run only where the programs
 * are found; the one for the board's page looks at the HTML itself and needs none. Each document
 * packs many awkward cases into one body, and a single expected text checks their wording and
 * order together.
 */
import { execFile } from 'node:child_process'
import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { promisify } from 'node:util'
import { expect, test } from 'vitest'
import { hasPrograms } from '../../../scripts/testPrograms.js'
import { card } from '../../../test/kit/card'
import { temporaryProject } from '../../../test/kit/project'
import { personsPaper } from '../../shell/paper'
import { startSite } from '../../../test/kit/site'
import { boardSnapshotHtml } from './boardPage'
import { docHtml, docPdf } from './printablePage'
import { docDocx } from './wordFile'

const run = promisify(execFile)

test.runIf(hasPrograms('soffice'))('a Word file opens, and says what the document says', async () => {
  const body = `# Plan

<!-- Ask

for more -->

Dear <customer name><!-- Ada -->, \u001B[31mred\u001B[0m & [more][site].[^note]

1. Install:

   \`\`\`sh
   cd app
   npm test
   \`\`\`

   | a | b |
   | - | - |
   | short |

\`\`\`
between
\`\`\`

4. Go on

- [x] Done
  1. One
- Other
  1. One again

[site]: <https://shop.example/\u0001>
[^note]: See there.`
  const { folder, read } = await temporaryProject({
    git: false,
    files: { 'a.docx': await docDocx({ title: 'Plan\u0007', body }) },
  })
  // With a profile of its own, soffice doesn't get in the way of one that is already running.
  const profile = `-env:UserInstallation=${pathToFileURL(join(folder, 'profile')).href}`
  await run('soffice', [profile, '--headless', '--convert-to', 'txt:Text (encoded):UTF8', 'a.docx'], {
    cwd: folder,
  })
  // Blank lines become empty lists, which flatMap drops.
  const lines = (await read('a.txt')).split('\n').flatMap(line => line.trim() || [])
  // The control characters are gone, but the printable rest of the colour code stays. Both inner
  // lists start at 1 again, and the later list keeps its 4.
  expect(lines.join(' | ')).toBe(
    'Plan | Dear <customer name>, [31mred[0m & more.[1] | 1. Install: | cd app | npm test | a | b | short | between | ' +
      '4. Go on | • ☑ Done | 1. One | • Other | 1. One again | [1] See there.',
  )
})

const REMARK =
  'The rest is due when the second delivery has come and the baker has looked at it. Until then we keep the receipt, the list of what was missing and the phone number of the driver.'

test.runIf(hasPrograms('pdftotext'))('a PDF loses no text and calls nobody', async () => {
  // The note's web addresses point at this site, which notes each request, so loading any of them
  // would show up below.
  const site = await startSite({})
  const { folder } = await temporaryProject({
    git: false,
    files: { 'logo.svg': '<svg xmlns="http://www.w3.org/2000/svg"/>' },
  })
  const pictures = { folder, served: (path: string) => (path.endsWith('logo.svg') ? path : undefined) }
  // Eight words of 31 characters are far too wide for a page side by side. The Z in the ninth
  // column shows that none was pushed off it.
  const wide = Array.from({ length: 8 }, (_, at) => `${'w'.repeat(30)}${at}`)
  // Nine or ten characters each, so they count as short words that may not break, even in 14
  // columns.
  const amounts = Array.from({ length: 14 }, (_, at) => `$${at + 1},234.50`)
  const note = {
    title: 'Bread & Butter',
    body: `# Bread & Butter

<!-- Ask

for more -->

Dear <customer name><!-- Ada -->,<br>hello \`<br>\` ~$2–~$3 $\\{a<b\\}$

<meta http-equiv="refresh" content="0;url=${site.address}">

![Logo](logo.svg) ![A chart](${site.address}/chart.png) ![A secret](/etc/key.png) [Run](javascript:alert(1))

|Date|Cost|Tax|Paid|Due|Remark|
|-|-|-|-|-|-|
|2026-03-14|$12,345.67|$1,234.56|$11,111.11|30.04.2026|${REMARK}|

|${amounts.join('|')}|
|${'-|'.repeat(14)}

|${wide.join('|')}|Z|
|${'-|'.repeat(9)}`,
  }
  expect(docHtml(note, pictures)).toMatch(
    /~\$2–~\$3 \$\\\{a&lt;b\\\}\$[^]*<img src="data:image\/svg\+xml[^]*<a>Run/,
  )

  // Two are printed at once, to see that the first still gets its own text.
  const [pdf] = await Promise.all([docPdf(note, pictures), docPdf({ title: 'Another', body: '' }, pictures)])
  await writeFile(join(folder, 'a.pdf'), pdf)
  const { stdout } = await run('pdftotext', ['a.pdf', '-'], { cwd: folder })
  expect(stdout).toMatch(
    /^Bread & Butter\s+Dear <customer name>,\nhello <br> ~\$2–~\$3 \$\\\{a<b\\\}\$\s+<meta [^]*A chart A secret Run[^]*Z/,
  )
  for (const whole of ['2026-03-14', '$12,345.67', '$1,234.56', '$11,111.11', '30.04.2026', ...amounts])
    expect(stdout).toContain(whole)
  expect(site.requests).toEqual([])
  // The page size is given in points, 72 to an inch, so 612 points are 8.5 inches. The match is to
  // within 0.05 inch.
  const { stdout: facts } = await run('pdfinfo', ['a.pdf'], { cwd: folder })
  const [, width] = /^Page size: +([\d.]+)/m.exec(facts) ?? []
  expect(Number(width) / 72).toBeCloseTo((await personsPaper()).width, 1)
})

test("a board's page shows the work, and money only when that is asked for", () => {
  // The first description is one character longer than the 220 that are shown, so it must end in
  // an ellipsis. The second card's assignee isn't among the agents.
  const cards = [
    card('a', {
      title: '<b>Menu</b>',
      description: `${'x'.repeat(221)}\n## Review notes\nPrivate`,
      estimate: { usd: 12 },
    }),
    card('b', {
      description: '## Review notes\nPrivate',
      column: 'done',
      assignee: 'gone',
      actual: { usd: 1.5 },
    }),
  ]
  const page = (costs: boolean): string =>
    boardSnapshotHtml({ projectName: 'Shop', cards, agents: [], costs })
  expect(page(true)).toMatch(
    /Shop · 1 of 2 done · \$1\.50 spent · [^]*&lt;b&gt;Menu[^]*>x{220}…<[^]*\$0\.00 of \$12/,
  )
  expect(page(false)).not.toMatch(/\$|Private|Backlog|gone/)
})
