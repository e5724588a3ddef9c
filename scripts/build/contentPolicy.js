import { createHash } from 'node:crypto'
import { readFileSync } from 'node:fs'

/**
 * Writes the page's content security policy: nothing loads but what is listed. Scripts come from the page's own
 * origin; an inline one is allowed by the hash of its text.
 *
 * @returns {import('vite').Plugin}
 */
export const contentPolicy = () => ({
  name: 'halvo:content-policy',
  transformIndexHtml: {
    // Behind all other plugins, so that the hashes are those of the final text.
    order: 'post',
    handler: (html, { server }) => [
      {
        tag: 'meta',
        attrs: {
          'http-equiv': 'Content-Security-Policy',
          // The development server writes inline scripts of its own, each time with another text.
          content: policy(server ? ["'unsafe-inline'"] : inlineScripts(html).map(hashSource)),
        },
        injectTo: 'head-prepend',
      },
    ],
  },
})

const brand = JSON.parse(readFileSync(new URL('../../src/shared/app/brand.json', import.meta.url), 'utf8'))

/** @param {readonly string[]} inlineScripts */
const policy = inlineScripts =>
  [
    "default-src 'self'",
    `script-src 'self' ${inlineScripts.join(' ')}`,
    "style-src 'self' 'unsafe-inline'",
    `img-src 'self' data: blob: https: ${brand.productId}-file:`,
    "frame-src 'self' blob:",
    "connect-src 'self' ws: wss:",
  ].join('; ')

/** @param {string} html */
const inlineScripts = html =>
  [...html.matchAll(/<script(?![^>]*\ssrc=)[^>]*>(.*?)<\/script>/gs)].map(([, text = '']) => text)

/** @param {string} script */
const hashSource = script => `'sha256-${createHash('sha256').update(script).digest('base64')}'`
