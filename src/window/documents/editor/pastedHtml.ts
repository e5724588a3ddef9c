/** What would be wrong or gone of the HTML that word processors and web pages put on the clipboard. */
import { itemSign } from './pastedText'

export const readableHtml = (html: string): string => {
  const raised = withRaisedNumbers(html)
  // What was copied in an editor of ours is as it should be.
  if (/\bdata-pm-slice\b/.test(raised)) return raised
  // Nothing runs or loads in a template, as long as its elements are made by its own document.
  const template = document.createElement('template')
  template.innerHTML = raised
  const { content } = template
  withBoxes(content)
  withWholeTables(content)
  return template.innerHTML
}

/**
 * Markdown has no raised or lowered text. Numbers that stand so elsewhere get signs of their own, or "10³" would be
 * pasted as "103".
 */
export const withRaisedNumbers = (html: string): string =>
  html.replaceAll(/<(su[pb])\b[^>]*>([^]*?)<\/\1>/gi, (_, tag: string, inside: string) => {
    const signs = tag.toLowerCase() === 'sup' ? RAISED : LOWERED
    return inside.replaceAll(/<[^>]*>|[^<]+/g, part =>
      /^\s*[-+−–]?[\d()]+\s*$/.test(part)
        ? Array.from(part, sign => signs[PLAIN.indexOf(sign)] ?? sign).join('')
        : part,
    )
  })

const PLAIN = '0123456789()+-−–'
const RAISED = '⁰¹²³⁴⁵⁶⁷⁸⁹⁽⁾⁺⁻⁻⁻'
const LOWERED = '₀₁₂₃₄₅₆₇₈₉₍₎₊₋₋₋'

/** Items that can be ticked, of which the box is only a picture. */
const withBoxes = (content: DocumentFragment): void => {
  for (const item of content.querySelectorAll<HTMLElement>('li[role="checkbox"]')) {
    item.dataset.checked = String(item.ariaChecked === 'true')
    for (const box of item.querySelectorAll('img[alt="checked"], img[alt="unchecked"]')) box.remove()
  }
}

/** What no cell can hold. It would tear the table in two. */
const NO_LINES = 'ul, ol, table, blockquote, pre, hr, h1, h2, h3, h4, h5, h6'

const withWholeTables = (content: DocumentFragment): void => {
  for (const table of content.querySelectorAll('table')) {
    const rows = [...table.rows]
    const cells = rows.flatMap(row => [...row.cells])
    const isWhole = !cells.some(cell => cell.querySelector(NO_LINES))
    // One within another may be gone by now.
    if (isWhole || !content.contains(table)) continue
    if (rows.some(row => row.cells.length > 1)) cells.forEach(toLines)
    else {
      // It is only a frame around a text.
      const parts = [...(table.caption ? [table.caption] : []), ...cells]
      table.replaceWith(...parts.map(part => replaceTag(part, 'div')))
    }
  }
}

const toLines = (cell: Element): void => {
  for (const list of cell.querySelectorAll('ul, ol')) {
    const items = [...list.children].filter(item => item.matches('li'))
    for (const [at, item] of items.entries()) {
      const line = item.firstElementChild?.matches('p') ? item.firstElementChild : item
      line.prepend(itemSign(list instanceof HTMLOListElement ? list.start : undefined, at))
    }
  }
  for (const code of cell.querySelectorAll('pre')) {
    code.replaceChildren(
      ...code.textContent.split('\n').map(line => {
        const div = code.ownerDocument.createElement('div')
        div.append(line)
        return div
      }),
    )
  }
  for (const block of cell.querySelectorAll(`${NO_LINES}, li, tbody, tr, td, th`)) replaceTag(block, 'div')
}

const replaceTag = (element: Element, tag: string): Element => {
  const other = element.ownerDocument.createElement(tag)
  other.append(...element.childNodes)
  element.replaceWith(other)
  return other
}
