/** The channels of what agents run on: other programs, other computers, and the tools that they need here. */
import { MAC_TOOL_LABEL } from '../../shared/app/setupErrors'
import { isRecord, isText, own, withTexts } from '../../shared/basics/shapes'
import { getProject } from '../app/projects/projects'
import { send } from '../app/send'
import { launchCloudSession } from '../runtimes/cloudSession'
import { testRunner } from '../runtimes/ssh'
import { handle } from './channels'

export const registerRuntimes = (): void => {
  handle('agent:runtimes', async custom => {
    const { listRuntimes } = await import('../runtimes/acp/catalogue')
    return listRuntimes(isRecord(custom) && isText(custom.command) ? custom : undefined)
  })

  handle('ssh:test', runner => {
    if (!withTexts('host', 'folder')(runner)) throw new Error('Name a computer and a folder on it.')
    return testRunner(runner)
  })

  handle('cloud:launch', (projectId, prompt) => launchCloudSession(getProject(projectId).folder, prompt))

  handle('setup:install', async tool => {
    // Homebrew would install whatever it is told.
    if (!own(MAC_TOOL_LABEL, tool)) throw new Error("This tool can't be installed from here.")
    const { installTool } = await import('../runtimes/setup/installTool')
    return installTool(tool, progress => send('setup:progress', progress))
  })
}
