import { raise } from '../../app/appEvents'

/** Shows the terminal of the open project and runs a command in it as if the person had typed it. */
export const runInTerminal = async (projectId: string, command: string): Promise<void> => {
  raise('app:show-pane', { pane: 'terminal' })
  const { typeCommand } = await import('./sessions')
  await typeCommand(projectId, command)
}
