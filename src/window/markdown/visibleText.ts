/** Characters that turn the direction of the text after them, by which words can be made to read as others. */
const DIRECTIONS = /[\u202A-\u202E\u2066-\u2069]/g

/** A text from elsewhere, with characters that would reorder it written out. */
export const visibleText = (text: string): string =>
  text.replace(DIRECTIONS, sign => `[U+${sign.charCodeAt(0).toString(16).toUpperCase()}]`)
