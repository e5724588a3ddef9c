/** What a message answers. It travels as a quote at the head of the message's text, which the window reads back. */

import { cutText } from '../basics/cutText'
import { withoutMarks } from '../documents/withoutMarks'

export type ReplyRef = {
  /** The quoted words; empty for a picture. */
  readonly text: string
  /** As shown: "You", or an agent's name. */
  readonly author?: string
  /** The quoted message. */
  readonly messageId?: string
  readonly image?: { readonly name: string; readonly path: string }
}

/** The most characters that a quote carries. */
const MAX_QUOTE = 600

const HEAD = /^\[(.+)\]\(#msg-([^)\s]+)\):$/
const IMAGE = /^\[Image: (.*)\]\((.+)\)$/

/** The text to send: the quote, and under it the person's own words. */
export const withReply = (to: ReplyRef | undefined, words: string): string => {
  if (!to) return words
  const { author, messageId, image } = to
  const head = author && messageId ? [`> [${author.replaceAll(/[[\]\n]/g, ' ')}](#msg-${messageId}):`] : []
  const quote = image
    ? [`> [Image: ${image.name.replaceAll(/[\]\n]/g, ' ')}](${image.path})`]
    : quoted(to.text)
  return [...head, ...quote, '', words].join('\n')
}

const quoted = (text: string): readonly string[] => {
  const whole = text.trim()
  const cut = whole.length > MAX_QUOTE ? `${cutText(whole, MAX_QUOTE)}…` : whole
  return cut.split('\n').map(line => `> ${line}`)
}

/** Takes a sent text apart again. */
export const splitReply = (text: string): { readonly to?: ReplyRef; readonly words: string } => {
  const lines = text.split('\n')
  const end = lines.findIndex(line => !line.startsWith('> '))
  const count = end < 0 ? lines.length : end
  if (!count || lines[count]?.trim()) return { words: text }
  const body = lines.slice(0, count).map(line => line.slice(2))
  const words = lines.slice(count).join('\n').replace(/^\n+/, '')

  const [, author, messageId] = HEAD.exec(body[0] ?? '') ?? []
  const said = author ? body.slice(1) : body
  const source = author && messageId ? { author, messageId } : {}
  const [, name, path] = (said.length === 1 && IMAGE.exec(said[0] ?? '')) || []
  return {
    to:
      path === undefined
        ? { ...source, text: said.join('\n') }
        : { ...source, text: '', image: { name: name ?? '', path } },
    words,
  }
}

/** One line without Markdown, for chips and lists. */
export const preview = (text: string, length = 60): string => {
  const line = withoutMarks(text.replaceAll(/```[^]*?```/g, ' code '))
    .replaceAll(/\s+/g, ' ')
    .trim()
  if (line.length <= length) return line
  const cut = cutText(line, length)
  const half = Math.floor(length / 2)
  return `${cut.slice(0, Math.max(cut.lastIndexOf(' '), half))}…`
}

/** The first line of quoted words that says something. */
export const firstLine = (text: string, length = 80): string => {
  const line = text.split('\n').find(each => each.trim() && !each.trim().startsWith('```'))
  return line === undefined ? '' : preview(line, length)
}
