/** Files that texts name, as links that open them. */
import type { ReactNode } from 'react'
import { useContext } from 'react'
import { Written } from '../../markdown/Written'
import { FileLinkContext } from './fileLinks'
import { normalize, parseRef } from './fileRef'
import { useExists } from './useExists'
import './FileLink.css'

/** Code within a line that looks like a path: a link where there is such a file. */
export const MaybeFileCode = ({ text }: { readonly text: string }) => {
  const { projectId, open } = useContext(FileLinkContext)
  const wtCard = useContext(Written)?.wtCard
  const { path, line } = parseRef(text)
  const exists = useExists(open && projectId, normalize(path))
  if (!open || !exists) return <code>{text}</code>
  return (
    <code>
      <FileLink path={path} onOpen={() => open(path, line, wtCard)}>
        {text}
      </FileLink>
    </code>
  )
}

type MaybeFileLinkProps = { readonly href: string; readonly children: ReactNode }

/** A link to a file of the project, or to a web page. One that leads to neither is only its words. */
export const MaybeFileLink = ({ href, children }: MaybeFileLinkProps) => {
  const { open } = useContext(FileLinkContext)
  const wtCard = useContext(Written)?.wtCard
  if (/^(?:https?|mailto):/i.test(href))
    return (
      <a href={href} target="_blank" rel="noreferrer" data-tip={href}>
        {children}
      </a>
    )
  if (!open || href.startsWith('#') || /^[a-z][a-z\d+.-]*:/i.test(href)) return children
  const { path, line } = parseRef(href)
  return (
    <FileLink path={path} onOpen={() => open(path, line, wtCard)}>
      {children}
    </FileLink>
  )
}

type FileLinkProps = {
  readonly path: string
  readonly onOpen: () => void
  readonly children: ReactNode
}

/** It has no address, so nothing but `onOpen` can come of a click. */
const FileLink = ({ path, onOpen, children }: FileLinkProps) => (
  <button type="button" className="file-link" data-tip={`Open ${path}`} onClick={onOpen}>
    {children}
  </button>
)
