/** Addresses by which the window reaches local files: the private scheme, a host, and the whole path as one word. */
import { FILE_SCHEME } from './brand'

const PREFIX = `${FILE_SCHEME}://local/`
const OLDER_PREFIX = `${FILE_SCHEME}:///`

export const fileUrl = (path: string): string => PREFIX + encodeURIComponent(path)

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
