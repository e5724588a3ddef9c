/** How the window words a file in Documents. */
import { asSought } from '../../../shared/basics/words'
import type { FileDoc } from '../../../shared/documents/files'
import { extensionOf } from '../../../shared/documents/fileKinds'

type FileKind = keyof typeof EXTENSIONS | 'other'

/**
 * Lower-case extensions with single spaces between them. A double space would put an empty
 * extension into the lookup and give that kind to files without one.
 */
const EXTENSIONS = {
  image: 'png jpg jpeg gif webp heic heif tif tiff bmp svg',
  pdf: 'pdf',
  sheet: 'xls xlsx csv tsv numbers ods',
  slides: 'ppt pptx key odp',
  doc: 'doc docx pages odt rtf',
  text: 'txt md json yaml yml xml log',
  audio: 'mp3 m4a wav aac flac ogg',
  video: 'mp4 m4v mov webm avi',
  archive: 'zip gz tgz tar rar 7z dmg',
} as const

/**
 * Turns the table round, so that one extension leads straight to its kind. An extension listed
 * under two kinds would get the later one.
 */
const KIND_OF = new Map(
  Object.entries(EXTENSIONS).flatMap(([kind, extensions]) =>
    extensions.split(' ').map(extension => [extension, kind as FileKind] as const),
  ),
)

export const fileKind = (name: string): FileKind => KIND_OF.get(extensionOf(name)) ?? 'other'

/** The few letters that say a file's kind. */
export const fileLetters = (name: string): string => {
  const letters = extensionOf(name).toUpperCase()
  // At most four letters: "numbers" becomes NUM, "docx" stays DOCX, and a name without an
  // extension gives FILE.
  return (letters.length > 4 ? letters.slice(0, 3) : letters) || 'FILE'
}

/** The media type of a file that can be looked at here. */
export const previewMime = (name: string): string | undefined => {
  const extension = extensionOf(name)
  if (extension === 'pdf') return 'application/pdf'
  // The media type's name is jpeg, so "jpg" can't go through the pattern below.
  if (extension === 'jpg') return 'image/jpeg'
  return /^(?:png|jpeg|gif|webp)$/.test(extension) ? `image/${extension}` : undefined
}

/** 812 B, 1.5 KB, 14 KB, 3.2 MB. */
export const fileSize = (bytes: number): string => {
  if (bytes < 1024) return `${bytes} B`
  const units = ['KB', 'MB', 'GB']
  let [size, unit] = [bytes / 1024, 0]
  // Stops at GB even when the number is still large: 2000 * 1024 ** 3 bytes read as 2000 GB.
  for (; size >= 1024 && unit < units.length - 1; unit++) size /= 1024
  return `${size < 10 ? Math.round(size * 10) / 10 : Math.round(size)} ${units[unit]}`
}

export const uploaderLabel = ({
  uploadedBy,
  uploaderName,
  where,
}: Pick<FileDoc, 'uploadedBy' | 'uploaderName' | 'where'>): string => {
  if (where === 'here') return 'Only here'
  // An empty name counts as missing here, which `??` would not do.
  return uploaderName || (uploadedBy === 'me' ? 'You' : 'A teammate')
}

/** From 0 to 100. */
export const uploadPercent = ({ sent, total }: { readonly sent: number; readonly total: number }): number =>
  total <= 0 ? 100 : Math.min(100, Math.round((sent / total) * 100))

/** Newest first. */
export const matchFiles = (files: readonly FileDoc[], search: string): readonly FileDoc[] => {
  const sought = asSought(search)
  // Both steps make new arrays, so the caller's list keeps its order.
  return files
    .filter(({ name }) => asSought(name).includes(sought))
    .toSorted((a, b) => b.createdAt - a.createdAt)
}
