/**
 * Lists as word processors copy them: a paragraph for each item, which has its level in its style and begins with its
 * bullet or number as text; or a list for each item.
 */

/** Makes such items lists. */
export const withLists = (content: DocumentFragment): void => {
  /** The lists that the last item is in, from the outermost. */
  let open: readonly List[] = []
  for (const block of content.querySelectorAll<HTMLElement>(
    'p, h1, h2, h3, h4, h5, h6, .ListContainerWrapper',
  )) {
    const item = block.matches('.ListContainerWrapper') ? listedItem(block) : signedItem(block)
    if (!item) continue
    const { level, sign } = item
    const isHeading = block.tagName.startsWith('H')
    const around = isHeading ? [] : stillOpen(open, item)
    // Outside the list of the 4, "4.2" would become a 2, and so would "(b)" behind the end of that list.
    const isPartOfNone =
      !around.some(list => list.level < level) &&
      (/\d\D+\d/.test(sign) || (/[a-z]\W/i.test(sign) && open.some(list => list.level < level)))
    const ended = open.find(list => list.name === item.name && list.level === level)
    if (!isHeading && !isPartOfNone) open = withItem(around, item, ended?.number ?? 0)
    else if (sign) block.prepend(`${sign} `)
    if (isHeading) open = []
  }
}

type Item = {
  /** What stands in its place, and what of that goes into the list. */
  readonly block: Element
  readonly content: Element
  /** What the word processor calls its list, if it does. */
  readonly name: string | undefined
  /** Higher within another item. */
  readonly level: number
  /** How far its words stand from the margin, in points. */
  readonly indent: number
  /** Its bullet or number. */
  readonly sign: string
}

/** What its last item says of a list. */
type List = Pick<Item, 'name' | 'level' | 'indent'> & { readonly element: Element; readonly number: number }

/** The lists that go on with an item. Indented paragraphs before it become parts of the items above them. */
const stillOpen = (open: readonly List[], { block, level, sign }: Item): readonly List[] => {
  const [outermost] = open
  const between = outermost && indentedBetween(outermost.element, block)
  if (!between) return []
  const isOneList = level > outermost.level || goesOn(outermost, numberOf(sign, outermost.number))
  if (between.length && !isOneList) return []
  let around = open
  for (const paragraph of between) {
    const indent = indentOf(paragraph)
    around = around.filter((list, depth) => !depth || list.indent <= indent)
    around.at(-1)?.element.lastElementChild?.append(paragraph)
  }
  return around
}

/** The paragraphs between a list and a block, unless anything there stands at the margin. */
const indentedBetween = (list: Element, block: Element): readonly HTMLElement[] | undefined => {
  const found: HTMLElement[] = []
  let before = block.previousElementSibling
  while (before && before !== list) {
    if (
      !(before instanceof HTMLElement) ||
      !before.matches('p, div:has(> p:only-child)') ||
      !indentOf(before)
    )
      return undefined
    found.unshift(before)
    before = before.previousElementSibling
  }
  return before ? found : undefined
}

const indentOf = (block: HTMLElement): number => {
  const { style, className } = (block.matches('div') && block.querySelector('p')) || block
  const [, length, unit = ''] = /^([\d.]+)([a-z]+)$/.exec(style.marginLeft) ?? []
  if (length) return Number(length) * (POINTS[unit] ?? 1)
  // The style sheet indents these by half an inch.
  return !style.marginLeft && className.startsWith('MsoList') ? 36 : 0
}

const POINTS: Readonly<Record<string, number>> = { px: 0.75, in: 72, cm: 28.35, mm: 2.835 }

const goesOn = ({ element, number: last }: List, number: number | undefined): boolean =>
  element.localName === listTag(number) && (number ?? 1) > last

const listTag = (number: number | undefined): 'ol' | 'ul' => (number === undefined ? 'ul' : 'ol')

/** Puts an item into the lists around it, or into a new one, which may go on after the number of one that has ended. */
const withItem = (
  open: readonly List[],
  { block, content, name, level, indent, sign }: Item,
  ended: number,
): readonly List[] => {
  const around = open.filter((list, depth) => !depth || list.level <= level)
  const last = around.at(-1)
  const isWithin = last !== undefined && last.level < level
  const number = numberOf(sign, last && !isWithin ? last.number : ended)
  const isNext = !isWithin && last !== undefined && goesOn(last, number)
  const element = isNext ? last.element : block.ownerDocument.createElement(listTag(number))
  if (!isNext) {
    if (number !== undefined) element.setAttribute('start', String(number))
    if (isWithin) last.element.lastElementChild?.append(element)
    else if (last) last.element.after(element)
    else block.before(element)
  }
  block.remove()
  const item = block.ownerDocument.createElement('li')
  item.append(content)
  element.append(item)
  return [...(isWithin ? around : around.slice(0, -1)), { element, name, level, indent, number: number ?? 0 }]
}

/** A paragraph that begins with a bullet or number, which is taken out of it. */
const signedItem = (block: HTMLElement): Item | undefined => {
  const spans = [...block.querySelectorAll('span')]
  const styled = (style: RegExp) => spans.find(span => style.test(span.getAttribute('style') ?? ''))
  const marked = styled(/mso-list:\s*ignore/i)
  // Mail programs leave nothing but the blanks behind it, in a font of their own.
  const end = marked ?? (block.className.startsWith('MsoList') ? styled(/font:\s*7(?:\.0)?pt/) : undefined)
  if (!end) return undefined
  const start = block.ownerDocument.createRange()
  start.setStart(block, 0)
  start.setEndAfter(end)
  const sign = start.toString().trim()
  // Behind other words, it is a part of the text.
  if (marked ? sign !== marked.textContent.trim() : sign.length > 9) return undefined
  start.deleteContents()
  const [, name, level] = /mso-list:\s*(\w*)[^;]*level(\d+)/i.exec(block.getAttribute('style') ?? '') ?? []
  const indent = indentOf(block)
  return { block, content: block, name, level: Number(level ?? indent), indent, sign }
}

const listedItem = (block: Element): Item | undefined => {
  const [content, ...more] = block.querySelectorAll('li > *')
  const item = content?.closest('li')
  const list = item?.closest('ol, ul')
  if (!content || !item || !list || more.length) return undefined
  const sign = list.matches('ol') ? `${list.getAttribute('start') ?? '#'}.` : '•'
  const level = Number(item.ariaLevel ?? 1)
  return { block, content, name: undefined, level, indent: indentOf(item), sign }
}

/** The number that a sign stands for, after that of the item before; none for a bullet, which is a single sign. */
const numberOf = (sign: string, before: number): number | undefined => {
  if (!/\p{N}/u.test(sign) && Array.from(sign).length < 2) return undefined
  const next = before + 1
  const written = /(\d+|[a-z]+)[^\da-z]*$/i.exec(sign)?.[1]?.toLowerCase() ?? ''
  if (/\d/.test(written)) return Number(written)
  // "i" is the first, or the one after "h".
  const readings = [letterNumber(written), romanNumber(written)]
  const least = Math.min(...readings)
  return readings.includes(next) || least === Infinity ? next : least
}

/** "z" is followed by "aa" and "bb". */
const letterNumber = (written: string): number =>
  /^([a-z])\1*$/.test(written) ? written.charCodeAt(0) - 96 + 26 * (written.length - 1) : Infinity

const romanNumber = (written: string): number => {
  if (!/^[ivxlcdm]+$/.test(written)) return Infinity
  const digits = Array.from(written, digit => ROMAN[digit] ?? 0)
  return digits.reduce((sum, digit, at) => sum + (digit < (digits[at + 1] ?? 0) ? -digit : digit), 0)
}

const ROMAN: Readonly<Record<string, number>> = { i: 1, v: 5, x: 10, l: 50, c: 100, d: 500, m: 1000 }
