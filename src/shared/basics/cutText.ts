/** The first `length` characters of a text, without half an emoji at the end: not every program takes one. */
export const cutText = (text: string, length: number): string =>
  text.slice(0, length).replace(/[\uD800-\uDBFF]$/, '')

/** A text of at most `longest` characters: a longer one ends in "…". */
export const shorten = (text: string, longest: number): string =>
  text.length > longest ? `${cutText(text, longest - 1)}…` : text

/** The last `length` characters of a text, without half an emoji at the start. */
export const endOfText = (text: string, length: number): string =>
  text.slice(Math.max(0, text.length - length)).replace(/^[\uDC00-\uDFFF]/, '')

/** A long text's first characters, and how many more there are. */
export const clip = (text: string, longest: number): string => {
  if (text.length <= longest) return text
  const start = cutText(text, longest)
  return `${start}\n… (${text.length - start.length} more characters)`
}

/** What a program printed, as a block that nobody takes for a command. Its fence is longer than any within it, which would end it. */
export const fenced = (text: string): string => {
  const fence = '`'.repeat(Math.max(3, ...Array.from(text.matchAll(/`+/g), ([run]) => run.length + 1)))
  return `${fence}text\n${text}\n${fence}`
}

/** A text of more than `length` characters, cut before the word in which they end, with "…". */
export const cutAtWord = (text: string, length: number): string =>
  text.length > length ? `${cutText(text, length).replace(/\s+\S*$/, '')}…` : text
