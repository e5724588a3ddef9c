/** Characters that turn the direction of the text after them, by which words can be made to read as others. */
const DIRECTIONS = /[\u202A-\u202E\u2066-\u2069]/g

/** A text from elsewhere, with characters that would reorder it written out. */
export const visibleText = (text: string): string =>
  text.replace(DIRECTIONS, sign => `[U+${sign.charCodeAt(0).toString(16).toUpperCase()}]`)

/** So much room in a step would push what follows out of sight. */
const GAP = /\s{40,}/g

/** The same for a step that the person is asked about: all that it does has to be in sight. */
export const visibleStep = (step: string): string =>
  visibleText(step).replace(GAP, gap => `\n[${gap.length} blanks]\n`)

/** Whether a step has such room in it. */
export const hasGap = (step: string): boolean => step.search(GAP) >= 0
