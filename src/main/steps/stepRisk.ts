/** What an agent's step would do that the person should approve, found before it runs and without running it. */
import { isText } from '../../shared/shapes'
import { allCommands, shellCode } from '../../shared/shell/allCommands'
import { commandText } from '../../shared/shell/commandText'
import { commandWords } from '../../shared/shell/commandWords'
import { TOO_LONG } from '../../shared/shell/wordReader'
import { serverTool, WRITE_TOOLS } from '../../shared/tools'
import { commandRisk } from './commandRisk'
import { fetchedCode } from './fetchedCode'
import { clickRisk, typingRisk } from './pageRisk'
import { staysInside } from './places'
import type { RiskFinding, StepCheck, StepScene } from './scene'
import { onlineToolRisk, serviceRisk } from './serviceRisk'
import { withVariables } from './withVariables'

/** From most to least serious. Of several findings the person hears the first. */
const RANKS: readonly RiskFinding['risk'][] = [
  'admin',
  'install',
  'signin',
  'spend',
  'send',
  'form',
  'outside',
  'delete',
  'unchecked',
]

/** Judges a step: one call of a tool. An ordinary one has no finding. */
export const stepRisk: StepCheck = (tool, input, scene) => {
  if (WRITE_TOOLS.has(tool)) {
    const file = writtenFile(input)
    return file && !staysInside(file, scene) ? { risk: 'outside', target: file } : undefined
  }
  if (tool === 'mcp__browser__browser_type') return typingRisk(input)
  if (tool === 'mcp__browser__browser_click') return clickRisk(input)
  const call = serverTool(tool)
  if (call) return scene.ownServers.has(call.server) ? undefined : serviceRisk(call.server, call.action)
  const line = commandText(input.command)
  return line === undefined ? onlineToolRisk(tool, input.action) : lineRisk(line, scene)
}

/** The file that a file-writing tool changes, as it names it. */
export const writtenFile = ({ file_path: file, notebook_path: notebook }: Parameters<StepCheck>[1]): string =>
  [file, notebook].filter(isText).find(Boolean) ?? ''

/** No line that anyone writes starts as many commands. */
const MOST_COMMANDS = 1000

const lineRisk = (line: string, scene: StepScene) => {
  const commands = withVariables(allCommands(line, scene))
  const fetched = fetchedCode(commands)
  if (fetched) return fetched
  const findings = commands.slice(0, MOST_COMMANDS).flatMap((command, at): readonly RiskFinding[] => {
    const { words, cwd = scene.folder, unreadable } = command
    if (unreadable !== undefined) return [{ risk: 'unchecked', target: unreadable }]
    if (!commandWords(words).length) return []
    const here = { ...scene, folder: cwd }
    const inPrograms = shellCode(words) === undefined ? scene.programRisks(commands, at, here, stepRisk) : []
    return [...inPrograms, commandRisk(command, here) ?? []].flat()
  })
  if (commands.length > MOST_COMMANDS) findings.push({ risk: 'unchecked', target: TOO_LONG })
  if (scene.disk.isSpent()) findings.push({ risk: 'unchecked', target: 'it names too many files to look at' })
  return RANKS.flatMap(rank => findings.find(({ risk }) => risk === rank) ?? [])[0]
}
