import { expect, test } from 'vitest'
import { addressOf } from './address'

test.each([
  ['  ', undefined],
  ['example.com', 'https://example.com'],
  [' docs.example.com:8080/a b?c ', 'https://docs.example.com:8080/a b?c'],
  ['münchen.de', 'https://münchen.de'],
  ['127.0.0.1:3000', 'https://127.0.0.1:3000'],
  ['localhost:5173/shop', 'http://localhost:5173/shop'],
  ['HTTP://Example.com', 'HTTP://Example.com'],
  ['rye bread & butter', 'https://search.test/search?q=rye%20bread%20%26%20butter'],
  ['bread', 'https://search.test/search?q=bread'],
  ['example.com?page=2', 'https://search.test/search?q=example.com%3Fpage%3D2'],
])('%j opens %j', (typed, address) => {
  expect(addressOf(typed, 'https://search.test/start')).toBe(address)
})
