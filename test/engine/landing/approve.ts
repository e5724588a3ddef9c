/** A process that opens a project, approves its card "menu", and ends when that has landed. */
import { join } from 'node:path'
import { loadTeam } from '../../../src/main/agents/loadTeam'
import { setAppView } from '../../../src/main/basics/appView'
import { Office } from '../../../src/main/office/office'
import { AgentBrowser } from '../../../src/main/office/pending'
import { McpHost } from '../../../src/main/tools/mcpHost'

const [folder = '', userData = '', projectName = ''] = process.argv.slice(2)
setAppView('developer')
const office = new Office({
  projectId: 'project',
  projectName,
  folder,
  stateFile: join(userData, 'state.json'),
  loadRoster: () => loadTeam(folder, projectName).agents,
  emit: () => undefined,
  browser: new AgentBrowser(() => undefined),
  mcpHost: new McpHost(),
})
office.held = true
await office.land('menu')
office.dispose()
process.exit(0)
