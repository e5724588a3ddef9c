import { useContext, useEffect, useReducer, useState } from 'react'
import { workUrl } from '../../shared/app/fileUrl'
import { OfficeContext } from '../app/officeContext'
import { shorten } from '../../shared/basics/cutText'
import type { Timestamp } from '../../shared/basics/timestamp'
import { Button } from '../ui/buttons/Button'
import { addressAsOf, openImageFrom } from '../ui/images'
import { noteShape } from '../ui/pictureShape'
import { pictureSource } from '../../shared/documents/addresses'
import { Written } from './Written'

/** The web addresses that the person asked for. They stay in sight until the window closes. */
const askedFor = new Set<string>()

/** Of the address of a picture that can't be shown. */
const LONGEST_SHOWN = 300

type PictureProps = {
  /** As it stands in the text. */
  readonly src: string
  readonly alt: string
}

/**
 * A picture in a text; a click opens it in the viewer. One on the web waits for the person's word, because an agent
 * could send out what it knows in the address.
 */
export const Picture = ({ src: written, alt }: PictureProps) => {
  const { projectId, folder } = useContext(OfficeContext)
  const lookedAt = useLookedAt()
  const { at = lookedAt, wtCard: cardId } = useContext(Written) ?? {}
  const source = pictureSource(written, folder)
  const [, setAsked] = useState(false)
  const [missing, setMissing] = useState<string>()
  // An address may hold a whole picture. Millions of letters in one word would stop the window.
  if (!source || missing === source.src) return alt || shorten(written, LONGEST_SHOWN)
  const file = source.from === 'here' ? source.path : undefined
  const isOfWork = file !== undefined && cardId !== undefined && projectId !== undefined
  const path = isOfWork ? undefined : file
  const address = isOfWork ? workUrl({ projectId, cardId, path: file }) : source.src
  const src = file ? addressAsOf(address, at) : address

  if (source.from === 'web' && !askedFor.has(src)) {
    const show = (): void => {
      askedFor.add(src)
      setAsked(true)
    }
    return (
      <Button size="small" icon="eye" tip={src} onClick={show}>
        {alt ? `Show “${alt}” from ${source.host}` : `Show the picture from ${source.host}`}
      </Button>
    )
  }
  return (
    <button
      type="button"
      className="md-picture"
      aria-label={alt || 'Open image'}
      onClick={({ currentTarget }) => {
        const image = currentTarget.querySelector('img')
        if (image) openImageFrom(image)
      }}
    >
      <img
        src={src}
        alt={alt}
        referrerPolicy="no-referrer"
        data-path={path}
        onLoad={noteShape}
        onError={() => setMissing(source.src)}
      />
    </button>
  )
}

/** When the person began to look, and whenever they come back to the app: they may have changed a file in its program. */
const useLookedAt = (): Timestamp => {
  const [at, look] = useReducer(Date.now, undefined, Date.now)
  useEffect(() => {
    window.addEventListener('focus', look)
    return () => window.removeEventListener('focus', look)
  }, [])
  return at
}
