/** The channels of lending agents to teammates, and of driving theirs. */
import { isText } from '../../shared/basics/shapes'
import { getProject } from '../app/projects/projects'
import { grant, join, leave, listGrants, revoke } from '../server/codrive'
import { sendDriveInput } from '../server/codriveRooms'
import { handle } from './channels'

/**
 * Passes requests about lent agents on to the server modules, stopping a grant that lacks a
 * teammate or an agent before it gets there. The project id becomes the project itself only for a
 * grant.
 */
export const registerCodrive = (): void => {
  handle('drive:grants', listGrants)
  handle('drive:grant', (projectId, userId, agentId, minutes) => {
    if (!isText(userId) || !isText(agentId)) throw new Error('Choose a teammate and an agent.')
    return grant(getProject(projectId), userId, agentId, minutes)
  })
  handle('drive:revoke', revoke)
  handle('drive:join', join)
  handle('drive:leave', leave)
  // Text of nothing but spaces is refused, but text that passes goes on untrimmed.
  handle('drive:send', (grantId, text) => {
    if (!isText(text) || !text.trim()) throw new Error('Write a message first.')
    return sendDriveInput(grantId, text)
  })
}
