/**
 * Addresses by which the window reaches local files: the private scheme, a host, and the whole path as one word. Another host
 * stands for files as a card's work has them.
 */
import { FILE_SCHEME } from './brand'

const PREFIX = `${FILE_SCHEME}://local/`
const WORK_PREFIX = `${FILE_SCHEME}://work/`
const OLDER_PREFIX = `${FILE_SCHEME}:///`

export const fileUrl = (path: string): string => PREFIX + encodeURIComponent(path)

/** A file that a text names which was written at work on a card. */
type WorkFile = {
  readonly projectId: string
  /** The card that has, or had, the checkout. */
  readonly cardId: string
  readonly path: string
}

export const workUrl = ({ projectId, cardId, path }: WorkFile): string =>
  WORK_PREFIX + [projectId, cardId, path].map(encodeURIComponent).join('/')

export const workFile = (url: string): WorkFile | undefined => {
  if (!url.startsWith(WORK_PREFIX)) return undefined
  const [address = ''] = url.slice(WORK_PREFIX.length).split(/[?#]/)
  try {
    const [projectId, cardId, path] = address.split('/').map(decodeURIComponent)
    return projectId && cardId && path ? { projectId, cardId, path } : undefined
  } catch {
    return undefined // Not a percent-encoded text.
  }
}

/** The file behind an address, or nothing when it is none of these. */
export const filePath = (url: string): string | undefined => {
  const [address = ''] = url.split(/[?#]/)
  try {
    if (address.startsWith(PREFIX)) return decodeURIComponent(address.slice(PREFIX.length))
    if (address.startsWith(OLDER_PREFIX)) return decodeURIComponent(address.slice(OLDER_PREFIX.length - 1))
  } catch {
    // Not a percent-encoded text.
  }
  return undefined
}
