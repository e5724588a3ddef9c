import { expect, test } from 'vitest'
import { applyUpdate, Doc, encodeStateAsUpdate, XmlText } from 'yjs'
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

  theirs.transact(() => {
    word.delete(1, 3)
    word.insert(1, 'tew')
  })
  hear()
  const text = (): string => mine.getXmlFragment('default').toJSON()
  expect(text()).toBe('Stew.')
  saved.keepOwn(text)
  expect(text()).toBe('Soup.')
})
