/** How files of the project, and their changes, open from texts, cards and searches. */
import { useMemo } from 'react'
import { fileUrl, workUrl } from '../../shared/app/fileUrl'
import { openDiffInEditor, openInEditor } from '../code/editor/tabs'
import type { FileLinks } from '../code/files/fileLinks'
import { fromFolder } from '../code/files/fileRef'
import { fromTop, wayDown } from '../code/files/wayDown'
import type { ReviewSource } from '../code/review/useReviewFiles'
import { addressAsOf, IMAGE_FILE, openImages } from '../ui/images'
import { useStable } from './state/stable'
import type { Frame } from './useFrame'

type FileLinksOf = Pick<Frame, 'project' | 'view' | 'openDialogs' | 'setPane'>

/** The Focused view shows a file to read, the Advanced view opens it in the editor; pictures have their viewer. */
export const useFileLinks = ({ project, view, openDialogs, setPane }: FileLinksOf): FileLinks => {
  const openFile = useStable((path: string, line?: number, wtCard?: string) => {
    if (!project) return
    if (IMAGE_FILE.test(path)) {
      const { name, ...ofProject } = pictureAt(path, project.folder)
      const picture = wtCard
        ? { src: workUrl({ projectId: project.id, cardId: wtCard, path: ofProject.path }) }
        : ofProject
      openImages([{ name, ...picture, src: addressAsOf(picture.src, Date.now()) }])
    } else if (view === 'simple') openDialogs({ peek: { kind: 'file', path } })
    else {
      openInEditor(project.id, fromFolder(path, project.folder), line)
      setPane('editor', true)
    }
  })
  const review = useStable((source: ReviewSource, path?: string) =>
    openDialogs({ peek: { kind: 'changes', source, path } }),
  )
  const openDiff = useStable((path: string, staged: boolean, from?: string) => {
    if (!project) return
    if (view === 'simple') return review({ kind: 'working', only: [path], title: path })
    const file = fromFolder(path, project.folder)
    void wayDown(project.id).then(below =>
      openDiffInEditor(project.id, fromTop(file, below), staged, from && fromTop(from, below)),
    )
    setPane('editor', true)
  })
  const projectId = project?.id
  return useMemo(
    () => (projectId === undefined ? {} : { projectId, open: openFile, openDiff, review }),
    [projectId, openFile, openDiff, review],
  )
}

export const pictureAt = (path: string, folder: string) => {
  const whole = path.startsWith('/') ? path : `${folder}/${path.replace(/^\.\//, '')}`
  return { src: fileUrl(whole), name: whole.split('/').at(-1) ?? whole, path: whole }
}
