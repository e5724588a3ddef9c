/** The channels of a project's browser. */
import { browserPartition } from '../../shared/app/brand'
import { browserFor } from '../app/projects/browsers'
import { getProject } from '../app/projects/projects'
import { app } from '../app/state'
import { handle, listen } from './channels'

export const registerBrowser = (): void => {
  listen('browser:attach', (projectId, pageId) => {
    const page = app.win?.embeddedPages.find(pageId)
    const isListed = app.projects.some(({ id }) => id === projectId)
    // A page is attached only to the project whose partition it runs in, and only while that
    // project is listed. Anything else is passed over without an error.
    if (isListed && page?.partition === browserPartition(projectId)) browserFor(projectId).attach(page)
  })

  handle('browser:trusted', projectId => [...userHostsOf(projectId)].toSorted())

  // `void` drops the boolean of `delete`, so forgetting a host that isn't there looks the same to
  // the caller.
  handle('browser:forget', (projectId, host) => void userHostsOf(projectId).delete(host))

  handle('browser:clear', async projectId => {
    // The hosts go first, and go even when there is no window whose pages could be cleared.
    userHostsOf(projectId).clear()
    await app.win?.embeddedPages.clear(browserPartition(projectId))
  })
}

const userHostsOf = (projectId: string): Set<string> => browserFor(getProject(projectId).id).userHosts
