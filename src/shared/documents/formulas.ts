/**
 * Formulas as TeX has them: "$x_1$" within a line, and "$$…$$" also over several. Markdown's signs mean something else
 * there, so its parser is given others in their place, and a formula comes out of it word for word.
 */
import type { Nodes } from 'mdast'

/**
 * Prices are none: a blank behind the first sign or before the last, or a letter or digit around them, says so. Neither
 * is what holds bold text, code or a link.
 */
export const FORMULA =
  /(?<![\w\\$])(?:\$\$(?:\\[^`]|(?!\*\*|__|~~|\]\(|\n[ \t>]*\n)[^\\$`])+\$\$|\$(?!\s)(?:\\[^`\n]|(?!\*\*|__|~~|\]\()[^\\$`\n])+(?<!\s)\$)(?![\w$])/g

/** A text for the parser, as long as it was: what stands where stays the same. */
export const hideFormulas = (text: string): string =>
  text.includes('$') && !HIDDEN.test(text)
    ? text.replaceAll(FORMULA, (formula, at: number) => {
        const line = text.slice(text.lastIndexOf('\n', at) + 1, at)
        const signs = /^[ \t>]*\|/.test(line) ? SIGNS_IN_TABLE : SIGNS
        return formula.replaceAll(signs, sign => String.fromCharCode(sign.charCodeAt(0) + AWAY))
      })
    : text

/** What the parser made of a text, with the formulas as they were written, or as a page needs their signs. */
export const showFormulas = (text: string, spelled = (sign: string): string => sign): string =>
  text.replaceAll(ALL_HIDDEN, sign => spelled(String.fromCharCode(sign.charCodeAt(0) - AWAY)))

export const showFormulasIn = (node: Nodes): void => {
  if ('value' in node) node.value = showFormulas(node.value)
  if ('url' in node) node.url = showFormulas(node.url)
  if ('title' in node && node.title) node.title = showFormulas(node.title)
  if ('alt' in node && node.alt) node.alt = showFormulas(node.alt)
  if ('children' in node) node.children.forEach(showFormulasIn)
}

/** Signs that begin a quote stay, and so does what parts the cells of a table. */
const SIGNS = /(?<!\n[ \t>]*)>|[!-#%-=?@[-_{}~]/g
const SIGNS_IN_TABLE = /\\(?!\|)|[!-#%-@[\]^_{}~]/g

/** Letters that no language has. */
const AWAY = 0xe000
const HIDDEN = /[\uE000-\uE07F]/
const ALL_HIDDEN = /[\uE000-\uE07F]/g
