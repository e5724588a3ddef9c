import { beforeEach, expect, test } from 'vitest'
import { createStreaming } from './streaming'
import type { Streaming } from './streaming'

let store: Streaming
let told: string[]

beforeEach(() => {
  store = createStreaming()
  told = []
  store.subscribe('p', 'ada', () => told.push('ada'))
  store.subscribe('p', 'bob', () => told.push('bob'))
  store.subscribeTyping('p', () => told.push('typing'))
})

/** Who was told since the last time. */
const notified = (): string[] => {
  store.notify()
  return told.splice(0)
}

test('listeners hear once of all that came in, and of typing only when it starts or ends', () => {
  store.append('p', 'ada', 'Hel')
  store.append('p', 'ada', 'lo')
  expect(notified()).toEqual(['ada', 'typing'])
  expect(store.get('p', 'ada')).toBe('Hello')
  const typing = store.typing('p')
  expect(typing).toEqual({ ada: true })

  store.append('p', 'ada', '!')
  expect(notified()).toEqual(['ada'])
  expect(store.typing('p')).toBe(typing)

  store.clear('p', 'ada')
  expect(notified()).toEqual(['ada', 'typing'])
  expect([store.get('p', 'ada'), store.typing('p')]).toEqual(['', {}])
})

test('nobody is told of what changes nothing', () => {
  store.append('p', 'ada', '')
  store.clear('p', 'bob')
  expect(notified()).toEqual([])
  expect(store.typing('p')).toBe(store.typing('other'))
})

test('projects whose agents share an id stay apart', () => {
  store.append('q', 'ada', 'Hi')
  expect(notified()).toEqual([])
  expect([store.get('p', 'ada'), store.typing('p'), store.typing('q')]).toEqual(['', {}, { ada: true }])
})

test('an agent called "constructor" types only when it does', () => {
  expect(store.typing('p')['constructor']).toBeUndefined()
  store.append('p', 'constructor', 'Hi')
  expect(store.typing('p')['constructor']).toBe(true)
})

test('a listener that goes while others are told hears of it one last time', () => {
  store.subscribe('p', 'eve', () => stop())
  const stop = store.subscribe('p', 'eve', () => told.push('eve'))
  store.append('p', 'eve', 'Hi')
  expect(notified()).toEqual(['eve', 'typing'])
  store.append('p', 'eve', '!')
  expect(notified()).toEqual([])
})
