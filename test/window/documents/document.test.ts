import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { KeyInput } from 'puppeteer-core'
import { expect, test } from 'vitest'
import { tool } from '../../kit/model'
import { caretAfter, noteBody } from '../../kit/note'
import { answerFileDialog, answerQuestion } from '../../kit/question'
import { startTeamApp, WALK_MS } from '../../kit/teamApp'

const REPORT = `Refunds by hand take *nine hours* a week.[^1]
See [the rules][rules].

| Who | Share |
|:--|--:|
| Ana | 40 % |

* One
* Two

  1. Deep

  \`\`\`\`md
  \`\`\`
  code in code
  \`\`\`
  \`\`\`\`
- [x] Done
- plain

<details>
<summary>More</summary>
</details>

[![Logo](https://pictures.example/logo.png)](https://a.example)


[^1]: Counted in May.
[rules]: docs/rules.md
`

test(
  'a document is written back as it was, but for the blocks that the person edits',
  { timeout: WALK_MS },
  async () => {
    const { app: started, model, project, office, write } = await startTeamApp([])
    const { page } = started
    const asked: string[] = []
    page.on('request', request => asked.push(request.url()))
    model.on(
      /Write the report/,
      tool('mcp__workspace__doc_create', { title: 'Refunds', body: REPORT }),
      'Written.',
    )
    await write('Write the report')
    await page.locator('.doc-beside .prose').wait()
    const doc = (await office()).notes[0] ?? expect.unreachable()
    const file = (): Promise<string> => noteBody(project.folder, doc.id)
    expect(await file()).toBe(REPORT)

    // Reading, clicking and both views change nothing.
    await caretAfter(page, 'nine hours')
    await page.locator('.doc-beside ::-p-text(Markdown)').click()
    expect(await page.$eval('textarea.text-source', ({ value }) => value)).toContain(
      '| Who | Share |\n|:--|--:|',
    )
    await page.locator('.doc-beside ::-p-text(Rich text)').click()
    await caretAfter(page, 'Ana')
    expect((await office()).notes[0]?.updatedAt).toBe(doc.updatedAt)
    // A picture on the web could carry out what an agent knows.
    await page.locator('.prose ::-p-text(Show “Logo” from pictures.example)').wait()
    expect(asked.filter(url => url.includes('pictures.example'))).toEqual([])

    let text = REPORT
    for (const [words, was, is] of [
      ['nine hours', '*nine hours*', '*nine hours!*'],
      ['Ana', /\| Who[^]*%.*/, '| Who | Share |\n| :- | -: |\n| Ana! | 40 % |'],
      ['code in code', 'code in code', 'code in code!'],
      ['plain', 'plain', 'plain!'],
      ['More', 'More', 'More!'],
      ['Counted', 'Counted', 'Counted!'],
    ] as const) {
      await caretAfter(page, words)
      await page.keyboard.type('!')
      text = text.replace(was, is)
      await expect.poll(file).toBe(text)
    }
  },
)

test(
  'what an agent changes meanwhile is shown, unless the person is writing',
  { timeout: WALK_MS },
  async () => {
    const { app: started, model, project, office, write } = await startTeamApp([])
    const { page } = started
    const text = (): Promise<string> => page.$eval('div.prose', ({ innerText }) => innerText)
    const key = async (held: KeyInput, key: KeyInput): Promise<void> => {
      await page.keyboard.down(held)
      await page.keyboard.press(key)
      await page.keyboard.up(held)
    }
    model.on(
      /Draft it/,
      tool('mcp__workspace__doc_create', { title: 'Draft', body: 'One two.\n\nThree.' }),
      'Drafted.',
    )
    await write('Draft it')
    await expect.poll(text).toBe('One two.\n\nThree.')
    const { id } = (await office()).notes[0] ?? expect.unreachable()
    const revise = (body: string) =>
      page.evaluate(
        note => app.act('project', { type: 'send', agentId: 'lead', text: `Revise: ${note}` }),
        body,
      )
    model.on(
      /Revise: first/,
      tool('mcp__workspace__doc_update', { id, body: 'New start. One two.\n\nThree.' }),
      'Done.',
    )
    model.on(
      /Revise: second/,
      tool('mcp__workspace__doc_read', { id }),
      tool('mcp__workspace__doc_update', { id, body: 'Something else.' }),
      'Done.',
    )

    // The caret only rests in it.
    await caretAfter(page, 'One two')
    await revise('first')
    await expect.poll(text).toBe('New start. One two.\n\nThree.')
    await page.keyboard.type(' and a half')
    await expect.poll(() => noteBody(project.folder, id)).toBe('New start. One two and a half.\n\nThree.\n')
    // What came from outside isn't taken back.
    await key('Control', 'z')
    await key('Control', 'z')
    await expect.poll(text).toBe('New start. One two.\n\nThree.')

    await page.keyboard.type('!')
    await expect.poll(() => noteBody(project.folder, id)).toContain('two!')
    await revise('second')
    await expect.poll(() => noteBody(project.folder, id)).toBe('Something else.\n')
    expect(await text()).toBe('New start. One two!.\n\nThree.')
    // They see it as they leave the text, and save nothing over it.
    await page.locator('.doc-beside .note-title').click()
    await expect.poll(text).toBe('Something else.')
    expect(await noteBody(project.folder, id)).toBe('Something else.\n')

    // It goes out as a file, and other projects may read it.
    await page.locator('.doc-beside ::-p-text(Export Word)').click()
    await answerFileDialog(page, join(project.folder, 'Draft.docx'))
    await page.locator('.doc-beside ::-p-text(Saved to)').wait()
    expect((await readFile(join(project.folder, 'Draft.docx'))).subarray(0, 2).toString()).toBe('PK')
    await page.locator('.doc-beside ::-p-text(Share with workspace)').click()
    await page.locator('.doc-beside ::-p-text(Make private)').wait()
    expect((await office()).notes).toMatchObject([{ id, visibility: 'workspace' }])
    await page.locator('[aria-label="Delete document"]').click()
    await answerQuestion(page, 'Delete')
    await page.waitForSelector('.doc-beside', { hidden: true })
  },
)
