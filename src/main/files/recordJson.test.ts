/*
 * Checks that a list comes back equal when it is read block by block, and that any other form
 * gives nothing.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { temporaryFolder } from '../../../test/kit/project'
import { readOpened } from './readFile'
import { entriesAsWritten, listFileContent } from './recordJson'

const read = async (content: string | Uint8Array): Promise<readonly unknown[] | undefined> => {
  const file = join(await temporaryFolder(), 'board.json')
  writeFileSync(file, content)
  return readOpened(file, descriptor => entriesAsWritten(descriptor, 'cards'))
}

test('a long list is read as it was written, also letters and entries that lie across two blocks', async () => {
  // The text of entry 1000 takes 440,000 bytes as JSON, so the block of 64 KiB has to double up to
  // 512 KiB. Its line ends are escaped there, so what looks like the end of an entry isn't taken
  // for one.
  const cards = Array.from({ length: 3000 }, (_, at) => ({
    id: `c${at}`,
    text: '“é🙂”\n    },\n'.repeat(at === 1000 ? 20_000 : at % 7),
    notes: [{ files: [{}] }],
  }))
  expect(await read(listFileContent('cards', cards))).toEqual(cards)
})

const ONE = '\n    {\n      "id": "a"\n    }'

// A wrong beginning or end is noticed by the reader itself. The second list and the conflict make
// `JSON.parse` throw, which `readOpened` turns into nothing.
test.each([
  ['another name', `{\n  "sprints": [${ONE}\n  ]\n}\n`],
  ['cut off after an entry', `{\n  "cards": [${ONE},`],
  ['a comma too many', `{\n  "cards": [${ONE},\n  ]\n}\n`],
  ['a second list', `{\n  "cards": [${ONE}],\n  "cards": [${ONE}\n  ]\n}\n`],
  ['a merge conflict', `{\n  "cards": [\n<<<<<<< HEAD${ONE},\n=======${ONE},\n>>>>>>> b${ONE}\n  ]\n}\n`],
  ['an empty file', ''],
])('any other form is left to the reader of the whole text: %s', async (_, text) => {
  expect(await read(text)).toBeUndefined()
})
