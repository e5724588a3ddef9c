import { browserPartition } from '../../../shared/app/brand'
import { AgentBrowser } from '../../browser/agentBrowser'
import { send } from '../send'
import { app } from '../state'

const browsers = new Map<string, AgentBrowser>()

/** A project's browser, made at first use. It has no page until the window opens one. */
export const browserFor = (projectId: string): AgentBrowser => {
  const browser =
    browsers.get(projectId) ??
    new AgentBrowser(
      () => send('browser:show', projectId),
      () => app.win?.embeddedPages.isOpening(browserPartition(projectId)) ?? false,
    )
  browsers.set(projectId, browser)
  return browser
}
