/** What an agent's step would do that the person should approve, found before it runs and without running it. */
import { isText } from '../../shared/basics/shapes'
import { ORIGIN } from '../../shared/permissions/permissions'
import { serverTool, WRITE_TOOLS } from '../../shared/permissions/tools'
import { visitRisk } from './addressContents'
import { shellCode } from './commandLine/allCommands'
import { TOO_MUCH } from './commandLine/allowance'
import { hasCommand } from './commandLine/commandText'
import { commandWords } from './commandLine/commandWords'
import type { SimpleCommand } from './commandLine/shellCommands'
import { commandRisk } from './commandRisk'
import { commandsOf, whereItRuns } from './commandsOf'
import { fetchedCode } from './programs/fetchedCode'
import { countsInBuild } from './programs/makeRecipes'
import { clickRisk, typingRisk } from './pageRisk'
import { placeOutside } from './places/places'
import type { RiskFinding, StepCheck, StepInput, StepScene } from './scene'
import { onlineToolRisk, serviceRisk } from './serviceRisk'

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
export const stepRisk: StepCheck = (tool, input, scene) =>
  scene.allowance.within(() => toolRisk(tool, input, scene), { risk: 'unchecked', target: TOO_MUCH })

const toolRisk: StepCheck = (tool, input, scene) => {
  if (WRITE_TOOLS.has(tool)) {
    const file = writtenFile(input)
    const target = file && placeOutside(file, scene)
    return target ? { risk: 'outside', target } : undefined
  }
  if (tool === 'mcp__browser__browser_type') return typingRisk(input, scene)
  if (tool === 'mcp__browser__browser_click') return clickRisk(input, scene.allowance)
  if (tool === 'mcp__browser__browser_navigate') return visitRisk(tool, input, scene)
  const call = serverTool(tool)
  if (call) return scene.ownServers.has(call.server) ? undefined : serviceRisk(call.server, call.action)
  if (!hasCommand(input)) return onlineToolRisk(tool, input) ?? visitRisk(tool, input, scene)
  if (!scene.findings.has(input)) scene.findings.set(input, lineRisk(commandsOf(input, scene), scene))
  return scene.findings.get(input)
}

/** The file that a file-writing tool changes, as it names it. */
export const writtenFile = ({ file_path: file, notebook_path: notebook }: StepInput): string =>
  [file, notebook].filter(isText).find(Boolean) ?? ''

const lineRisk = (commands: readonly SimpleCommand[], scene: StepScene) => {
  const fetched = fetchedCode(commands)
  if (fetched) return fetched
  // The commands come first, so that a program that spends the allowance hides none of them.
  const own = commands.map((command, at) => ownRisk(command, scene, () => commands.slice(0, at)))
  const findings = commands.flatMap((command, at) => {
    const { words, unreadable } = command
    const mayStart =
      unreadable === undefined && commandWords(words).length > 0 && shellCode(words) === undefined
    return [
      ...(mayStart ? scene.programRisks(commands, at, whereItRuns(command, scene), stepRisk) : []),
      own[at],
    ]
  })
  return mostSerious(scene.isBuild ? findings.filter(found => found && countsInBuild(found)) : findings)
}

/** The first of the most serious kind. What is sent goes to all places that one of them names. */
export const mostSerious = (findings: readonly (RiskFinding | undefined)[]): RiskFinding | undefined => {
  const rank = RANKS.find(risk => findings.some(found => found?.risk === risk))
  const all = findings.flatMap(found => (found && found.risk === rank ? found : []))
  // A push can be taken back, unlike what is published or mailed.
  const first = all.find(({ target }) => target !== ORIGIN) ?? all[0]
  if (first?.risk !== 'send') return first
  const { target: to = UNNAMED } = first
  const places = new Set(all.flatMap(({ target = UNNAMED, alsoTo = [] }) => [target, ...alsoTo]))
  places.delete(to)
  return places.size ? { ...first, target: to, alsoTo: [...places] } : first
}

const UNNAMED = "a place that it doesn't name"

const ownRisk = (
  command: SimpleCommand,
  scene: StepScene,
  earlier: () => readonly SimpleCommand[],
): RiskFinding | undefined => {
  if (command.unreadable !== undefined) return { risk: 'unchecked', target: command.unreadable }
  return commandRisk(command, whereItRuns(command, scene), earlier)
}
