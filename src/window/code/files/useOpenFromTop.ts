import { useContext } from 'react'
import { FileLinkContext } from './fileLinks'
import { fromProject, wayDown } from './wayDown'

/** Opens files by the paths that git has for them; nothing where no file can be opened. */
export const useOpenFromTop = (): ((paths: readonly string[]) => Promise<void>) | undefined => {
  const { projectId = '', open } = useContext(FileLinkContext)
  return (
    open &&
    (async paths => {
      const below = await wayDown(projectId)
      for (const path of paths) open(fromProject(path, below))
    })
  )
}
