/*
 * Checks which domain a host counts under.
 */
import { expect, test } from 'vitest'
import { registrableDomain } from './registrableDomain'

// `vercel.app` is itself a suffix, so the lookup finds no domain and the name stands for itself;
// one label more makes a domain.
test.each([
  ['docs.example.com', 'example.com'],
  ['Shop.Example.co.uk.', 'example.co.uk'],
  ['a.b.github.io', 'b.github.io'],
  ['shop.vercel.app', 'shop.vercel.app'],
  ['vercel.app', 'vercel.app'],
  ['localhost', 'localhost'],
  ['192.168.1.10', '192.168.1.10'],
  ['[::1]', '[::1]'],
])('%s belongs to %s', (host, domain) => {
  expect(registrableDomain(host)).toBe(domain)
})
