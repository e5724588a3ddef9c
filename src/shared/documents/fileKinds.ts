/** What kind a file in Documents is, by its name's ending. */

export const mimeFor = (name: string): string => MIME.get(extensionOf(name)) ?? 'application/octet-stream'

/** Whether it may be handed to its program. Any other kind, a script or one that is new, is only shown. */
export const opensAsDocument = (name: string): boolean => OPENABLE.has(extensionOf(name))

export const PREVIEWABLE = /\.(?:png|jpe?g|gif|webp|pdf)$/i

/** In lower case. A name whose only dot is its first character has none. */
export const extensionOf = (name: string): string => /.\.([^.]*)$/s.exec(name)?.[1]?.toLowerCase() ?? ''

const OFFICE = 'application/vnd.openxmlformats-officedocument'

const MIME = new Map(
  Object.entries({
    pdf: 'application/pdf',
    txt: 'text/plain',
    md: 'text/markdown',
    csv: 'text/csv',
    json: 'application/json',
    html: 'text/html',
    png: 'image/png',
    jpg: 'image/jpeg',
    jpeg: 'image/jpeg',
    gif: 'image/gif',
    webp: 'image/webp',
    svg: 'image/svg+xml',
    heic: 'image/heic',
    mp3: 'audio/mpeg',
    m4a: 'audio/mp4',
    wav: 'audio/wav',
    mp4: 'video/mp4',
    mov: 'video/quicktime',
    zip: 'application/zip',
    doc: 'application/msword',
    docx: `${OFFICE}.wordprocessingml.document`,
    xls: 'application/vnd.ms-excel',
    xlsx: `${OFFICE}.spreadsheetml.sheet`,
    ppt: 'application/vnd.ms-powerpoint',
    pptx: `${OFFICE}.presentationml.presentation`,
    key: 'application/vnd.apple.keynote',
    pages: 'application/vnd.apple.pages',
    numbers: 'application/vnd.apple.numbers',
  }),
)

const OPENABLE = new Set(
  [
    'pdf txt md csv tsv rtf doc docx xls xlsx ppt pptx key pages numbers odt ods odp',
    'png jpg jpeg gif webp heic heif tif tiff bmp',
    'mp3 m4a wav aac flac mp4 m4v mov',
  ].flatMap(kinds => kinds.split(' ')),
)
