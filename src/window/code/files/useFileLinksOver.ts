import { useContext, useMemo } from 'react'
import { useStable } from '../../app/state/stable'
import { useView } from '../../app/view'
import { IMAGE_FILE } from '../../ui/images'
import type { FileLinks } from './fileLinks'
import { FileLinkContext } from './fileLinks'

/**
 * The links for what lies over the page. It closes when one leads to the editor, which it would hide. Pictures, and
 * all files of the Focused view, open above it.
 */
export const useFileLinksOver = (onClose: () => void): FileLinks => {
  const links = useContext(FileLinkContext)
  const hasEditor = useView() === 'developer'
  const close = useStable(onClose)
  return useMemo(() => {
    const { open, openDiff } = links
    if (!hasEditor || !open || !openDiff) return links
    return {
      ...links,
      open: (path, line) => {
        if (!IMAGE_FILE.test(path)) close()
        open(path, line)
      },
      openDiff: (...change) => {
        close()
        openDiff(...change)
      },
    }
  }, [links, hasEditor, close])
}
