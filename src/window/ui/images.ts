/** The pictures open in the window's one viewer, and how screens open them. */
import { filePath } from '../../shared/app/fileUrl'
import type { Timestamp } from '../../shared/basics/timestamp'
import { windowValue } from '../app/state/windowMap'

export type ViewerItem = {
  readonly src: string
  /** The file behind it, when there is one on this computer. */
  readonly path?: string
  readonly name: string
}

type OpenImages = { readonly items: readonly ViewerItem[]; readonly index: number }

/** The names of files that show as pictures. */
export const IMAGE_FILE = /\.(?:png|jpe?g|gif|webp|svg|bmp|ico|avif)$/i

/**
 * The address of a picture's file as it was at a time. The browser asks for each address once, so a file that may
 * have been drawn anew since gets another.
 */
export const addressAsOf = (src: string, at: Timestamp): string => `${src}?${at}`

const viewer = windowValue<OpenImages | undefined>(undefined)

/** The open pictures and which of them shows; nothing while the viewer is closed. */
export const useOpenImages = (): OpenImages | undefined => viewer.useValue()

export const openImages = (items: readonly ViewerItem[], index = 0): void => {
  if (items.length) viewer.set({ items, index: Math.min(Math.max(index, 0), items.length - 1) })
}

export const closeViewer = (): void => viewer.set(undefined)

/** Goes on by so many pictures. After the last comes the first. */
export const turnImages = (by: number): void => {
  const open = viewer.get()
  if (!open || open.items.length < 2) return
  viewer.set({ ...open, index: (open.index + by + open.items.length) % open.items.length })
}

/** What belongs together: a message, a text, or what says so itself. */
const GROUP = '[data-msg], .md, [data-image-group]'

/** Opens a picture of the page together with the others of its group. */
export const openImageFrom = (image: HTMLImageElement): void => {
  const group = image.closest(GROUP) ?? image.parentElement
  const images = [...(group?.querySelectorAll('img') ?? [])].filter(
    other => other.naturalWidth > 0 && !other.closest('.viewer, .avatar'),
  )
  const index = images.indexOf(image)
  if (index < 0) openImages([itemOf(image)])
  else openImages(images.map(itemOf), index)
}

const itemOf = (image: HTMLImageElement): ViewerItem => {
  const src = image.currentSrc || image.src
  const path = image.dataset.path ?? filePath(src)
  return { src, path, name: image.dataset.name || image.alt || path?.split('/').at(-1) || 'Image' }
}
