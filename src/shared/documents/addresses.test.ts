/*
 * Feeds addresses as a text might hold them to linkAddress and pictureSource; undefined stands for
 * an address that leads nowhere.
 */
import { expect, test } from 'vitest'
import { linkAddress, pictureSource } from './addresses'

// "notes.md:12" has a dot before its colon and a digit after, so it gains "./"; "javascript:1" has
// no dot and counts as a scheme.
test.each([
  ['https://a.example/b', 'https://a.example/b'],
  ['mailto:ana@a.example', 'mailto:ana@a.example'],
  ['src/app.ts#L3', 'src/app.ts#L3'],
  ['#part', '#part'],
  ['notes.md:12', './notes.md:12'],
  ['javascript:alert(1)', undefined],
  ['javascript:1', undefined],
  [' java\nscript:alert(1)', undefined],
  ['\u0001javascript:alert(1)', undefined],
  ['data:text/html,x', undefined],
  ['file:///etc/passwd', undefined],
  ['halvo-file://local/x', undefined],
  ['', undefined],
])('a link to %j leads to %j', (written, address) => {
  expect(linkAddress(written)).toBe(address)
})

// "shots/a%20b.png?raw=1" loses its query, is decoded and joins the folder. "100%.png" can't be
// decoded and stays as written.
test.each([
  ['https://evil.example/?k=1', 'web evil.example'],
  ['//evil.example/x', 'web evil.example'],
  ['\\\\evil.example/x', 'web evil.example'],
  ['h\nttps://evil.example', 'web evil.example'],
  ['data:image/png;base64,AA', 'here'],
  ['data:text/html,x', undefined],
  ['blob:http://x/1', 'here'],
  ['halvo-file://local/%2Fp%2Fa.png', 'here /p/a.png'],
  ['shots/a%20b.png?raw=1', 'here /p/site/shots/a b.png'],
  ['./a.png', 'here /p/site/a.png'],
  ['/tmp/a.png', 'here /tmp/a.png'],
  ['100%.png', 'here /p/site/100%.png'],
  ['ftp://a/b.png', undefined],
  ['', undefined],
])('a picture at %j comes from %j', (written, from) => {
  const source = pictureSource(written, '/p/site/')
  // A data or blob picture has no path, which leaves "here" alone.
  const told =
    source && [source.from, source.from === 'web' ? source.host : source.path].filter(Boolean).join(' ')
  expect(told).toBe(from)
  expect(pictureSource('a.png', undefined)).toBeUndefined()
})
