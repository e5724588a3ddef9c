import { useMemo } from 'react'
import { inFirstRun } from '../../shared/app/settings'
import { FileLinkContext } from '../code/files/fileLinks'
import { FirstRun } from '../pending'
import { useSettings } from '../settings/useSettings'
import { Questions } from '../ui/askFirst'
import { Tooltips } from '../ui/Tooltip'
import { useAppearance, useIntroEnd } from './appearance'
import { OfficeContext } from './officeContext'
import { PathDialogs } from './PathDialog'
import { useFileLinks } from './useFileLinks'
import { useFrame } from './useFrame'
import { WorkingWindow } from './WorkingWindow'

/** The window's root: nothing until there is something to show, then the first run, then the projects. */
export const App = () => {
  const frame = useFrame()
  const settings = useSettings()
  const { state, act, connection, project, office, here } = frame
  const ready = state.loaded && settings !== undefined
  useIntroEnd(ready)
  useAppearance()

  const files = useFileLinks(frame)
  const open = useMemo(
    () => (project ? { projectId: project.id, folder: project.folder, office, act: here } : {}),
    [project, office, here],
  )
  if (!ready) return <div className="boot" />
  return (
    <FileLinkContext value={files}>
      <OfficeContext value={open}>
        <PathDialogs />
        <Questions />
        <Tooltips />
        {FirstRun && inFirstRun(settings) ? (
          <FirstRun
            {...{ settings, state, act, connection }}
            onDone={(id, place = 'chat') => {
              frame.openProject(id)
              frame.setPlace(id, place)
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
