/** A question as the heading of a screen: without the greeting before it, which stays in the chat. */
export type Heading = { readonly title: string; readonly hint?: string }

export const splitQuestion = (reply: string): Heading => {
  const text = reply.replaceAll(/\*\*|__/g, '').trim()
  const paragraphs = text
    .split(/[\r\n]+/)
    .map(paragraph => paragraph.trim())
    .filter(Boolean)
  const paragraph = paragraphs.findLast(asks) ?? paragraphs.at(-1) ?? text
  const sentences = sentencesOf(paragraph)
  const [first, last] = [sentences.findIndex(asks), sentences.findLastIndex(asks)]
  if (first < 0) return { title: paragraph }
  const hint = sentences.slice(last + 1).join(' ')
  return { title: sentences.slice(first, last + 1).join(' '), ...(hint && { hint }) }
}

const asks = (text: string): boolean => text.includes('?')

/** The sentences of a paragraph. Marks at its very start belong to none. */
const sentencesOf = (paragraph: string): readonly string[] => {
  const text = paragraph.replace(/^[.!?\s]+/, '')
  const sentences: string[] = []
  let start = 0
  for (const { 0: end, index } of text.matchAll(SENTENCE_END)) {
    if (end.startsWith('.') && ABBREVIATION.test(text.slice(start, index))) continue
    sentences.push(text.slice(start, index + end.length))
    start = index + end.length
  }
  return [...sentences, text.slice(start)].map(sentence => sentence.trim()).filter(Boolean)
}

/** Marks within a price or an address end nothing. */
const SENTENCE_END = /[.!?]+["'”’)\]]*(?=\s|$)/g

/** What a full stop belongs to: a single letter, as in "e.g.", or a title, a company's form and the like. */
const ABBREVIATION = /(?<![\p{L}\p{N}])(?:\p{L}|Dr|Mrs?|Ms|St|Inc|Ltd|Co|vs|etc)$/u
