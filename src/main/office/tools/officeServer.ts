/** The tools by which a lead runs its team. The project's lead also gets those that plan and hire. */
import { z } from 'zod'
import { isAcp } from '../../../shared/accounts/plans'
import { appView } from '../../basics/appView'
import { autopilotTools, driveTools, growthTools, kickoffTool, sprintTools } from '../pending'
import { assignCard, listTasks, listTeam, messageTask, proposeTask, reportToLead } from './delegationTools'
import { factsWrite, profileSuggest } from './factTools'
import { showCardTool } from './showCardTool'
import { type Caller, outsideTurn, type Tool, type ToolServer, toolServer } from './tool'

export const officeServer = (caller: Caller): ToolServer => {
  const tools = [
    profileSuggest,
    factsWrite,
    proposeTask,
    assignCard,
    messageTask,
    listTasks,
    listTeam,
    showCardTool,
    ...(caller.agent.config.orchestrator ? planningTools(caller) : []),
    reportToLead,
  ]
  return toolServer('office', tools, caller, ({ readOnly }) => (readOnly ? undefined : outsideTurn(caller)))
}

const planningTools = ({ agent }: Caller): readonly Tool[] => {
  const isFocused = appView() === 'simple'
  const newAgent = newAgentFields(isFocused)
  return [
    ...growthTools(newAgent),
    ...sprintTools,
    ...kickoffTool(newAgent),
    ...(isFocused ? driveTools : []),
    // On Claude Code a session of its own plans the runs.
    ...(isAcp(agent.config) ? autopilotTools : []),
  ]
}

/** How a tool asks for someone to hire. In the Focused view hires are people. */
const newAgentFields = (isFocused: boolean): z.ZodRawShape => ({
  name: z
    .string()
    .describe(
      isFocused
        ? "A human first name, e.g. Maya. Short, varied, easy to tell apart; never the owner's or the manager's name, never one already on the team."
        : 'Short name, e.g. Researcher',
    ),
  role: z
    .string()
    .describe(
      isFocused ? 'Their job title, two to four words, e.g. Content writer' : 'One line on what they own',
    ),
  instructions: z
    .string()
    .describe('Their instructions: who they are, what they own, how to work, what good output looks like'),
})
