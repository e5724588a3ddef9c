/** The channel that lists what agents can run on. */
import { isRecord, isText } from '../../shared/basics/shapes'
import { handle } from './channels'

export const registerRuntimes = (): void => {
  handle('agent:runtimes', async custom => {
    const { listRuntimes } = await import('../runtimes/acp/catalogue')
    return listRuntimes(isRecord(custom) && isText(custom.command) ? custom : undefined)
  })
}
