/** A document as a page to print. What is written as HTML prints as it was written, but for line breaks and comments. */
import { readFileSync, statSync } from 'node:fs'
import { micromark } from 'micromark'
import { gfm, gfmHtml } from 'micromark-extension-gfm'
import { linkAddress, pictureSource } from '../../shared/documents/addresses'
import { MAX_FILE_BYTES } from '../../shared/documents/files'
import { hideFormulas, showFormulas } from '../../shared/documents/formulas'
import { GITHUB_MARKS } from '../../shared/documents/markdown'
import type { Note } from '../../shared/documents/notes'
import { withoutTitle } from '../../shared/documents/withoutTitle'
import { contentType } from '../../shell/contentType'
import { printPdf } from '../../shell/printPdf'
import { escaped, htmlPage } from './html'

type Pictures = {
  /** Where the paths of the document's pictures begin. */
  readonly folder: string | undefined
  /** The file to read for a path, if it may be shown. */
  readonly served: (path: string) => string | undefined
}

export const docPdf = (note: Pick<Note, 'title' | 'body'>, pictures: Pictures): Promise<Uint8Array> =>
  printPdf(docHtml(note, pictures))

export const docHtml = ({ title, body }: Pick<Note, 'title' | 'body'>, pictures: Pictures): string => {
  // Every tag in this is the parser's own, and all that the text brought is escaped. Addresses are judged below.
  const html = micromark(hideFormulas(withoutTitle(body, title)), {
    extensions: [gfm(GITHUB_MARKS)],
    htmlExtensions: [gfmHtml()],
    allowDangerousProtocol: true,
  })
    .replaceAll(/<code[^]*?<\/code>|<[^>]*>|(&lt;br\s*\/?&gt;)/gi, (found, lineBreak) =>
      lineBreak ? '<br>' : found,
    )
    .replaceAll(/<code[^]*?<\/code>|&lt;!--[^]*?--&gt;/g, found => (found.startsWith('<') ? found : ''))
    .replaceAll(/<a href="([^"]*)"/g, (link, href: string) =>
      /^(?:https?:|mailto:|#)/i.test(linkAddress(href) ?? '') ? link : '<a',
    )
    .replaceAll(/<img src="([^"]*)" alt="([^"]*)"[^>]*>/g, (_, src: string, alt: string) => {
      const data = pictureData(src.replaceAll('&amp;', '&'), pictures)
      return data ? `<img src="${escaped(data)}" alt="${alt}">` : `<i>${alt || '[image]'}</i>`
    })
    .replaceAll(/<[^>]*>|(?:&[^;]+;|[^\s<&])+/g, found => (found.startsWith('<') ? found : asWord(found)))
  return htmlPage(title, STYLES, `<h1>${escaped(title)}</h1>\n${showFormulas(html, escaped)}`)
}

/**
 * A table's column is at least as wide as a word of up to 12 characters, such as a date, which would break at its
 * hyphens. Only a longer one may break anywhere, or it would push the columns after it off the page.
 */
const asWord = (word: string): string => {
  if (word.replaceAll(/&[^;]+;/g, '&').length > 12) return `<span>${word}</span>`
  return word.includes('-') ? `<nobr>${word}</nobr>` : word
}

/** Nothing for a picture on the web: loading it would tell its server whatever stands in the address. */
const pictureData = (address: string, { folder, served }: Pictures): string | undefined => {
  const source = pictureSource(address, folder)
  if (source?.from !== 'here') return undefined
  if (source.src.startsWith('data:')) return source.src
  const file = source.path && served(source.path)
  if (!file || !contentType(file).startsWith('image/')) return undefined
  const found = statSync(file)
  if (!found.isFile() || found.size > MAX_FILE_BYTES) return undefined
  return `data:${contentType(file)};base64,${readFileSync(file, 'base64')}`
}

const STYLES = `
body { margin: 0; color: #111; font: 11pt/1.5 system-ui, sans-serif; overflow-wrap: break-word }
span { overflow-wrap: anywhere }
h1, h2, h3 { margin: 1.2em 0 .4em; line-height: 1.25; break-after: avoid }
code { font: 9.5pt Menlo, Consolas, monospace }
pre { padding: 8px 10px; border-radius: 4px; background: #f4f4f4; white-space: pre-wrap }
table { border-collapse: collapse }
th, td { padding: 4px 8px; border: 1px solid #ccc }
th:not([align]) { text-align: left }
blockquote { margin-left: 0; padding-left: 12px; border-left: 3px solid #ccc; color: #444 }
img { max-width: 100% }
[data-footnote-backref] { display: none }
`
