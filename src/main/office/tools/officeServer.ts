/** The tools by which a lead runs its team. The project's lead also gets those that plan and hire. */
import { isAcp } from '../../../shared/accounts/plans'
import { appView } from '../../basics/appView'
import { autopilotTools } from './autopilotTools'
import { assignCard, listTasks, listTeam, messageTask, proposeTask, reportToLead } from './delegationTools'
import { driveTools } from './driveTools'
import { factsWrite, profileSuggest } from './factTools'
import { growthTools } from './growthTools'
import { newAgentFields } from './inputs'
import { showCardTool } from './showCardTool'
import { sprintTools } from './sprintTools'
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
    ...sprintTools(newAgent),
    ...(isFocused ? driveTools : []),
    // On Claude Code a session of its own plans the runs.
    ...(isAcp(agent.config) ? autopilotTools : []),
  ]
}
