import { PRODUCT_NAME } from '../../shared/app/brand'
import type { Project } from '../../shared/app/projects'
import { SYSTEM } from '../../shared/app/systemWords'
import { viewOf } from '../../shared/app/view'
import { api } from '../app/state/api'
import { askFirst } from '../ui/overlays/askFirst'

/** Takes a project out of the app, if the person means it, and gives whether they did. */
export const confirmRemoveProject = async ({ id, name }: Project): Promise<boolean> => {
  const question = `Remove "${name}" from ${PRODUCT_NAME}?`
  const text =
    viewOf(await api.getSettings()) === 'simple'
      ? `Its files stay on this ${SYSTEM.computer}. To have it back, turn on “Show advanced tools” in Settings, and make a new project of its folder.`
      : 'Its folder and team files stay on disk.'
  if (!(await askFirst({ question, text, deed: 'Remove', danger: true }))) return false
  await api.removeProject(id)
  return true
}
