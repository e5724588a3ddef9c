/*
 * Saves uploads into temporary projects and checks the name, the content and the folder's ignore
 * list on disk. What is returned keeps the sender's own name; the cleaned and shortened one
 * appears just in the path, behind the time.
 */
import { readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'
import { expect, test } from 'vitest'
import { temporaryFolder } from '../../../test/kit/project'
import { DATA_FOLDER } from '../../shared/app/brand'
import { saveUpload } from './uploads'

const TIME = /^\d{4}-\d\d-\d\dT\d\d-\d\d-\d\d-\d{3}Z-/

// A name has 100 bytes, of which .pdf takes 4: that leaves 96 letters x, or 32 characters of three
// bytes each. An ending of 240 letters is too long to count as one, so that name is cut as a
// whole.
test.each([
  ['Menu 2.final.pdf', 'Menu 2.final.pdf'],
  ['../../.ssh/authorized_keys', 'authorized_keys'],
  ['C:\\Users\\ann\\a$(b);c.txt', 'a_b_c.txt'],
  ['Cafe\u0301 報告.pdf', 'Café 報告.pdf'],
  ['..', '..'],
  ['', 'file'],
  [`${'x'.repeat(240)}.pdf`, `${'x'.repeat(96)}.pdf`],
  [`${'報'.repeat(90)}.pdf`, `${'報'.repeat(32)}.pdf`],
  [`a.${'x'.repeat(240)}`, `a.${'x'.repeat(98)}`],
])('%j is kept as %j', async (name, kept) => {
  const folder = await temporaryFolder()
  const saved = saveUpload(folder, { name, mime: '', data: btoa('text') })
  expect(saved).toMatchObject({ name, mime: '', size: 4 })
  expect(dirname(saved.path)).toBe(join(folder, DATA_FOLDER, 'uploads'))
  expect(basename(saved.path)).toMatch(TIME)
  expect(basename(saved.path).replace(TIME, '')).toBe(kept)
  expect(readFileSync(saved.path, 'utf8')).toBe('text')
})

test('files of one name stay apart, and out of git unless the project says otherwise', async () => {
  const folder = await temporaryFolder()
  const texts = ['one', 'two', 'three']
  const saved = texts.map(text => saveUpload(folder, { name: 'a.txt', mime: '', data: btoa(text) }))
  expect(saved.map(({ path }) => readFileSync(path, 'utf8'))).toEqual(texts)
  const ignored = join(folder, DATA_FOLDER, '.gitignore')
  expect(readFileSync(ignored, 'utf8')).toBe('uploads/\n')
  // An ignore list that exists is left alone, even an empty one.
  writeFileSync(ignored, '')
  saveUpload(folder, { name: 'a.txt', mime: '', data: '' })
  expect(readFileSync(ignored, 'utf8')).toBe('')
  expect(readdirSync(join(folder, DATA_FOLDER, 'uploads'))).toHaveLength(4)
})
