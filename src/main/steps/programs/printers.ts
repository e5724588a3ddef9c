import { commandWords, programName } from '../commandLine/commandWords'
import type { SimpleCommand } from '../commandLine/shellCommands'

export const PRINTERS = /^(?:cat|echo|printf)$/
const DECODERS = /^(?:base(?:32|64)|openssl|xxd|uudecode|rev|gunzip|zcat)$/

/** Whether commands put in place of a program are there to print code, rather than to say where a program lies. */
export const printsCode = (commands: readonly SimpleCommand[] = []): boolean =>
  commands.every(({ words }) => {
    const program = programName(commandWords(words)[0])
    return PRINTERS.test(program) || DECODERS.test(program)
  })
