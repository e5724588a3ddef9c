/*
 * Asks for a name and a place, then has the app make a project from them. The picked folder and
 * the root for new workspaces are kept apart, so switching between the two choices loses neither.
 * On submit, an existing folder is first checked for a former project, and the answer decides
 * whether that one goes on, a new one begins or nothing is made. A failure in that check or in the
 * making ends up as text in the dialog, which stays usable for another try.
 */
import { useEffect, useId, useState } from 'react'
import type { Project } from '../../shared/app/projects'
import { api } from '../app/state/api'
import { Button } from '../ui/buttons/Button'
import { Choice } from '../ui/fields/Choice'
import { askEither } from '../ui/overlays/askFirst'
import { Dialog } from '../ui/overlays/Dialog'
import { errorText, tildify } from '../ui/format'
import { TextField } from '../ui/fields/TextField'
import './NewProjectDialog.css'

type NewProjectDialogProps = {
  /**
   * The dialog never calls this after making a project; closing it then is up to whoever handles
   * onCreated.
   */
  readonly onClose: () => void
  /** Also called when the dialog was closed before the project was made. */
  readonly onCreated: (project: Project) => void
}

/**
 * The values are matched as literals further down: "new" sets isNew, and the other one clears it.
 */
const PLACES = [
  {
    value: 'existing',
    label: 'Use an existing folder',
    hint: 'A code repo or any folder you already work in.',
  },
  {
    value: 'new',
    label: 'Start a blank workspace',
    hint: 'Good for a tab per area. Creates a folder for its notes, files and team.',
  },
] as const

/** Makes a project of a folder that the person works in already, or of a new one. */
export const NewProjectDialog = ({ onClose, onCreated }: NewProjectDialogProps) => {
  // An id from React, so the choice's name can't clash with that of another one on the page.
  const way = useId()
  const [name, setName] = useState('')
  const [isNew, setIsNew] = useState(false)
  const [folder, setFolder] = useState<string>()
  /** Where new folders go. */
  const [root, setRoot] = useState('')
  const [problem, setProblem] = useState<string>()
  const [busy, setBusy] = useState(false)
  // A name of blanks doesn't count. Only the place that belongs to the current choice matters: a
  // folder picked earlier doesn't make a new workspace ready while the root is still empty.
  const ready = name.trim() !== '' && Boolean(isNew ? root : folder)

  // Runs once when the dialog mounts, whichever place is chosen, so the path is usually there by
  // the time somebody switches to a blank workspace. If it fails, the root stays empty and that
  // choice can't be submitted until a location is picked.
  useEffect(() => {
    api
      .defaultWorkspaceRoot()
      .then(setRoot, (error: unknown) =>
        setProblem(
          `Couldn't find where new workspaces go (${errorText(error)}). Pick a place with Change location.`,
        ),
      )
  }, [])

  // Fills in the name from the folder unless the person typed their own. After "/work/shop" gave
  // "shop", picking "/work/cafe" turns it into "cafe", whereas a typed "My shop" stays. Cancelling
  // the picker changes nothing.
  const chooseFolder = async (): Promise<void> => {
    const chosen = await api.pickFolder("Choose the project's folder")
    if (!chosen) return
    setFolder(chosen)
    // A name that came from another folder goes with it.
    setName(typed => (typed.trim() && typed !== nameOf(folder) ? typed : nameOf(chosen)))
  }
  const changeRoot = async (): Promise<void> => {
    const chosen = await api.pickFolder('Where should new workspaces go?')
    if (!chosen) return
    setRoot(chosen)
    // With a location picked by hand, a message about the missing default no longer applies.
    setProblem(undefined)
  }
  const create = async (): Promise<void> => {
    // The form's submit leads here as well as the button, so the conditions are checked again;
    // busy keeps a second submit from making a second project.
    if (!ready || busy) return
    setBusy(true)
    setProblem(undefined)
    try {
      // False without asking for a new workspace. For an existing folder, true takes up the former
      // project, false begins a new one, and undefined means that the person put off the decision.
      const goesOn = !isNew && (await goesOnIn(folder))
      // Compared with undefined because false is an answer, too, and must still create the
      // project.
      if (goesOn !== undefined) {
        const project = await api.createProject(isNew ? { name, createIn: root } : { name, folder, goesOn })
        if (project) onCreated(project)
      }
    } catch (error) {
      // Catches a failed look-up of the former project as well as a failed creation, since both
      // are awaited inside the try.
      setProblem(errorText(error))
    }
    // Reached after success, failure and a put-off decision alike, so the button never stays busy.
    setBusy(false)
  }

  return (
    <Dialog
      title="New project"
      text="Each project is a tab with its own lead, team, board and notes. Use one per business (Interlink, Mango Tuesday), or one per area of a business (Marketing, Creative)."
      className="create-project"
      onClose={onClose}
      onSubmit={() => void create()}
      foot={
        <>
          <Button kind="quiet" onClick={onClose}>
            Cancel
          </Button>
          <Button kind="primary" type="submit" disabled={!ready} busy={busy}>
            Create project
          </Button>
        </>
      }
    >
      <TextField
        label="Name"
        value={name}
        placeholder="e.g. Interlink, or Marketing"
        data-autofocus
        onChange={setName}
      />
      <Choice
        name={way}
        label="Where its files are"
        min={400}
        value={isNew ? 'new' : 'existing'}
        options={PLACES}
        onChange={place => setIsNew(place === 'new')}
      />
      <p className="create-project-folder">
        {isNew ? (
          <>
            <FolderPath inside={tildify(root)} name={name.trim() || '…'} />
            <Button kind="link" onClick={() => void changeRoot()}>
              Change location
            </Button>
          </>
        ) : (
          <>
            <Button icon="folder" onClick={() => void chooseFolder()}>
              {folder ? 'Change…' : 'Choose folder…'}
            </Button>
            {folder && <span className="clip">{tildify(folder)}</span>}
          </>
        )}
      </p>
      {problem && (
        <p className="field-problem" role="alert">
          {problem}
        </p>
      )}
    </Dialog>
  )
}

/** Whether the project that was in a folder's place goes on there; nothing when the person would rather decide later. */
const goesOnIn = async (folder = ''): Promise<boolean | undefined> => {
  // Null alone means that there was no former project, and then no question is put.
  const former = await api.formerProject(folder)
  if (former === null) return false
  return askEither({
    question: `Go on with “${former}”, which was in this folder?`,
    text: 'Its chats and tasks come along. Otherwise a new project begins here.',
    deed: 'Go on with it',
    refusal: 'New project',
  })
}

/**
 * The last part of a path, with either kind of slash: "/work/shop" and "C:\work\shop" both give
 * "shop".
 */
const nameOf = (folder = ''): string => folder.split(/[/\\]/).at(-1) ?? ''

/** Where room runs short, its own name is the last to give way. */
const FolderPath = ({ inside, name }: { readonly inside: string; readonly name: string }) => (
  <span className="create-project-path" data-tip={`${inside}/${name}`}>
    <span className="clip">{inside}</span>
    <span className="clip">/{name}</span>
  </span>
)
