/*
 * Shows one picture at a time in a modal dialog, with zoom, copying and keys. Which picture it is
 * comes from the state in `../images`; closing and turning write to that state, and the dialog
 * follows by rendering again or going away. Zoom and note live in the dialog and start afresh when
 * the picture's address changes. The stage measures the picture while it fits and works out its
 * enlarged width from that.
 */
import type { MouseEvent } from 'react'
import { useEffect, useEffectEvent, useLayoutEffect, useRef, useState } from 'react'
import { createPortal } from 'react-dom'
import { workFile } from '../../../shared/app/fileUrl'
import { SYSTEM } from '../../../shared/app/systemWords'
import { api } from '../../app/state/api'
import { Button } from '../buttons/Button'
import { errorText } from '../format'
import type { ViewerItem } from '../images'
import { closeViewer, turnImages, useOpenImages } from '../images'
import { noteShape } from '../pictureShape'
import { useModal } from './modal'
import { step } from '../zoom'
import { useHeldSpot } from './useHeldSpot'
import './ImageViewer.css'

/** The window's one viewer for pictures, over everything else. Mounted once; `openImages` opens it. */
export const ImageViewer = () => {
  const open = useOpenImages()
  const item = open?.items[open.index]
  // While nothing is open no dialog is mounted, so `useModal` opens it on mounting and closes it
  // on unmounting.
  if (!open || !item) return null
  return createPortal(<Viewer item={item} place={open.index + 1} count={open.items.length} />, document.body)
}

type ViewerProps = {
  readonly item: ViewerItem
  /** Counted from 1. */
  readonly place: number
  readonly count: number
}

const Viewer = ({ item, place, count }: ViewerProps) => {
  const dialog = useRef<HTMLDialogElement>(null)
  useModal(dialog)
  const [zoom, setZoom] = useState(1)
  const [note, setNote] = useState<string>()
  // The address that the present zoom and note belong to.
  const [shown, setShown] = useState(item.src)
  // Setting state while rendering makes React render again before it paints, so a new picture is
  // never seen at the old zoom. `setShown` makes the condition false the next time; without it
  // this would go on without end.
  if (shown !== item.src) {
    setShown(item.src)
    setZoom(1)
    setNote(undefined)
  }
  useKeys(setZoom)

  const copy = async (): Promise<void> => {
    try {
      await copyImage(item, dialog.current?.querySelector('img') ?? null)
      setNote('Copied')
    } catch (error) {
      setNote(`Couldn't copy: ${errorText(error)}`)
    }
  }
  return (
    <dialog ref={dialog} className="viewer" aria-label={item.name} closedby="none" {...PRESSES}>
      <header className="viewer-bar">
        <strong className="clip" data-tip={item.path ?? item.name}>
          {item.name}
        </strong>
        {count > 1 && <span className="num">{`${place} / ${count}`}</span>}
        <span className="num">{Math.round(zoom * 100)}%</span>
        {note && <output>{note}</output>}
        <span className="viewer-gap" />
        {item.path && (
          <Button kind="quiet" onClick={() => void api.openPath(item.path ?? '', true)}>
            Open in {SYSTEM.fileManager}
          </Button>
        )}
        <Button kind="quiet" onClick={() => void copy()}>
          Copy
        </Button>
        <Button icon="close" label="Close" tip="Close (Esc)" data-autofocus onClick={closeViewer} />
      </header>
      <Stage key={item.src} {...{ item, zoom, setZoom }} />
    </dialog>
  )
}

/** A press beside the picture and the bar closes the viewer. */
const PRESSES = {
  onMouseDown: ({ target }: MouseEvent): void => {
    // `matches` looks at the pressed element itself, not at what it lies in, so presses on the
    // picture or on the bar's buttons don't count.
    if (target instanceof Element && target.matches('.viewer, .viewer-stage')) closeViewer()
  },
}

type StageProps = {
  readonly item: ViewerItem
  readonly zoom: number
  readonly setZoom: (zoom: number) => void
}

const Stage = ({ item, zoom, setZoom }: StageProps) => {
  const image = useRef<HTMLImageElement>(null)
  /** How wide the picture is when it fits the window, in pixels: what zooming in starts from. */
  const [fit, setFit] = useState(0)
  const measure = (): void => {
    // Above 1 the width is itself made from `fit`, so measuring then would feed on its own result:
    // a fit of 600 at zoom 2 is drawn 1200 wide, and would become 2400 next. Below 1 the picture
    // is shrunk by `scale`, which `offsetWidth` leaves out, so the measure still holds.
    if (zoom <= 1 && image.current) setFit(image.current.offsetWidth)
  }
  // Runs after every render, as it has no dependencies; setting the same width again changes
  // nothing, so it comes to rest.
  useLayoutEffect(measure)
  const { stage, hold, scrolled } = useHeldSpot(image, zoom)
  const zoomed = zoom > 1
  return (
    <div ref={stage} className={zoomed ? 'viewer-stage viewer-zoomed' : 'viewer-stage'} onScroll={scrolled}>
      <button
        type="button"
        data-tip={zoomed ? 'Click to fit' : 'Click to zoom'}
        aria-label={zoomed ? 'Fit to the window' : 'Zoom in'}
        onClick={click => {
          // Comes before the zoom changes, while the picture still has the size at which it was
          // clicked.
          hold(click)
          setZoom(zoomed ? 1 : 2)
        }}
      >
        <img
          ref={image}
          src={item.src}
          alt={item.name}
          draggable={false}
          style={zoomed ? { width: fit * zoom } : { scale: zoom }}
          onLoad={loaded => {
            noteShape(loaded)
            // The size may be known only now, and loading by itself doesn't bring the render that
            // would measure it.
            measure()
          }}
        />
      </button>
    </div>
  )
}

/** Hears the viewer's keys before anything under it does. */
const useKeys = (setZoom: (change: (zoom: number) => number) => void): void => {
  // An effect event sees the latest `setZoom`, so the listener below can be added once and stay.
  const press = useEffectEvent((event: KeyboardEvent) => {
    // Shortcuts with Command or Control pass through untouched, as do keys that `KEYS` doesn't
    // hold.
    if (event.metaKey || event.ctrlKey) return
    const act = KEYS.get(event.key)
    if (!act) return
    event.preventDefault()
    event.stopImmediatePropagation()
    act(setZoom)
  })
  useEffect(() => {
    const heard = (event: KeyboardEvent): void => press(event)
    // Listens on the window in the capture phase, ahead of handlers further down the page; removal
    // must name the same phase, or the listener would stay.
    window.addEventListener('keydown', heard, true)
    return () => window.removeEventListener('keydown', heard, true)
  }, [])
}

/**
 * Actions hand over a change rather than a number, so quick presses build on each other's result.
 */
type KeyAction = (setZoom: (change: (zoom: number) => number) => void) => void

const zoomIn: KeyAction = setZoom => setZoom(zoom => step(zoom, 'up'))

/**
 * "=" zooms in as well, since on many keyboards "+" is the same key with Shift.
 */
const KEYS: ReadonlyMap<string, KeyAction> = new Map<string, KeyAction>([
  ['Escape', closeViewer],
  ['ArrowRight', () => turnImages(1)],
  ['ArrowLeft', () => turnImages(-1)],
  ['+', zoomIn],
  ['=', zoomIn],
  ['-', setZoom => setZoom(zoom => step(zoom, 'down'))],
  ['0', setZoom => setZoom(() => 1)],
])

/** A file goes to the clipboard by the engine; any other picture as it is drawn here. */
const copyImage = async ({ src, path }: ViewerItem, image: HTMLImageElement | null): Promise<void> => {
  if (path) return api.copyImage(path)
  if (workFile(src)) return api.copyImage(src)
  if (!image) return undefined
  // The natural size, so the copy doesn't depend on the zoom.
  const canvas = new OffscreenCanvas(image.naturalWidth, image.naturalHeight)
  canvas.getContext('2d')?.drawImage(image, 0, 0)
  // A canvas that has drawn another site's picture without that site's leave refuses to be read.
  // The rejection is put in words here, which `copy` shows after "Couldn't copy: ".
  const picture = await canvas.convertToBlob().catch(() => {
    throw new Error("The site it comes from doesn't allow it.")
  })
  return navigator.clipboard.write([new ClipboardItem({ [picture.type]: picture })])
}
