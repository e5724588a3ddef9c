/** The channels of a project's dev server, and of a card's preview. */
import { devAddress } from '../../shared/landing/outcome'
import { send } from '../app/send'
import { officeOf, offices } from '../app/state'
import { devStart, devStatus, devStop } from '../checks/devServers'
import { handle } from './channels'

export const registerPreviews = (): void => {
  handle('dev:status', devStatus)
  // The server itself tells that it has stopped.
  handle('dev:stop', devStop)

  handle('dev:start', projectId => {
    const office = offices.get(projectId)
    if (!office?.settings.dev.command.trim()) throw new Error('Set a dev command in Project settings first.')
    const { command, url } = office.settings.dev
    const run = { cwd: office.folder, command, url: devAddress(url) }
    return devStart(projectId, run, announcer(projectId)).started
  })

  handle('preview:card', (projectId, cardId) => officeOf(projectId).previewCard(cardId, announcer(projectId)))
}

const announcer = (projectId: string) => (): void => send('dev:changed', projectId)
