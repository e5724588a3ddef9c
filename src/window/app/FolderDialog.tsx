import { useEffect, useState } from 'react'
import type { FolderList } from '../../shared/channels/desktop'
import { Button } from '../ui/Button'
import { Dialog } from '../ui/Dialog'
import { errorText } from '../ui/format'
import { Icon } from '../ui/Icon'
import { TextField } from '../ui/TextField'
import { api } from './api'
import { useStable } from './stable'
import './FolderDialog.css'

type Asked = { readonly id: number; readonly title: string }

/** Lets the person choose a folder where the system has no dialog for it. */
export const FolderDialogs = () => {
  const [asked, setAsked] = useState<Asked>()
  useEffect(() => api.onPickFolder((id, title) => setAsked({ id, title })), [])
  if (!asked) return null
  const answer = (path: string | null): void => {
    api.folderPicked(asked.id, path)
    setAsked(undefined)
  }
  return <FolderDialog key={asked.id} title={asked.title} onAnswer={answer} />
}

type FolderDialogProps = { readonly title: string; readonly onAnswer: (path: string | null) => void }

const FolderDialog = ({ title, onAnswer }: FolderDialogProps) => {
  const [list, setList] = useState<FolderList>()
  const [path, setPath] = useState('')
  const [problem, setProblem] = useState<string>()

  const showList = useStable((found: FolderList) => {
    setList(found)
    setPath(found.path)
    setProblem(undefined)
  })
  const fail = useStable((error: unknown) => setProblem(errorText(error)))
  const show = (next: string | null): Promise<void> => api.listFolders(next).then(showList, fail)
  // Starts in the home folder.
  useEffect(() => {
    api.listFolders(null).then(showList, fail)
  }, [showList, fail])

  const makeFolder = async (): Promise<void> => {
    if (!list) return
    try {
      const names = new Set(list.folders.map(({ name }) => name))
      let name = 'New folder'
      for (let number = 2; names.has(name); number++) name = `New folder ${number}`
      await show(await api.makeFolder(list.path, name))
    } catch (error) {
      fail(error)
    }
  }

  const typed = list !== undefined && path !== list.path
  return (
    <Dialog
      title={title}
      onClose={() => onAnswer(null)}
      onSubmit={() => (typed ? void show(path) : list && onAnswer(list.path))}
      foot={
        <>
          <Button kind="quiet" icon="plus" onClick={() => void makeFolder()}>
            New folder
          </Button>
          <span className="folder-gap" />
          <Button onClick={() => onAnswer(null)}>Cancel</Button>
          <Button kind="primary" type="submit" disabled={!list}>
            {typed ? 'Open' : 'Choose'}
          </Button>
        </>
      }
    >
      <TextField label="Folder" value={path} problem={problem} onChange={setPath} />
      <ul className="folder-list">
        {list?.parent && (
          <li>
            <button type="button" onClick={() => void show(list.parent)}>
              <Icon name="arrow-up" /> Up one folder
            </button>
          </li>
        )}
        {list?.folders.map(folder => (
          <li key={folder.path}>
            <button type="button" onClick={() => void show(folder.path)}>
              <Icon name="folder" /> {folder.name}
            </button>
          </li>
        ))}
      </ul>
    </Dialog>
  )
}
