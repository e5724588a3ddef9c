/*
 * Checks with real Yjs documents, joined by exchanging whole states, that a saved text outlives a
 * half-done change and isn't doubled when two windows bring it in.
 */
import { expect, test } from 'vitest'
import { applyUpdate, Doc, encodeStateAsUpdate, XmlElement, XmlText } from 'yjs'
import { SavedTexts } from './savedTexts'

test('whoever leaves while others replace a word keeps the whole word', () => {
  const theirs = new Doc()
  const mine = new Doc()
  const saved = new SavedTexts(mine, 'others')
  const hear = (): void => applyUpdate(mine, encodeStateAsUpdate(theirs), 'others')
  const word = new XmlText('Soup.')
  theirs.getXmlFragment('default').push([word])
  hear()
  saved.tookIn('Soup.')

  // One transaction, so the other side gets deletion and insertion together: "Soup." loses "oup"
  // and "S." becomes "Stew.".
  theirs.transact(() => {
    word.delete(1, 3)
    word.insert(1, 'tew')
  })
  hear()
  const text = (): string => mine.getXmlFragment('default').toJSON()
  expect(text()).toBe('Stew.')
  // The text goes in as a function because keepOwn reads it only after undoing what others hadn't
  // saved.
  saved.keepOwn(text)
  expect(text()).toBe('Soup.')
})

test('what two bring in from the same saved text is there once', () => {
  const docs = [new Doc(), new Doc()] as const
  const meet = (): void => {
    // Both states are taken before either is applied, so the two changes meet as simultaneous
    // ones.
    const states = docs.map(doc => encodeStateAsUpdate(doc))
    for (const doc of docs) for (const state of states) applyUpdate(doc, state, 'others')
  }
  const line = (words: string): XmlElement => {
    const block = new XmlElement('paragraph')
    block.insert(0, [new XmlText(words)])
    return block
  }
  const all = docs.map(doc => ({
    blocks: doc.getXmlFragment('default'),
    saved: new SavedTexts(doc, 'others'),
  }))
  all[0]?.blocks.insert(0, [line('Soup.'), line('Tea.')])
  meet()
  for (const { blocks, saved } of all) {
    const [first] = blocks.toArray()
    const words = first instanceof XmlElement && first.get(0)
    if (!(words instanceof XmlText)) return expect.unreachable()
    words.delete(1, 3)
    words.insert(1, 'tew')
    blocks.insert(1, [line('Milk.')])
    saved.tookIn('Stew.\n\nMilk.\n\nTea.')
  }
  meet()
  // The first exchange makes each side drop twins; the second carries those removals across. Left
  // alone, both insertions would stay, as "Stewtew." and two "Milk.".
  meet()
  const texts = all.map(({ blocks }) => blocks.toJSON().match(/\w+\./g)?.toSorted().join(' '))
  const text = 'Milk. Stew. Tea.'
  expect(texts).toEqual([text, text])
})
