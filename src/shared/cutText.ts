/** The first `length` characters of a text, without half an emoji at the end: not every program takes one. */
export const cutText = (text: string, length: number): string =>
  text.slice(0, length).replace(/[\uD800-\uDBFF]$/, '')
