/** How files of the project, and their changes, open from texts, cards and searches. */
import { useMemo } from 'react'
import { fileUrl } from '../../shared/app/fileUrl'
import type { FileLinks } from '../pending'
import { DiffViewer, openDiffInEditor, openInEditor, Panes } from '../pending'
import { IMAGE_FILE, openImages } from '../ui/images'
import { useStable } from './stable'
import type { Frame } from './useFrame'

type FileLinksOf = Pick<Frame, 'project' | 'view' | 'openDialogs' | 'setPane'>

/** The Focused view shows a file to read, the Advanced view opens it in the editor; pictures have their viewer. */
export const useFileLinks = ({ project, view, openDialogs, setPane }: FileLinksOf): FileLinks => {
  const openFile = useStable((path: string, line?: number) => {
    if (!project) return
    if (IMAGE_FILE.test(path)) openImages([pictureAt(path, project.folder)])
    else if (view === 'simple') openDialogs({ peek: { kind: 'file', path } })
    else {
      openInEditor(project.id, path, line)
      setPane('editor', true)
    }
  })
  const openDiff = useStable((path: string, staged: boolean) => {
    if (!project) return
    if (view === 'simple') return openDialogs({ peek: { kind: 'diff', path } })
    openDiffInEditor(project.id, path, staged)
    setPane('editor', true)
  })
  const projectId = project?.id
  const opensFiles = view === 'simple' || Panes !== undefined
  const opensDiffs = view === 'simple' ? DiffViewer : Panes
  return useMemo(
    () => ({
      projectId,
      open: opensFiles ? openFile : undefined,
      openDiff: opensDiffs && openDiff,
    }),
    [projectId, opensFiles, opensDiffs, openFile, openDiff],
  )
}

export const pictureAt = (path: string, folder: string) => {
  const whole = path.startsWith('/') ? path : `${folder}/${path.replace(/^\.\//, '')}`
  return { src: fileUrl(whole), name: whole.split('/').at(-1) ?? whole, path: whole }
}
