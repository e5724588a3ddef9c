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
    if (block.previousElementSibling !== open[0]?.element) open = []
    // Outside the list of the 4, "4.2" would become a 2.
    const isPartOfNone = /\d\D+\d/.test(sign) && !open.some(list => list.level < level)
    if (!isPartOfNone && !block.tagName.startsWith('H')) open = withItem(open, item)
    else if (sign) block.prepend(`${sign} `)
  }
}

type Item = {
  /** What stands in its place, and what of that goes into the list. */
  readonly block: Element
  readonly content: Element
  /** Higher within another item. */
  readonly level: number
  /** Its bullet or number. */
  readonly sign: string
}

type List = { readonly element: Element; readonly level: number; readonly number: number }

const withItem = (open: readonly List[], { block, content, level, sign }: Item): readonly List[] => {
  const around = open.filter((list, depth) => !depth || list.level <= level)
  const last = around.at(-1)
  const isWithin = last !== undefined && last.level < level
  const number = numberOf(sign, isWithin ? 0 : (last?.number ?? 0))
  const tag = number === undefined ? 'ul' : 'ol'
  const goesOn = !isWithin && last?.element.localName === tag && (number ?? 1) > last.number
  const element = goesOn ? last.element : block.ownerDocument.createElement(tag)
  if (!goesOn) {
    if (number !== undefined) element.setAttribute('start', String(number))
    if (isWithin) last.element.lastElementChild?.append(element)
    else if (last) last.element.after(element)
    else block.before(element)
  }
  block.remove()
  const item = block.ownerDocument.createElement('li')
  item.append(content)
  element.append(item)
  return [...(isWithin ? around : around.slice(0, -1)), { element, level, number: number ?? 0 }]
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
  const level = /mso-list:[^;]*level(\d+)/i.exec(block.getAttribute('style') ?? '')?.[1]
  return {
    block,
    content: block,
    level: Number(level ?? (Number.parseFloat(block.style.marginLeft) || 0)),
    sign,
  }
}

const listedItem = (block: Element): Item | undefined => {
  const [content, ...more] = block.querySelectorAll('li > *')
  const list = content?.closest('ol, ul')
  if (!content || !list || more.length) return undefined
  const sign = list.matches('ol') ? `${list.getAttribute('start') ?? '#'}.` : '•'
  return { block, content, level: Number(content.parentElement?.ariaLevel ?? 1), sign }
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
