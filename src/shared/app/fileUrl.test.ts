/*
 * Pins down which addresses filePath turns back into a path, and that broken encoding, another
 * host or another scheme gives undefined.
 */
import { expect, it } from 'vitest'
import { filePath, fileUrl } from './fileUrl'

it.each([
  [fileUrl('/w/a b/50%#?.png'), '/w/a b/50%#?.png'],
  [`${fileUrl('/w/a.png')}?v=2#x`, '/w/a.png'],
  ['halvo-file:///w/a%20b.png', '/w/a b.png'],
  ['halvo-file://local/%E0%A4%A', undefined],
  ['halvo-file://other/%2Fw', undefined],
  ['file:///etc/passwd', undefined],
])('%s leads to %s', (url, path) => {
  expect(filePath(url)).toBe(path)
})
