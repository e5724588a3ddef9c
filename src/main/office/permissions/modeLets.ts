/** What runs unasked, of the steps that nothing speaks against: the agent's mode and the rules that always allow decide. */
import { isText } from '../../../shared/basics/shapes'
import { RUN_CHECKS, SAFE_TOOLS, serverTool } from '../../../shared/permissions/tools'
import { hasCommand } from '../../steps/commandLine/commandText'
import { isInside, resolvePath } from '../../steps/commandLine/paths'
import { usesGitElsewhere, usesGitHub } from '../../steps/gitHubReads'
import { staysInOwn } from '../../steps/places/readPlaces'
import { readTargets } from '../../steps/places/readTargets'
import { readOnlyCommand } from '../../steps/readOnlyCommand'
import type { StepInput, StepScene } from '../../steps/scene'
import { startsNothing } from '../../steps/startsNothing'
import { allowedByRules } from '../../steps/toolRules'
import type { LiveAgent } from '../agents/liveAgent'
import type { Office } from '../office'
import type { JudgedStep } from './permissions'

/** Who wants to know. */
type Asker =
  /** Claude Code has gone by the mode and the rules itself, and asks about what is left. */
  | {
      readonly isClaude: true
      /** The place outside the turn's folder for which it asks. */
      readonly outside?: string | undefined
    }
  | {
      readonly isClaude?: never
      /** It is a read of files, not just a call that names some. */
      readonly isRead?: boolean | undefined
      /** The program tells of every step, also of those that it wouldn't ask about. */
      readonly isEveryStep?: boolean | undefined
    }

export const modeLets = (
  office: Office,
  agent: LiveAgent,
  { tool, input, scene }: JudgedStep,
  asker: Asker,
): boolean => {
  const mode = office.liveMode(agent)
  const isOrdinary = () => !office.stepAsk(agent, tool, input, scene)
  const isAllowed = (name = tool) => allowedByRules(office.alwaysAllowed(), name, input, scene)
  if (office.handsOff(agent)) return true
  // Nobody but the app knows the commands behind that tool.
  if (tool === RUN_CHECKS && hasCommand(input))
    return (
      mode === 'auto' ||
      mode === 'bypassPermissions' ||
      isAllowed('Bash') ||
      isAllowed() ||
      // Only whoever reviews a card tests it while it plans: there is no other way, and often nobody watches.
      ((mode !== 'plan' || agent.turn?.cardId !== undefined) && isOrdinary())
    )
  // A card's checkout lies outside the project's folder.
  if (asker.isClaude) return asker.outside !== undefined && onlyReadsOwn(input, scene)
  if (isAllowed() || onlyReadsGitHub(input, scene)) return true
  if (mode === 'acceptEdits' || mode === 'auto') {
    if ((tool === 'Edit' || onlyEditsOwn(input, scene)) && isOrdinary()) return true
  }
  if (tool === 'Edit') return false
  if (serverTool(tool) && SAFE_TOOLS.includes(tool)) return true
  if (tool === 'Read' && asker.isRead && isOwnFile(input.file_path, scene)) return true
  if (!asker.isEveryStep) return false
  // What Codex finds needs more than its sandbox gives comes again, as a request.
  return mode === 'auto' || (tool === 'Bash' ? readOnlyCommand(input, scene) : !serverTool(tool))
}

/** Whether a command shows what is on GitHub, and does nothing else than to read. */
export const onlyReadsGitHub = (input: StepInput, scene: StepScene): boolean =>
  hasCommand(input) &&
  scene.allowance.within(() => usesGitHub(input, scene) && !usesGitElsewhere(input, scene), false) &&
  onlyReadsOwn(input, scene)

/** Whether a command only reads in the working folders, as the tools for reading may without asking. */
const onlyReadsOwn = (input: StepInput, scene: StepScene) =>
  hasCommand(input) && readOnlyCommand(input, scene) && staysIn(input, scene)

/** Whether it does no more than the tools for reading and editing may there. */
const onlyEditsOwn = (input: StepInput, scene: StepScene) =>
  hasCommand(input) && startsNothing(input, scene) && staysIn(input, scene)

const staysIn = (input: StepInput, scene: StepScene) =>
  scene.allowance.within(() => staysInOwn(readTargets('Bash', input, scene), scene), false)

const isOwnFile = (path: unknown, { disk, places, folder }: StepScene) =>
  isText(path) && path !== '' && isInside(disk.followLinks(resolvePath(folder, path)), places.own, disk)
