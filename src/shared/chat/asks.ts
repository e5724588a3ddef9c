/** How many separate things a message asks for. */

type Asks = {
  readonly asks: readonly string[]
  readonly questions: readonly string[]
}

/** Whether a message holds so many separate tasks that they are better planned together. Questions only want answers. */
export const isLongRequest = (text: string): boolean => countAsks(text).asks.length >= 3

/** A message's separate requests and questions: the items of its lists, or else its lines. */
export const countAsks = (text: string): Asks => {
  const lines = text.split('\n').map(line => line.trim())
  const items = lines.flatMap(line => LIST_ITEM.exec(line)?.[1] ?? [])
  const prose = lines.filter(line => !LIST_ITEM.test(line))
  const units = items.length ? [...items, ...prose.filter(isQuestion)] : prose
  const counted = new Map<string, string>()
  for (const unit of units) {
    const key = keyOf(unit)
    if (key.includes(' ') && !FILLER.test(unit) && !counted.has(key)) counted.set(key, unit)
  }
  const found = [...counted.values()]
  return { asks: found.filter(unit => !isQuestion(unit)), questions: found.filter(isQuestion) }
}

/** A bullet, a number or a check box, and what follows it. */
const LIST_ITEM = /^(?:[-*•]\s+(?:\[[ xX]\]\s+)?|\d+[.)]\s+|\[[ xX]\]\s+)(\S.*)$/

/** Politeness of two words, headings, and lines that announce others. A single word never counts. */
const FILLER = /^thank you$|^#+\s|:$/i

const isQuestion = (unit: string): boolean => unit.endsWith('?')

/** The same for units that differ only in case, marks and spaces. */
const keyOf = (unit: string): string =>
  unit
    .toLowerCase()
    .replaceAll(/[^a-z0-9\s]/g, '')
    .replaceAll(/\s+/g, ' ')
    .trim()
