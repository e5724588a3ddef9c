/*
 * Finds what a script exports by matching patterns instead of building a syntax tree. The text is
 * blanked first, so that an export inside a string, template or comment isn't taken for a real
 * one. Each entry of `FORMS` pairs a pattern with a function that turns a match into names, and
 * `exportsOf` merges these by their place. A module's path is cut from the original text at
 * positions found in the blanked code, so blanking must keep every offset.
 */
import { blankNonCode } from './blankNonCode'

/** The names that a script exports, in its order; a function's ends in "()". */
export const exportsOf = (text: string): readonly string[] => {
  if (!text.includes('export')) return []
  const code = blankNonCode(text)
  const places = new Map<string, number>()
  for (const [form, namesOf] of FORMS) {
    for (const found of code.matchAll(form)) {
      for (const name of namesOf(found, { code, text })) {
        if (name && name.length <= LONGEST_NAME && !places.has(name)) places.set(name, found.index)
      }
    }
  }
  // Names from one match share its index, and the sort is stable, so `{ a, b }` keeps its inner
  // order.
  return [...places].toSorted(([, one], [, other]) => one - other).map(([name]) => name)
}

/** The map is capped in words, so no word may be endless. */
const LONGEST_NAME = 200

type Script = { readonly code: string; readonly text: string }
type NamesOf = (found: RegExpExecArray, script: Script) => readonly (string | undefined)[]

const NAME = String.raw`[\p{ID_Start}_$][\p{ID_Continue}$]*`
const IS_NAME = new RegExp(`^${NAME}$`, 'u')
/**
 * The longer forms stand first: with `const` before `const enum`, `export const enum E` would give
 * the name `enum`.
 */
const KEYWORDS = String.raw`function\s*\*|(?:function|abstract\s+class|class|const\s+enum|enum|interface|type|namespace|module|const|let|var)\b`

/** A list is given up when too many others open in it: of many that never close, each would be read to the file's end. */
const BRACED = String.raw`\{((?:[^{}]*\{){0,5}[^{}]*)\}`
const BRACKETED = String.raw`\[((?:[^[\]]*\[){0,5}[^[\]]*)\]`

const atLineStart = (form: string): RegExp => new RegExp(String.raw`^[ \t]*${form}`, 'gmu')

const declared: NamesOf = (found, { code }) => {
  const [whole, isDefault, keyword = '', name, braced, bracketed] = found
  const list = braced ?? bracketed
  // After "type", braces hold what is exported, not what is bound.
  if (list !== undefined && /^(?:const|let|var)$/.test(keyword)) return itemsOf(list, boundName)
  // In `export default class extends K`, the pattern takes `extends` for the name. With neither
  // name nor default this gives undefined, which the caller skips.
  if (!name || name === 'extends') return [isDefault && 'default']
  const end = found.index + whole.length
  const isFunction =
    keyword.startsWith('function') ||
    (/^(?:const|let|var)$/.test(keyword) && ASSIGNS_FUNCTION.test(code.slice(end, end + 300)))
  return [isFunction ? `${name}()` : name]
}

const PARAMETERS = String.raw`(?:<[^(]*>\s*)?\((?:[^()]|\([^()]*\))*\)`
/**
 * The type before `=` may hold arrows, as in `f: () => void = ...`. In `n = (1 + 2) * 3` no arrow
 * follows the parentheses, so `n` is no function.
 */
const ASSIGNS_FUNCTION = new RegExp(
  String.raw`^\s*(?::(?:[^=;]|=>)+)?=\s*(?:async\b\s*)?(?:function\b|(?:${PARAMETERS}|${NAME})\s*(?::[^=;]+)?=>)`,
  'u',
)

const FORMS: readonly (readonly [RegExp, NamesOf])[] = [
  [
    atLineStart(
      String.raw`export\s+(default\s+)?(?:declare\s+)?(?:async\s+)?(${KEYWORDS})\s*(?:(${NAME})|${BRACED}|${BRACKETED})?`,
    ),
    declared,
  ],
  [
    atLineStart(
      String.raw`export\s+default\b(?!\s*(?:function|class|async|abstract|interface|enum|const|let|var|type|declare)\b)`,
    ),
    () => ['default'],
  ],
  [
    atLineStart(String.raw`export\s*(?:type\s*)?${BRACED}`),
    ([, list = '']) => itemsOf(list, item => item.split(/\s/).at(-1)),
  ],
  [
    atLineStart(String.raw`export\s*\*\s*(?:as\s+(${NAME})\s+)?from\s*['"]( *)`),
    ({ 0: whole, 1: name, 2: blanked = '', index }, { text }) => {
      const end = index + whole.length
      return [name ?? `* from "${text.slice(end - blanked.length, end)}"`]
    },
  ],
  [
    atLineStart(String.raw`module\.exports\s*=\s*${BRACED}`),
    ([, list = '']) => itemsOf(list, item => item.split(/[:(]/)[0]?.trim().split(/\s/).at(-1)),
  ],
  [atLineStart(String.raw`(?:module\.)?exports\.(${NAME})\s*=(?!=)`), ([, name]) => [name]],
]

const itemsOf = (list: string, nameOf: (item: string) => string | undefined): readonly string[] =>
  list
    .split(',')
    .map(item => nameOf(item.trim())?.trim() ?? '')
    .filter(name => IS_NAME.test(name))

/**
 * Cutting at `=` first keeps a colon in the default value out: `b: c = x ? 1 : 2` gives `c`.
 */
const boundName = (item: string): string | undefined =>
  item.split('=')[0]?.split(':').at(-1)?.replace('...', '')
