/**
 * Neutral stand-ins for screens and widgets that others show already and nobody has built yet, each under its true
 * name and type. Whoever builds the real one deletes the entry here. Where nothing can be done yet, the entry is
 * undefined and its callers offer nothing.
 */
import type { ReactNode } from 'react'
import { createContext } from 'react'

// Files and code in texts

/** What opens files and their changes from texts and cards. */
export type FileLinks = {
  readonly projectId?: string
  readonly open?: (path: string, line?: number) => void
  readonly openDiff?: (path: string, staged: boolean) => void
}
export const FileLinkContext = createContext<FileLinks>({})

/** Whether code within a line names a file that someone would open. */
export const looksLikePath = (_text: string): boolean => false
export const MaybeFileCode = ({ text }: { readonly text: string }) => <code>{text}</code>

/** A link to a web page. One to a file of the project is only its words, as long as nothing opens files. */
export const MaybeFileLink = ({ href, children }: { readonly href: string; readonly children: ReactNode }) =>
  /^(?:https?|mailto):/i.test(href) ? (
    <a href={href} target="_blank" rel="noreferrer" data-tip={href}>
      {children}
    </a>
  ) : (
    children
  )

export const CodeBlock = ({ children }: { readonly children: ReactNode }) => <pre>{children}</pre>

// Cards

/** Shows a card over the current page. */
export const openCard: ((cardId: string) => void) | undefined = undefined
