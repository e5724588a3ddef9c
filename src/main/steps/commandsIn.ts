import { commandText } from '../../shared/shell/commandText'
import type { Language } from './languages'

/** How many command lines of one program are followed. */
export const MOST_LINES = 100

/** The command lines that a program runs itself, as it writes them; one more than are followed when there are more. */
export const commandsIn = (text: string, lang: Language): readonly string[] => {
  const lines: string[] = []
  for (const call of text.matchAll(CALL)) {
    const start = call.index + call[0].length
    const args = text.slice(start, start + LONGEST_CALL)
    const program = /^\s*[bfruBFRU]{0,2}["'`]/.test(args) ? quotedAt(args) : undefined
    const items = listAt(args.slice(program?.end ?? 0), program !== undefined)
    if (program) lines.push(program.text)
    // A list of variables alone comes out empty, and counts too.
    if (items.length || !program)
      lines.push(commandText([...(program ? [program.text] : []), ...items]) ?? '')
    if (lines.length > MOST_LINES) return lines
  }
  const written = lang === 'applescript' ? DO_SHELL_SCRIPT : /^(?:rb|pl)$/.test(lang) ? BACKQUOTED : undefined
  if (!written) return lines
  for (const [, line = ''] of text.matchAll(written)) {
    lines.push(lang === 'applescript' ? line.replaceAll('\\"', '"') : line)
    if (lines.length > MOST_LINES) break
  }
  return lines
}

const LONGEST_CALL = 2000

const CALL =
  /(?<![\w$])(?:os\.(?:system|popen)|subprocess\.(?:run|call|check_call|check_output|Popen|getoutput|getstatusoutput)|exec(?:File)?(?:Sync)?|spawn(?:Sync)?|execa(?:Sync)?|system|shell_exec|passthru|popen|Bun\.spawn(?:Sync)?|Deno\.Command)\s{0,9}\((?=\s{0,99}(?:[bfruBFRU]{0,2}["'`]|\[))/g

const DO_SHELL_SCRIPT = /do shell script\s{0,9}"((?:\\[^]|[^"\\])*)"/g
const BACKQUOTED = /`([^`]+)`/g
const QUOTED = /("""|'''|["'`])((?:\\[^]|(?!\1)[^\\])*)\1/

const quotedAt = (args: string) => {
  const found = QUOTED.exec(args)
  return found ? { text: found[2] ?? '', end: found.index + found[0].length } : undefined
}

/** The quoted items of the list that the arguments begin with, or that follows the program's name. */
const listAt = (args: string, isSecond: boolean): readonly string[] => {
  const opening = (isSecond ? /^\s*,\s*(?:\{\s*args:\s*)?\[/ : /^\s*\[/).exec(args)
  if (!opening) return []
  const items: string[] = []
  const parts = /("""|'''|["'`])((?:\\[^]|(?!\1)[^\\])*)\1|\]/g
  parts.lastIndex = opening[0].length
  for (let part = parts.exec(args); part && part[0] !== ']'; part = parts.exec(args))
    items.push(part[2] ?? '')
  return items
}
