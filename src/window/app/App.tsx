/*
 * Chooses what fills the window: a blank boot element until both the projects and the settings
 * have arrived, then the first run or the working window. All hooks run before the early return
 * for booting, since their order must not depend on it. File links and the open project reach the
 * screens below through two contexts, and the path dialogs, questions and tooltips are mounted
 * beside either screen.
 */
import { useEffect, useMemo } from 'react'
import { inFirstRun } from '../../shared/app/settings'
import { focusComposerOnceThere } from '../chat/composer/focusWish'
import { FileLinkContext } from '../code/files/fileLinks'
import { useSettings } from '../settings/useSettings'
import { Questions } from '../ui/overlays/askFirst'
import { Tooltips } from '../ui/overlays/Tooltip'
import { useAppearance, useIntroEnd } from './appearance'
import { atFirstUse, fetchAhead } from './atFirstUse'
import { NEXT_SCREENS } from './MainScreen'
import { OfficeContext } from './officeContext'
import { PathDialogs } from './PathDialog'
import { useFileLinks } from './useFileLinks'
import { useFrame } from './useFrame'
import { WorkingWindow } from './WorkingWindow'

/**
 * The import sits inside a function, so this module does not load the first run by itself.
 */
const FirstRun = atFirstUse(async () => (await import('../firstRun/FirstRun')).FirstRun)

/** The window's root: nothing until there is something to show, then the first run, then the projects. */
export const App = () => {
  // Asked for ahead of the projects, they are here when there is something to show.
  const settings = useSettings()
  const frame = useFrame()
  const { state, act, connection, project, office, here } = frame
  const ready = state.loaded && settings !== undefined
  useIntroEnd(ready)
  // Runs again when the view changes, as each view has its own entry in NEXT_SCREENS.
  useEffect(() => {
    if (ready) fetchAhead(NEXT_SCREENS[frame.view])
  }, [ready, frame.view])
  useAppearance()

  const files = useFileLinks(frame)
  // Kept the same object until one of its sources changes. A new one on each render would rerender
  // everything that reads the context. With no project open it is empty.
  const open = useMemo(
    () =>
      project
        ? {
            projectId: project.id,
            folder: project.folder,
            teamId: project.share?.teamId,
            teamName: project.share?.teamName,
            office,
            act: here,
          }
        : {},
    [project, office, here],
  )
  if (!ready) return <div className="boot" />
  return (
    <FileLinkContext value={files}>
      <OfficeContext value={open}>
        <PathDialogs />
        <Questions />
        <Tooltips />
        {inFirstRun(settings) ? (
          <FirstRun
            {...{ settings, state, act, connection }}
            onDone={(id, ending) => {
              // The project is opened before its place is set. The first run is still on screen at
              // this moment, so focus for the composer is asked for ahead of time.
              frame.openProject(id)
              frame.setPlace(id, ending)
              if (ending === 'chat') focusComposerOnceThere(id)
            }}
            onLeave={() => frame.openProject(null)}
          />
        ) : (
          <WorkingWindow frame={frame} openFile={files.open} />
        )}
      </OfficeContext>
    </FileLinkContext>
  )
}
