import { useEffect, useState } from 'react'
import { readyToRun } from '../../shared/accounts/connection'
import { HOME_URL } from '../../shared/app/brand'
import { CardOverlay } from '../board/card/CardOverlay'
import { NeedsYouBanner } from '../autopilot/needs/NeedsYouBanner'
import { BrowserHost } from '../code/browser/BrowserHost'
import type { FileLinks } from '../code/files/fileLinks'
import { Onboarding } from '../firstRun/Onboarding'
import { Tour } from '../firstRun/Tour'
import { SimpleNeedsBanner } from '../focused/needs/SimpleNeedsBanner'
import { TabBar } from '../projects/TabBar'
import { useTabOrder } from '../projects/tabOrder'
import { RAIL_WIDTH } from '../sidebar/sidebarWidth'
import { trackUnread } from '../server/chat/unread'
import { ApiKeyGate } from '../settings/connection/ApiKeyGate'
import { classes } from '../ui/classes'
import { Guard } from '../ui/Guard'
import { ImageViewer } from '../ui/overlays/ImageViewer'
import { LoadingLine } from '../ui/signs/Loading'
import { api } from './state/api'
import { AppDialogs } from './AppDialogs'
import { AppToasts } from './AppToasts'
import { HomePage } from './HomePage'
import { PageGuard } from './PageGuard'
import { PaneArea, PaneTools } from './PaneArea'
import { ProjectPage } from './ProjectPage'
import { useStable } from './state/stable'
import { SpokenNews } from './SpokenNews'
import { useAppRequests } from './places/useAppRequests'
import type { Frame } from './useFrame'
import { useKeyActions } from './useKeyActions'
import { useQuietGit } from './useQuietGit'
import { useSidebarSize } from './useSidebarSize'
import './App.css'

type WorkingWindowProps = {
  readonly frame: Frame
  readonly openFile: FileLinks['open']
}

/** The window once the person works with it: the tabs, and under them the list of projects or the open one. */
export const WorkingWindow = ({ frame, openFile }: WorkingWindowProps) => {
  const { state, project, office, agent, place, view, team } = frame
  const [order, reorder] = useTabOrder()
  const [newTabs, setNewTabs] = useState(0)
  const sidebar = useSidebarSize()

  useAppRequests(frame)
  useQuietGit(project, view)
  useKeyActions({
    frame,
    order,
    onNewTab: () => setNewTabs(newTabs + 1),
    onToggleSidebar: sidebar.onToggleCollapse,
  })
  const userId = useStable(() => team?.userId)
  useEffect(() => trackUnread(userId), [userId])
  const projectId = project?.id ?? null
  const agentOnScreen = place === 'chat' ? (agent?.id ?? null) : null
  useEffect(() => api.reportOnScreen(projectId, agentOnScreen), [projectId, agentOnScreen])

  return (
    <div className={classes('app', view === 'simple' && 'simple-view')}>
      <Gate frame={frame} />
      <Tour />
      <ImageViewer />
      <BrowserHost
        projects={state.projects}
        currentId={project?.id}
        home={state.build?.browserHome ?? HOME_URL}
      />
      <TabBar
        projects={state.projects}
        offices={state.offices}
        currentId={project?.id}
        onOpen={frame.openProject}
        onPin={id => void api.setPinned(id, true)}
        onUnpin={id => void api.setPinned(id, false)}
        onNewProject={() => frame.newProject()}
        order={order}
        onReorder={reorder}
        openMenuSignal={newTabs}
      >
        <PaneTools frame={frame} />
      </TabBar>
      <div className="page-line" style={{ marginLeft: sidebar.collapsed ? RAIL_WIDTH : sidebar.width }}>
        <Banner frame={frame} />
      </div>
      <div className="shell">
        <AppToasts frame={frame} />
        <AppDialogs frame={frame} openFile={openFile} />
        <PageGuard resetKey={frame}>
          {project && office ? (
            <ProjectPage key={project.id} {...{ frame, project, office, sidebar }} />
          ) : project && state.isPart ? (
            <main className="page-to-come">
              <LoadingLine />
            </main>
          ) : (
            <HomePage frame={frame} />
          )}
        </PageGuard>
        <PaneArea frame={frame} />
      </div>
      {/* A card that can't be drawn closes. */}
      <Guard resetKey={frame} instead={null}>
        <CardOverlay
          projectId={project?.id}
          offices={state.offices}
          projectName={id => state.projects.find(other => other.id === id)?.name ?? 'Another project'}
          act={frame.act}
          onOpenAgent={(id, agentId) => {
            frame.openProject(id)
            frame.selectAgent(id, agentId)
          }}
          onOpenNote={(id, noteId) => {
            frame.openProject(id)
            if (view === 'simple') frame.openDoc(noteId, id)
            else frame.openNote(noteId, id)
          }}
          onCloud={frame.launchCloud}
        />
      </Guard>
      <Guard resetKey={frame} instead={null}>
        <SpokenNews frame={frame} />
      </Guard>
    </div>
  )
}

/** What has to be answered before agents can run, or before a new person begins. */
const Gate = ({ frame: { connection } }: { readonly frame: Frame }) => {
  if (!connection) return null
  return readyToRun(connection) ? <Onboarding /> : <ApiKeyGate />
}

/** A line about what needs the person, wherever the page itself doesn't tell. */
const Banner = ({ frame }: { readonly frame: Frame }) => {
  const { office, agent, place, view, openPlace } = frame
  if (!office) return null
  if (view === 'developer') return place !== 'autopilot' && <NeedsYouBanner office={office} />
  const tellsItself = place === 'home' || (place === 'chat' && !agent?.builtIn)
  return !tellsItself && <SimpleNeedsBanner office={office} onOpen={() => openPlace('home')} />
}
