/** What other screens and the engine ask the App to show. */
import { useEffect, useEffectEvent } from 'react'
import { shareToChat } from '../../server/chat/pendingShare'
import { api } from '../state/api'
import { raise, useAppEvent } from '../appEvents'
import type { TeamChatRequest } from './teamChat'
import type { Frame } from '../useFrame'

export const useAppRequests = (frame: Frame): void => {
  const { project, view, openPlace, setPane } = frame
  useAppEvent('app:open-home', () => openPlace('home'))
  useAppEvent('app:open-autopilot', () => openPlace('autopilot'))
  useAppEvent('app:open-board', frame.openBoard)
  useAppEvent('app:open-connection', asked => {
    if (asked?.plans && view === 'developer') frame.openDialogs({ connectAI: true })
    else frame.openConnection()
  })
  useAppEvent('app:quick-open', () => frame.openDialogs({ quickOpen: true }))
  useAppEvent('app:talk-to-lead', frame.talkToLead)
  useAppEvent('app:open-chat', frame.openTeamChat)
  useAppEvent('app:show-pane', ({ pane }) => setPane(pane, true))
  // Only the simple view reacts, because usePanes counts the site as shown there alone; in the
  // developer view, or with no project open, the request is dropped.
  useAppEvent('app:see-site', url => {
    if (view !== 'simple' || !project) return
    frame.showSite()
    raise('app:browser-open', url)
  })
  useAppEvent('app:share-code', text => {
    if (!frame.hasTeamChat) return
    shareToChat(text)
    openPlace('team')
  })

  // The two effects below subscribe once, with empty dependencies. Going through effect events
  // lets those lasting subscriptions still see the frame of the latest render, not the one of the
  // first.
  const openTeamChat = useEffectEvent((request: TeamChatRequest) => frame.openTeamChat(request))
  const showBrowser = useEffectEvent((projectId: string) => {
    // A request for a project that isn't open is dropped, not kept for later.
    if (projectId === project?.id) setPane('browser', true)
  })
  useEffect(() => api.onChatOpen(request => openTeamChat(request)), [])
  useEffect(() => api.onShowBrowser(projectId => showBrowser(projectId)), [])
}
