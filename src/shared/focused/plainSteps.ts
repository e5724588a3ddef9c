/** What agents want to do, or may do, in the Focused view's words: the engine's name commands, rules and modes. */
import { andList, quoted } from '../basics/words'
import { permissionWhat, plainPlace } from '../permissions/askWords'

/** A text about a step that stopped a card. The step itself can stand under it. */
export const plainStop = (text: string): string =>
  text.replace(HOW_TO_ALLOW, '').replace(/\bWants to run [^]*: it ([^]+)\.$/, (whole, reason: string) => {
    const what = STOPS.flatMap(([shape, words]) => {
      const found = shape.exec(reason)
      return found ? words(found[1] ?? '') : []
    })
    return what.length ? `Wants to ${what[0]}.` : whole
  })

const HOW_TO_ALLOW = / To let it run, answer “Allow once”\.$/

const STOPS: readonly (readonly [reason: RegExp, words: (about: string) => string])[] = [
  [
    /^force-pushes(?: to (.+))?$/s,
    place =>
      `replace the online copy of the work${place ? ` on ${place}` : ''}, with all that others changed there`,
  ],
  [/^writes (.+), outside the project$/s, file => `change ${plainPlace(file)}`],
  [/^deletes (.+), outside the project$/s, file => `delete ${plainPlace(file)}`],
  [/^deletes the whole project$/, () => "delete the business's whole folder"],
  [/^runs a command with sudo$/, () => permissionWhat({ toolName: '', input: {}, risk: 'admin' }).what],
  [/^runs a command that can't be read through$/, () => "run a command that couldn't be checked first"],
  [/^starts another agent/, () => 'start another agent, whose steps nobody checks'],
]

/** Whether a note only repeats what such a card asks itself. */
export const isStopNote = (text: string): boolean => HOW_TO_ALLOW.test(text)

/** A line of what a folder brings that lets agents do more. */
export const plainPower = (line: string): string => {
  const [, who, verb, mode = ''] = /^([^]+) (works?) in the mode “(\w+)”$/.exec(line) ?? []
  const allows = MODE_ALLOWS.get(mode)
  if (who && allows) return `${who} ${verb === 'work' ? 'do' : 'does'} ${allows}`
  const [, opening, rules = ''] = /^(\S[^:]* without asking): ([^]+)$/.exec(line) ?? []
  if (!opening || !/^(?:Agents do|Claude Code does) these/.test(opening)) return line
  return `${opening}: ${andList(rules.split(/, (?=[A-Z]\w*(?:\(|,|$)|mcp__)/).map(ruleAllows))}`
}

const MODE_ALLOWS: ReadonlyMap<string, string> = new Map([
  ['auto', 'most things without asking you, and judges alone what is safe'],
  ['bypassPermissions', 'everything without asking you: run any program, and change or delete any file'],
])

/** What a rule such as "Bash(npm *)" lets agents do. */
const ruleAllows = (rule: string): string => {
  const [, tool = rule, about = ''] = /^(\w+)\(([^]*)\)$/.exec(rule) ?? []
  const start = about.replace(/[\s:]*\*$/, '')
  switch (tool) {
    case 'Bash':
      if (!start) return 'run any command'
      return start === about
        ? `run the command ${quoted(about)}`
        : `run any command that begins with ${quoted(start)}`
    case 'WebFetch':
      return start ? `open ${start.replace(/^domain:/, '')}` : 'open any site'
    case 'Read':
      return start ? `read ${about}` : 'read any file'
    case 'Write':
    case 'Edit':
    case 'MultiEdit':
      return start ? `change ${about}` : 'change any file'
    default:
      return tool.startsWith('mcp__') ? permissionWhat({ toolName: `${tool}__`, input: {} }).what : rule
  }
}
