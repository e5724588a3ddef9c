import type { Allowance } from './commandLine/allowance'
import { commandText } from './commandLine/commandText'
import type { Language } from './programs/languages'

/** The command lines that a program runs itself, as it writes them. */
export const commandsIn = (text: string, lang: Language, allowance: Allowance): readonly string[] => {
  const lines: string[] = []
  let at = 0
  /** Reads on through what a sticky pattern finds here. */
  const take = (pattern: RegExp) => {
    pattern.lastIndex = at
    const found = pattern.exec(text)
    const length = found?.[0].length ?? 0
    allowance.spend('word')
    allowance.spend('pathCharacter', length)
    at += length
    return found
  }
  const nextItem = () => take(NEXT_ITEM)?.groups?.text
  for (const call of text.matchAll(CALL)) {
    at = call.index + call[0].length
    const program = take(FIRST_TEXT)?.groups?.text
    const words = program === undefined ? [] : [program]
    lines.push(...words)
    if (!take(program === undefined ? LIST : SECOND_LIST)) continue
    for (let item = nextItem(); item !== undefined; item = nextItem()) words.push(item)
    lines.push(commandText(words) ?? '')
  }
  const written = lang === 'applescript' ? DO_SHELL_SCRIPT : /^(?:rb|pl)$/.test(lang) ? BACKQUOTED : undefined
  for (const [, line = ''] of written ? text.matchAll(written) : []) {
    allowance.spend('word')
    lines.push(lang === 'applescript' ? line.replaceAll('\\"', '"') : line)
  }
  return lines
}

const CALL =
  /(?<![\w$])(?:os\.(?:system|popen)|subprocess\.(?:run|call|check_call|check_output|Popen|getoutput|getstatusoutput)|exec(?:File)?(?:Sync)?|spawn(?:Sync)?|execa(?:Sync)?|system|shell_exec|passthru|popen|Bun\.spawn(?:Sync)?|Deno\.Command)\s{0,9}\((?=\s{0,99}(?:[bfruBFRU]{0,2}["'`]|\[))/g

const DO_SHELL_SCRIPT = /do shell script\s{0,9}"((?:\\[^]|[^"\\])*)"/g
const BACKQUOTED = /`([^`]+)`/g

/** A text in quotes. One that isn't closed takes all there is, so that no pattern ever starts over. */
const QUOTED = /(?<quote>"""|'''|["'`])(?<text>(?:\\[^]?|(?!\k<quote>)[^\\])*)(?:\k<quote>|$)/.source

const FIRST_TEXT = new RegExp(`\\s*[bfruBFRU]{0,2}${QUOTED}`, 'y')
/** The list that the arguments begin with, or that follows the program's name. */
const LIST = /\s*\[/y
const SECOND_LIST = /\s*,\s*(?:\{\s*args:\s*)?\[/y
const NEXT_ITEM = new RegExp(`[^"'\`\\]]*(?:${QUOTED})?`, 'y')
