/*
 * Checks which text the Google sign-in accepts as its own link, as a pasted answer or as a page to
 * open. The functions are called directly on strings, so no `agy` is started.
 */
import { expect, test } from 'vitest'
import { GOOGLE_LINK } from '../../../../test/kit/standInAgy'
import { googleLink, googleLoginResponse, googleSignInUrl } from './login'

test("only exactly agy's own link is taken for it", () => {
  expect(googleSignInUrl(` ${GOOGLE_LINK}\r`)).toEqual({ url: GOOGLE_LINK, state: 's1' })
  // In order: a doubled `state`, a fragment, words before the link, another redirect, another
  // response type, and a host that merely begins like Google's.
  const others = [
    `${GOOGLE_LINK}&state=s2`,
    `${GOOGLE_LINK}#more`,
    `Open ${GOOGLE_LINK}`,
    GOOGLE_LINK.replace('oauth-callback', 'elsewhere'),
    GOOGLE_LINK.replace('=code', '=token'),
    GOOGLE_LINK.replace('google.com', 'google.com.evil.example'),
  ]
  expect(others.filter(googleSignInUrl)).toEqual([])
})

test("what is pasted is a code, or the address of this sign-in's page", () => {
  const page = 'https://antigravity.google/oauth-callback'
  const taken = ['4/a-b_c.d', 'a'.repeat(2048), `${page}?state=s1&code=1`]
  // 2048 characters is the longest code taken, so 2049 fails. The last address has this sign-in's
  // state, but its empty `code` counts as none.
  const refused = ['', 'a\nb', 'a'.repeat(2049), `${page}?state=s2&code=1`, `${page}?state=s1&code=`]
  expect([...taken, ...refused].filter(text => googleLoginResponse('s1', text))).toEqual(taken)
})

test("only secure pages of Google's are opened", () => {
  const links = [
    'https://one.google.com/a',
    'http://google.com',
    'https://me@google.com',
    'https://notgoogle.com',
  ]
  expect(links.filter(googleLink)).toEqual(links.slice(0, 1))
})
