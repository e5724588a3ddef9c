/** Code that comes from the web and runs as it comes in, which nobody can read first. */
import { withoutSignIns } from '../../../shared/permissions/webHosts'
import { withoutSudo } from '../commandLine/administration'
import { shellCode } from '../commandLine/allCommands'
import { commandWords, programName, SHELLS } from '../commandLine/commandWords'
import type { SimpleCommand } from '../commandLine/shellCommands'
import { programArguments } from './programArguments'
import type { RiskFinding } from '../scene'
import { WEB_CLIENTS } from './knownPrograms'

/** The first command of a line that runs what another one downloads: `curl … | bash`, `bash -c "$(curl …)"`. */
export const fetchedCode = (commands: readonly SimpleCommand[]): RiskFinding | undefined => {
  const known = new Map<readonly SimpleCommand[], SimpleCommand | undefined>()
  const downloadIn = (sources: readonly SimpleCommand[] | undefined): SimpleCommand | undefined => {
    if (!sources || known.has(sources)) return sources && known.get(sources)
    known.set(sources, undefined)
    for (const source of sources) {
      const isDownload = WEB_CLIENTS.test(programName(commandWords(source.words)[0]))
      const found = isDownload ? source : (downloadIn(source.piped) ?? downloadIn(source.inserted))
      if (!found) continue
      known.set(sources, found)
      return found
    }
    return undefined
  }
  for (const command of commands) {
    const download = downloadIn(codeSources(command))
    if (!download) continue
    const [address] = /https?:\/\/[^\s|;&'"]+/i.exec(download.words.join(' ')) ?? []
    return { risk: 'install', ...(address && { target: withoutSignIns(address) }) }
  }
  return undefined
}

/** The commands whose output a command runs as code. */
const codeSources = ({ words, heredoc, piped, inserted }: SimpleCommand) => {
  const [first = '', ...args] = withoutSudo(commandWords(words))
  if (INSERTED.test(first)) return inserted
  const program = programName(first)
  const isShell = SHELLS.test(program) || /^(?:source|\.)$/.test(program)
  if (!isShell && !INTERPRETERS.test(program)) return undefined
  const [code = ''] = programArguments(args, '').plain
  if (INSERTED.test(code)) return inserted
  // What a shell does with code among its arguments stands on the line by itself.
  if (!isShell || shellCode([first, ...args]) !== undefined) return undefined
  const readsInput = !code || code === '-' || code === '/dev/stdin' || /^-[a-z]*s$/.test(args[0] ?? '')
  if (!readsInput) return undefined
  return heredoc === undefined ? piped : inserted
}

const INSERTED = /^(?:[$<=]\(|`)/

const INTERPRETERS = /^(?:python[\d.]*|node|deno|bun|ruby|perl|php)$/
