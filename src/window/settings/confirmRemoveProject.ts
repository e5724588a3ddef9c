/*
 * Asks before a project is removed, with a text that fits its state. It reads a snapshot narrowed
 * to that project and the settings, puts both into one askFirst question, and calls removeProject
 * only after a yes.
 */
import { PRODUCT_NAME } from '../../shared/app/brand'
import type { Project } from '../../shared/app/projects'
import { SYSTEM } from '../../shared/app/systemWords'
import { viewOf } from '../../shared/app/view'
import { andList, isAre } from '../../shared/basics/words'
import { api } from '../app/state/api'
import { askFirst } from '../ui/overlays/askFirst'

/** Takes a project out of the app, if the person means it, and gives whether they did. */
export const confirmRemoveProject = async ({ id, name }: Project): Promise<boolean> => {
  const question = `Remove "${name}" from ${PRODUCT_NAME}?`
  const { offices } = await api.getSnapshot({ only: id })
  // Every agent that isn't idle is named in the warning. A project with no office in the snapshot
  // gives an empty list, and the text then says only what stays.
  const busy = offices[id]?.agents.filter(({ status }) => status !== 'idle').map(agent => agent.name) ?? []
  const stays =
    viewOf(await api.getSettings()) === 'simple'
      ? `Its files and chats stay on this ${SYSTEM.computer}. To have it back, turn on “Show advanced tools” in Settings, and make a new project of its folder.`
      : 'Its folder and team files stay on disk.'
  const text = busy.length ? `${andList(busy)} ${isAre(busy)} at work there, and will stop. ${stays}` : stays
  if (!(await askFirst({ question, text, deed: 'Remove', danger: true }))) return false
  await api.removeProject(id)
  return true
}
