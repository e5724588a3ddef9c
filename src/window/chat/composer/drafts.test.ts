/*
 * Checks that drafts outlast a page, and that a sent message leaves its draft but returns if it
 * never arrived. Storage is a map and time is faked, so a test decides whether delayed work still
 * happens before the next page loads.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { isText } from '../../../shared/basics/shapes'
import { draftMap, Drafts } from './drafts'

beforeEach(() => {
  vi.useFakeTimers()
  // New for each test, but shared by all the drafts made within one, which is how a second
  // instance finds what the first one stored.
  const entries = new Map<string, string>()
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => entries.get(key) ?? null,
    setItem: (key: string, value: string) => void entries.set(key, value),
    removeItem: (key: string) => void entries.delete(key),
  })
})

afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

const isNumber = (value: unknown): value is number => typeof value === 'number'

/** As after the page has loaded again. */
const loadedAgain = (): Drafts => {
  // Delayed work is finished first, so the new instance reads storage as a page that closed in
  // peace would leave it.
  vi.runAllTimers()
  return new Drafts()
}

test('a draft outlives its page, and a ready-made line goes below it', () => {
  const drafts = new Drafts()
  drafts.set('p:lead', 'Three paragraphs.\n')
  drafts.add('p:lead', 'About the card “Waitlist”: ')
  drafts.add('p:it', 'Connect: ')
  // The same line added twice in a row must stand there once.
  drafts.add('p:it', 'Connect: ')
  const texts = [loadedAgain().get('p:lead'), loadedAgain().get('p:it'), loadedAgain().get('p:other')]
  expect(texts).toEqual(['Three paragraphs.\nAbout the card “Waitlist”: ', 'Connect: ', ''])
})

test('so does what is typed elsewhere, unless it is blank or something else', () => {
  // Both maps share a name but accept different types. The stored text fails the number check, so
  // counts has to answer with its fallback, 0.
  const [answers, counts] = [draftMap('answer', '', isText), draftMap('answer', 0, isNumber)]
  answers.change('one', () => 'Half an ')
  answers.change('two', () => 'Gone')
  answers.change('two', () => '')
  vi.runAllTimers()
  const again = draftMap('answer', '', isText)
  expect([again.get('one'), again.get('two'), counts.get('one')]).toEqual(['Half an ', '', 0])
})

test('only what was sent leaves the draft', () => {
  const drafts = new Drafts()
  drafts.set('p:lead', 'Hello. And')
  // Only the sent beginning is cut off, and the space after it stays. A draft that no longer
  // begins with the sent text is left whole.
  drafts.send('p:lead', 'Hello.')
  expect(drafts.get('p:lead')).toBe(' And')
  drafts.set('p:lead', 'Something else')
  drafts.send('p:lead', 'Hello.')
  expect(drafts.get('p:lead')).toBe('Something else')
})

test('a message that never arrived comes back; one that did stays gone', () => {
  const sendAndLoad = (): Drafts => {
    const drafts = new Drafts()
    drafts.set('p:lead', 'Go on.')
    drafts.send('p:lead', 'Go on.', 'm1')
    // Dropping the timers loses whatever was still delayed, so the text can return only if it was
    // stored without waiting for one.
    vi.clearAllTimers() // the app ends at that moment
    drafts.showing('p:lead', 'm1') // the chat was left and opened again meanwhile
    expect(drafts.get('p:lead')).toBe('')
    return loadedAgain()
  }
  const lost = sendAndLoad()
  // The newest message is still the one from before sending, so nothing arrived and the text comes
  // back.
  lost.showing('p:lead', 'm1')
  expect(lost.get('p:lead')).toBe('Go on.')

  lost.set('p:lead', '')
  const arrived = sendAndLoad()
  // A newer message than m1 counts as arrival. The further loads make sure that the text doesn't
  // return later either.
  arrived.showing('p:lead', 'm2')
  loadedAgain().showing('p:lead', 'm2')
  expect(loadedAgain().get('p:lead')).toBe('')
})
