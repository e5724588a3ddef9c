import { WRITE_TOOLS } from '../../shared/permissions/tools'
import { STREAMS } from './places/changedPaths'
import { commandWords, programName } from './commandLine/commandWords'
import { gitSubcommand } from './commandLine/gitSubcommand'
import { isInside } from './commandLine/paths'
import type { SimpleCommand } from './commandLine/shellCommands'
import { removesFolders } from './commandRisk'
import { commandsOf, whereItRuns } from './commandsOf'
import { staysInside, wholePath } from './places/places'
import { plainOf } from './programs/programArguments'
import type { Ground, StepInput, StepScene } from './scene'
import { startsAgent } from './startsAgent'
import { writtenFile } from './stepRisk'

/**
 * Why a step mustn't be taken while nobody watches, whatever the agent may do otherwise; nothing for most steps. Reads
 * on after "it ".
 */
export const destructiveReason = (tool: string, input: StepInput, scene: StepScene): string | undefined =>
  scene.allowance.within(() => stepReason(tool, input, scene), UNREAD)

const stepReason = (tool: string, input: StepInput, scene: StepScene) => {
  if (WRITE_TOOLS.has(tool)) {
    const file = writtenFile(input)
    return file && !staysInside(file, scene) ? `writes ${file}, outside the project` : undefined
  }
  for (const command of tool === 'Bash' ? commandsOf(input, scene) : []) {
    const reason = commandReason(command, whereItRuns(command, scene))
    if (reason) return reason
  }
  return tool === 'Bash' && startsAgent(input, scene)
    ? 'starts another agent, whose steps nobody checks'
    : undefined
}

const UNREAD = "runs a command that can't be read through"

const commandReason = (command: SimpleCommand, ground: Ground): string | undefined => {
  if (command.unreadable !== undefined) return UNREAD
  const words = commandWords(command.words)
  const [first, ...args] = words
  const program = programName(first)
  if (program === 'sudo' || words.includes('sudo')) return 'runs a command with sudo'
  if (program === 'git' && forcesPush(args)) return 'force-pushes'
  const plain = plainOf(args)
  if (program === 'rm') {
    const outside = plain.find(path => !staysInside(path, ground, { removes: true }))
    if (outside !== undefined) return `deletes ${outside}, outside the project`
    if (removesFolders(args) && plain.some(path => holdsProject(path, ground)))
      return 'deletes the whole project'
  }
  const written = [...(program === 'tee' ? plain : []), ...command.redirects]
  const outside = written.find(path => !STREAMS.test(path) && !staysInside(path, ground))
  return outside === undefined ? undefined : `writes ${outside}, outside the project`
}

const forcesPush = (args: readonly string[]) => {
  const at = gitSubcommand(args)
  return (
    args[at] === 'push' &&
    args.slice(at + 1).some(arg => /^(?:-[a-zA-Z]*f|--force(?:-with-lease)?(?:=|$)|\+)/.test(arg))
  )
}

/** Whether a path is a working folder, all there is in one, a folder around one, or the history of its versions. */
const holdsProject = (path: string, ground: Ground) => {
  const whole = wholePath(path.replace(/\/\*$|^\*$/, '/.'), ground)
  return ground.places.own.some(root => whole === `${root}/.git` || isInside(root, [whole], ground.disk))
}
