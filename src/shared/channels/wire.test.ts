/*
 * Runs messages through encode and decode together and expects strictly equal results, and hands
 * decode malformed input that it must refuse.
 */
import { expect, it } from 'vitest'
import { decode, encode, WrittenJson } from './wire'

const passOn = (message: readonly unknown[]): unknown[] => {
  const sent = encode(message)
  return decode(typeof sent === 'string' ? sent : Buffer.concat(sent))
}

// 'ü' takes two bytes, so a buffer sized by letters fills early and the text is encoded again; 'x'
// fits at once.
it.each([
  ['plain data', [1, 'git:status', { a: [true, null, 'é\u2028'], b: {} }, -0.5]],
  ['absent and null arguments', [1, 'x', undefined, null, undefined]],
  ['bytes at any depth', [2, { files: [{ data: new Uint8Array([0, 255]) }, { data: new Uint8Array() }] }]],
  ['texts too long for one string', ['ü'.repeat(1_000_001), { b: 'x'.repeat(2_000_000) }]],
])('carries %s unchanged', (_, message) => {
  expect(passOn(message)).toStrictEqual(message)
})

it('keeps the fields that a change removes, when asked to', () => {
  const message = [0, 'office:act', 'p', { type: 'card_save', card: { id: 'c', assignee: undefined } }]
  const sent = encode(message, true)
  expect(typeof sent === 'string' || decode(Buffer.concat(sent))).toStrictEqual(message)
  // Without the flag nothing is lifted here, so the result is plain JSON without the assignee.
  expect(encode(message)).toBe(JSON.stringify(message))
})

it('leaves what it sends as it was', () => {
  // Frozen, so a write into the caller's own list or record would throw.
  const message = Object.freeze([Object.freeze({ data: new Uint8Array([1]) }), undefined])
  expect(passOn(message)).toStrictEqual([...message])
  expect(message[0]).toStrictEqual({ data: new Uint8Array([1]) })
})

it('takes JSON that was written earlier', () => {
  expect(passOn([1, true, new WrittenJson('{"a":[1]}')])).toStrictEqual([1, true, { a: [1] }])
})

it('refuses a message that reaches outside itself', () => {
  // The message [1] has no "__proto__" of its own, so the path fails at its first key.
  const head = new TextEncoder().encode('[[1],[{"path":["__proto__","polluted"],"kind":"absent","size":0}]]')
  const frame = Buffer.concat([Buffer.from([0, 0, 0, head.length]), head])
  expect(() => decode(frame)).toThrow('Not a message.')
  expect(() => decode('{}')).toThrow('Not a message.')
})
