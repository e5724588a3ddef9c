import { firstPlain } from '../programs/programArguments'
import { programName } from './commandWords'

type SshCall = {
  /** Without a name to sign in with. */
  readonly host: string
  /** What runs there. */
  readonly line: string
  /** Others get to this computer through it. */
  readonly opensThis: boolean
}

/** What ssh is told to do, by a command's words from the program on; nothing for other programs. */
export const sshCall = ([program, ...args]: readonly string[]): SshCall | undefined => {
  if (programName(program) !== 'ssh') return undefined
  const at = firstPlain(args, 'BbcDEeFIiJLlmOopQRSWw')
  const options = args.slice(0, at)
  return {
    host: (args[at] ?? '').replace(/^ssh:\/\//, '').replace(/^.*@/s, ''),
    line: args.slice(at + 1).join(' '),
    opensThis: options.some(option => /^-[a-zA-Z]*R/.test(option)),
  }
}
