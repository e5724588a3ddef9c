import { mkdirSync, symlinkSync, writeFileSync } from 'node:fs'
import { execFileSync } from 'node:child_process'
import { dirname, join } from 'node:path'
import { expect, test } from 'vitest'
import { openOffice } from '../../kit/office'
import { temporaryFolder, temporaryProject } from '../../kit/project'

test('a clone whose files are links to a pipe or a private file opens, and gives nothing away', async () => {
  const { folder } = await temporaryProject()
  const home = await temporaryFolder()
  writeFileSync(join(home, 'key'), 'PRIVATE')
  execFileSync('mkfifo', [join(home, 'pipe')])
  const links = {
    key: ['AGENTS.md', '.halvo/notes/key.md'],
    pipe: ['.halvo/board.json', '.halvo/settings.json', '.halvo/agents/ann.md', '.halvo/notes/pipe.md'],
  }
  for (const [target, names] of Object.entries(links)) {
    for (const link of names.map(name => join(folder, name))) {
      mkdirSync(dirname(link), { recursive: true })
      symlinkSync(join(home, target), link)
    }
  }
  const { office } = await openOffice({ folder })
  expect(office.notes).toEqual([])
  expect(office.systemPromptFor(office.mustGet(office.leadId).config)).not.toContain('PRIVATE')
})
