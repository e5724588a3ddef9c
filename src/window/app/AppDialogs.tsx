import { focusComposerOnceThere } from '../chat/composer/focusWish'
import type { FileLinks } from '../code/files/fileLinks'
// These aren't fetched at first use: what is typed right after their keys would go into the chat.
import { QuickOpen } from '../code/files/QuickOpen'
import { SearchDialog } from '../code/files/SearchDialog'
import { NewProjectDialog } from '../projects/NewProjectDialog'
import { ConnectAIDialog } from '../settings/connection/ConnectAIDialog'
import { ConnectionDialog } from '../settings/connection/ConnectionDialog'
import { atFirstUse } from './atFirstUse'
import type { Frame } from './useFrame'

const SettingsDialog = atFirstUse(async () => (await import('../settings/app/SettingsDialog')).SettingsDialog)
const CommandLog = atFirstUse(async () => (await import('../code/CommandLog')).CommandLog)
const DiffViewer = atFirstUse(async () => (await import('../code/review/DiffViewer')).DiffViewer)
const FilePreview = atFirstUse(async () => (await import('../code/FilePreview')).FilePreview)

type AppDialogsProps = {
  readonly frame: Frame
  readonly openFile: FileLinks['open']
}

/** The dialogs that are open. Those on a project show only while one is open. */
export const AppDialogs = ({ frame, openFile }: AppDialogsProps) => {
  const { project, dialogs, openDialogs, closeDialog, connection, view } = frame
  const { settings } = dialogs
  const closeConnection = (): void => {
    openDialogs({ connectAI: undefined, connection: undefined })
    resumeAutopilot(frame)
  }
  return (
    <>
      {project && <ProjectDialogs key={project.id} {...{ frame, openFile }} projectId={project.id} />}
      {settings && (
        <SettingsDialog
          section={settings.section}
          state={frame.state}
          connection={connection}
          onClose={() => {
            closeDialog('settings')
            resumeAutopilot(frame)
          }}
          onConnection={() => openDialogs({ settings: undefined, connection: true })}
          onPlans={() => openDialogs({ settings: undefined, connectAI: true })}
        />
      )}
      {dialogs.connectAI && (
        <ConnectAIDialog
          onOtherWays={() => openDialogs({ connectAI: undefined, connection: true })}
          onClose={closeConnection}
        />
      )}
      {dialogs.connection && (
        <ConnectionDialog
          onPlans={() =>
            openDialogs({
              connection: undefined,
              ...(view === 'simple' ? { settings: { section: 'connection' } } : { connectAI: true }),
            })
          }
          onClose={closeConnection}
        />
      )}
      {dialogs.newProject && (
        <NewProjectDialog
          onClose={() => closeDialog('newProject')}
          onCreated={({ id }) => {
            focusComposerOnceThere(id)
            closeDialog('newProject')
            frame.openProject(id)
          }}
        />
      )}
    </>
  )
}

const ProjectDialogs = ({ frame, openFile, projectId }: AppDialogsProps & { readonly projectId: string }) => {
  const { search, commandLog, peek, quickOpen } = frame.dialogs
  const closes = (name: keyof Frame['dialogs']) => () => frame.closeDialog(name)
  const closePeek = closes('peek')
  return (
    <>
      {search && (
        <SearchDialog
          projectId={projectId}
          onClose={closes('search')}
          onOpen={(path, line) => {
            frame.closeDialog('search')
            openFile?.(path, line)
          }}
        />
      )}
      {commandLog && <CommandLog onClose={closes('commandLog')} />}
      {peek?.kind === 'file' && <FilePreview projectId={projectId} path={peek.path} onClose={closePeek} />}
      {peek?.kind === 'changes' && (
        <DiffViewer projectId={projectId} source={peek.source} path={peek.path} onClose={closePeek} />
      )}
      {quickOpen && (
        <QuickOpen
          projectId={projectId}
          onClose={closes('quickOpen')}
          onPick={path => {
            frame.closeDialog('quickOpen')
            openFile?.(path)
          }}
        />
      )}
    </>
  )
}

/** A run that waits for a sign-in goes on after it. One that waits for a plan's limit goes on by itself. */
const resumeAutopilot = ({ office, here }: Frame): void => {
  const pause = office?.autopilot.account
  if (pause && !pause.resumeAt) here({ type: 'autopilot_fix', blockerId: 'account', fix: 'sign-in' })
}
