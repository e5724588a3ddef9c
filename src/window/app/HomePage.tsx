import { tourOnceThere } from '../firstRun/startTour'
import { showNeedOnOpen } from '../focused/home/needOnOpen'
import { Home } from '../home/Home'
import { ownName } from '../profile/person'
import { ProfileMenu } from '../profile/ProfileMenu'
import { usePageAfterwards } from './places/useOpeners'
import { api } from './state/api'
import type { Frame } from './useFrame'

/** The list of projects, while none is open. */
export const HomePage = ({ frame }: { readonly frame: Frame }) => {
  const { state, act, connection, team, openProject, setPlace, openSettings, openConnection } = frame
  usePageAfterwards()
  const me = Object.values(state.offices).find(office => office.me !== 'me')?.me
  const openSample = async (): Promise<void> => {
    const { id } = await api.createSampleProject()
    tourOnceThere(id)
    openProject(id)
  }
  const openNeed = (projectId: string, needId?: string): void => {
    if (needId) showNeedOnOpen(projectId, needId)
    openProject(projectId)
    setPlace(projectId, 'home')
  }
  return (
    <Home
      projects={state.projects}
      offices={state.offices}
      isPart={state.isPart ?? false}
      act={act}
      onOpen={openProject}
      onOpenNeed={openNeed}
      onNew={frame.newProject}
      onSample={openSample}
      onPin={(id, pinned) => void api.setPinned(id, pinned)}
      connection={connection}
      onConnection={openConnection}
      me={ownName(team, me)}
      profile={
        <ProfileMenu
          {...{ team, connection, me }}
          build={state.build}
          onSettings={openSettings}
          onConnection={openConnection}
        />
      }
    />
  )
}
