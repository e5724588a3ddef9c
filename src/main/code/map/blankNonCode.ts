/**
 * A script with blanks in place of its comments and of what its strings, templates and regular expressions hold.
 * Everything else, and every line's end, stays where it was.
 */
export const blankNonCode = (text: string): string => {
  const pieces: string[] = []
  let copied = 0
  /** Blanks what a pattern matches at a place, and gives the place after it. */
  const blank = (pattern: RegExp, from: number): number => {
    pattern.lastIndex = from
    const found = pattern.exec(text)?.[0] ?? ''
    pieces.push(text.slice(copied, from), blanksFor(found))
    return (copied = from + found.length)
  }

  let previous = ''
  let depth = 0
  /** The depths at which the open "${" of templates stand. */
  const substitutions: number[] = []
  const template = (from: number): number => {
    const end = blank(TEMPLATE_TEXT, from)
    const goesOn = text[end] === '$'
    previous = goesOn ? '{' : '`'
    if (goesOn) substitutions.push(depth++)
    return end + (goesOn ? 2 : 1)
  }

  for (let at = 0; at < text.length;) {
    const sign = text.charAt(at)
    if (sign === '/' && (text[at + 1] === '/' || text[at + 1] === '*')) {
      at = blank(COMMENT, at)
    } else if (sign === '"' || sign === "'") {
      at = blank(STRING_TEXT[sign], at + 1) + 1
      previous = sign
    } else if (sign === '`') {
      at = template(at + 1)
    } else if (sign === '/' && startsExpression(previous, text.slice(Math.max(0, at - 8), at))) {
      at = blank(EXPRESSION_TEXT, at + 1) + 1
      previous = sign
    } else if (sign === '}' && --depth === substitutions.at(-1)) {
      substitutions.pop()
      at = template(at + 1)
    } else {
      if (sign === '{') depth++
      if (sign > ' ') previous = sign
      at++
    }
  }
  return pieces.join('') + text.slice(copied)
}

const COMMENT = /\/\/[^\n]*|\/\*[^]*?(?:\*\/|$)/y
const STRING_TEXT = { '"': /(?:[^"\\\n]+|\\[^])*/y, "'": /(?:[^'\\\n]+|\\[^])*/y }
const TEMPLATE_TEXT = /(?:[^`\\$]+|\\[^]|\$(?!\{))*/y
const EXPRESSION_TEXT = /(?:[^/\\[\n]+|\\.|\[(?:[^\]\\\n]+|\\.)*\]?)*/y

const blanksFor = (text: string): string =>
  text.includes('\n') ? text.split('\n').map(blanksFor).join('\n') : ' '.repeat(text.length)

/** Whether a "/" begins a regular expression; any other divides. */
const startsExpression = (previous: string, before: string): boolean =>
  '(,=:[!&|?{};+-*%<>~^'.includes(previous) ||
  /\b(?:return|typeof|case|do|else|in|of|void|yield|await)\s*$/.test(before)
