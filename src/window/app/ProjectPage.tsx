import { useCallback } from 'react'
import type { Project } from '../../shared/app/projects'
import { spentWords } from '../../shared/basics/dollars'
import { Presence } from '../focused/dock/Presence'
import { useWishedTour } from '../firstRun/startTour'
import { KnowsSheet } from '../focused/knows/KnowsSheet'
import { ProfileMenu } from '../profile/ProfileMenu'
import { FolderTrustQuestion } from '../projects/FolderTrust'
import type { SidebarProps } from '../sidebar/Sidebar'
import { Sidebar } from '../sidebar/Sidebar'
import { MainScreen } from './MainScreen'
import type { OfficeState } from './state/officeState'
import { PageGuard } from './PageGuard'
import { usePageAfterwards } from './places/useOpeners'
import { useStable } from './state/stable'
import type { Frame } from './useFrame'
import type { SidebarSize } from './useSidebarSize'

type ProjectPageProps = {
  readonly frame: Frame
  readonly project: Project
  readonly office: OfficeState
  readonly sidebar: SidebarSize
}

/** The open project: its sidebar, and the place that it shows. Each project gets its own, so no form outlives its project. */
export const ProjectPage = ({ frame, project, office, sidebar }: ProjectPageProps) => {
  const { view, place, agent, here, openProject, openDoc } = frame
  const goHome = useStable(() => openProject(null))
  useWishedTour(project.id)
  usePageAfterwards()
  return (
    <>
      <Sidebar
        {...sidebar}
        {...{ project, office }}
        current={agent?.id}
        view={place}
        hasTeamChat={frame.hasTeamChat}
        act={here}
        profile={useProfile(frame, office)}
        onView={frame.pickPlace}
        onSelectAgent={frame.openAgent}
        onHome={goHome}
        onTalk={frame.talkToLead}
      />
      {view === 'simple' && (
        <KnowsSheet office={office} act={here} business={project.name} onOpenDoc={openDoc} />
      )}
      {view === 'simple' && <Presence projectId={project.id} office={office} />}
      <FolderTrustQuestion project={project} trust={office.folderTrust} act={here} />
      <PageGuard resetKey={frame}>
        <MainScreen {...{ frame, project, office }} />
      </PageGuard>
    </>
  )
}

/** Draws the profile menu for the sidebar. It is another function only when the menu has something new to show. */
const useProfile = (frame: Frame, { me, spendInAll, agents }: OfficeState): SidebarProps['profile'] => {
  const spent = spentWords(
    spendInAll,
    agents.some(({ unpriced }) => unpriced),
  )
  const { team, connection, openSettings, openConnection } = frame
  const { build } = frame.state
  return useCallback(
    ({ compact, onProjectSettings }) => (
      <ProfileMenu
        {...{ team, connection, build, me, compact, onProjectSettings }}
        projectSpend={spent}
        onSettings={openSettings}
        onConnection={openConnection}
      />
    ),
    [team, connection, build, me, spent, openSettings, openConnection],
  )
}
