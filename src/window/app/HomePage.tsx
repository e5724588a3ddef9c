import { startTour } from '../firstRun/startTour'
import { Home } from '../home/Home'
import { ProfileMenu } from '../profile/ProfileMenu'
import { api } from './api'
import type { Frame } from './useFrame'

/** How long the sample project has to show before the tour begins, in milliseconds. */
const TOUR_AFTER = 800

/** The list of projects, while none is open. */
export const HomePage = ({ frame }: { readonly frame: Frame }) => {
  const { state, connection, team, openProject, openSettings, openConnection } = frame
  const me = Object.values(state.offices).find(office => office.me !== 'me')?.me
  const openSample = async (): Promise<void> => {
    const { id } = await api.createSampleProject()
    openProject(id)
    setTimeout(() => startTour(true), TOUR_AFTER)
  }
  return (
    <Home
      projects={state.projects}
      offices={state.offices}
      onOpen={openProject}
      onNew={() => frame.newProject()}
      onSample={() => void openSample()}
      connection={connection}
      onConnection={openConnection}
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
