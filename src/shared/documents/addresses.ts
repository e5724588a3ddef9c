/** Where the links and pictures of a text may lead. The text comes from agents and files, so nothing else passes. */
import { FILE_SCHEME } from '../app/brand'
import { filePath, fileUrl } from '../app/fileUrl'

const LINK_SCHEMES = new Set(['http', 'https', 'mailto'])

/** The address of a link: a web page, a mail address, a place in the project, or "#" and a place in the text. */
export const linkAddress = (written: string): string | undefined => {
  const address = withoutControls(written)
  // "notes.md:12" is line 12 of a file, although it looks like a scheme.
  if (/^[\w-]*\.[\w.-]*:\d/.test(address)) return `./${address}`
  const scheme = schemeOf(address)
  return address && (!scheme || LINK_SCHEMES.has(scheme)) ? address : undefined
}

/** Where a picture comes from: at once, or from the web when the person asks for it. */
type PictureSource =
  | { readonly from: 'here'; readonly src: string; readonly path?: string }
  | { readonly from: 'web'; readonly src: string; readonly host: string }

/**
 * The source of a picture. Loading one from the web would tell its server whatever stands in the address. A path is
 * a file's, counted from the project's folder.
 */
export const pictureSource = (written: string, folder: string | undefined): PictureSource | undefined => {
  const address = withoutControls(written)
  const scheme = schemeOf(address)
  if (scheme === 'http' || scheme === 'https' || /^[/\\]{2}/.test(address)) {
    const url = URL.parse(address, 'https://host.invalid')
    return url ? { from: 'web', src: url.href, host: url.host } : undefined
  }
  if (scheme === FILE_SCHEME) return { from: 'here', src: address, path: filePath(address) }
  if (scheme === 'blob' || /^data:image\//i.test(address)) return { from: 'here', src: address }
  if (!address || scheme) return undefined
  const path = projectPath(address, folder)
  return path ? { from: 'here', src: fileUrl(path), path } : undefined
}

/** Browsers pass over these when they read an address, so "java\nscript:" would be a scheme to them. */
const withoutControls = (address: string): string => address.replaceAll(/\p{Cc}/gu, '').trim()

const schemeOf = (address: string): string | undefined =>
  /^([a-z][a-z\d+.-]*):/i.exec(address)?.[1]?.toLowerCase()

const projectPath = (address: string, folder: string | undefined): string | undefined => {
  const [written = ''] = address.split(/[?#]/)
  const path = decoded(written)
  if (path.startsWith('/')) return path
  return folder && `${folder.replace(/\/$/, '')}/${path.replace(/^(?:\.\/)+/, '')}`
}

/** A text without percent signs for its letters, or as it is where they stand for none. */
export const decoded = (path: string): string => {
  try {
    return decodeURIComponent(path)
  } catch {
    return path
  }
}
