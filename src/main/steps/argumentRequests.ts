/**
 * Requests among the arguments of a program that runs them: as one text, as in `watch 'curl …'` or `awk 'BEGIN {
 * system("curl …") }'`, or as its last words, as in `docker exec web curl …`. Many programs do, each in its own way.
 * Others open an address themselves, which takes along what the line puts into it or hands to the program.
 */
import { commandWords, isAssignment, programName } from './commandLine/commandWords'
import type { SimpleCommand } from './commandLine/shellCommands'
import { databaseRisk } from './databaseRequest'
import { feedsContents } from './insertedContents'
import { langOfCmd } from './programs/languages'
import { databaseClient } from './programs/databaseClients'
import { LOOK, WEB_CLIENTS } from './programs/knownPrograms'
import type { RiskFinding, StepScene } from './scene'
import { IN_OWN_NETWORK, requestRisk } from './webRequest'

export const argumentRequest = (command: SimpleCommand, scene: StepScene): RiskFinding | undefined => {
  const { words } = command
  const [first, ...args] = commandWords(words)
  const program = programName(first)
  if (!first || LOOK.has(program) || TAKES_TEXT.test(program) || langOfCmd(program)) return undefined
  const found = (name: string, given: readonly string[]) => {
    scene.allowance.spend('program')
    scene.allowance.spend('word', given.length)
    const risk = databaseClient(name)
      ? databaseRisk(name, given, command, scene, () => [])
      : requestRisk(name, given, command, scene)
    return risk?.target && !IN_OWN_NETWORK.test(risk.target) ? risk : undefined
  }
  const at = args.findIndex(arg => WEB_CLIENTS.test(programName(arg)) || databaseClient(programName(arg)))
  // What ssh starts runs elsewhere, but for what it connects by.
  const runsHere = program === 'ssh' ? args.filter(arg => /Command[= ]/i.test(arg)) : args
  const texts = [...words.slice(0, words.length - args.length).filter(isAssignment), ...runsHere]
  for (const text of texts) {
    const [, name = '', line = ''] = REQUEST.exec(text) ?? []
    const risk = name && found(name, line.split(/[\s"'`\\(){}]+/).filter(Boolean))
    if (risk) return risk
  }
  if (program === 'ssh') return undefined
  if (at >= 0) return found(programName(args[at]), args.slice(at + 1))
  const isFed = feedsContents('', command)
  const address = args.find(arg => /^https?:\/\//i.test(arg) && (isFed || /\$\(|`/.test(arg)))
  return address === undefined ? undefined : found('curl', isFed ? ['--data', '@-', address] : [address])
}

/** What these are told is a message, an edit or a line that is read as such already. */
const TAKES_TEXT =
  /^(?:git|gh|glab|sed|npm|pnpm|yarn|tmux|screen|script|export|local|declare|mkdir|touch|cp|mv|rm|eval|trap)$/
const REQUEST = /(?<![\w./-])(curl|wget)\s([^;|&\n]{1,2000})/
