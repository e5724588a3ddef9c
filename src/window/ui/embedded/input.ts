/** What the person does over the picture of an embedded page, as the page itself is to get it. */
import type {
  ClipboardEvent,
  CompositionEvent,
  FocusEvent,
  FormEvent,
  KeyboardEvent,
  MouseEvent,
  PointerEvent,
} from 'react'
import type { HeldKeys, PageInput } from '../../../shared/channels/embeddedPages'

type Surface = HTMLTextAreaElement

type Options = {
  readonly send: (input: PageInput) => void
  /** Leaves a key press to the app. */
  readonly keepsKey: (press: KeyboardEvent) => boolean
}

/**
 * Event handlers for a text area that lies over the picture. It has to be one: only where text can be entered do
 * input methods work. It never holds any text for long.
 */
export const inputHandlers = ({ send, keepsKey }: Options) => {
  const mouse = (action: 'press' | 'release' | 'move', event: MouseEvent): void => {
    const { offsetX: x, offsetY: y } = event.nativeEvent
    const { button, buttons, detail: clicks } = event
    send({ type: 'mouse', action, x, y, button, buttons, clicks, held: heldKeys(event) })
  }
  const key = (down: boolean, event: KeyboardEvent): void => {
    if (isComposing(event) || pastes(event) || keepsKey(event)) return
    event.preventDefault()
    event.stopPropagation()
    const { key, code, keyCode, location, repeat } = event
    const altGr = event.getModifierState('AltGraph')
    // Windows reports AltGr as Ctrl and Alt, but a sign typed with it is no shortcut.
    const held = altGr ? { ...heldKeys(event), ctrl: false, alt: false } : heldKeys(event)
    const text = key === 'Enter' ? '\r' : /^.$/u.test(key) && !held.ctrl && !held.meta ? key : undefined
    send({ type: 'key', down, key, code, keyCode, location, repeat, ...(down && text && { text }), held })
  }
  return {
    // A drag goes on outside the picture.
    onPointerDown: (event: PointerEvent<Surface>) => event.currentTarget.setPointerCapture(event.pointerId),
    onMouseDown: (event: MouseEvent<Surface>) => {
      event.preventDefault()
      const surface = event.currentTarget
      // Input methods open their lists at the caret, so it stands where the person last pressed.
      surface.style.padding = `${event.nativeEvent.offsetY}px 0 0 ${event.nativeEvent.offsetX}px`
      surface.dataset.pressed = ''
      surface.focus({ preventScroll: true })
      mouse('press', event)
    },
    onBlur: (event: FocusEvent<Surface>) => delete event.currentTarget.dataset.pressed,
    onMouseUp: (event: MouseEvent) => mouse('release', event),
    onMouseMove: (event: MouseEvent) => mouse('move', event),
    onMouseLeave: (event: MouseEvent) => {
      const outside = { x: -1, y: -1, button: 0, buttons: 0, clicks: 0 }
      send({ type: 'mouse', action: 'move', ...outside, held: heldKeys(event) })
    },
    onContextMenu: (event: MouseEvent) => event.preventDefault(),
    onKeyDown: (event: KeyboardEvent) => key(true, event),
    onKeyUp: (event: KeyboardEvent) => key(false, event),
    onPaste: (event: ClipboardEvent) => {
      event.preventDefault()
      const html = event.clipboardData.getData('text/html')
      const text = event.clipboardData.getData('text/plain')
      if (text || html) send({ type: 'paste', copied: { text, ...(html && { html }) } })
    },
    onCompositionUpdate: ({ data }: CompositionEvent) => send({ type: 'compose', text: data }),
    onCompositionEnd: ({ data, currentTarget }: CompositionEvent<Surface>) => {
      send(data ? { type: 'insert', text: data } : { type: 'compose', text: '' })
      currentTarget.value = ''
    },
    // Text without a key: dictated, or from a list of signs.
    onInput: ({ nativeEvent, currentTarget }: FormEvent<Surface>) => {
      if (nativeEvent instanceof InputEvent && nativeEvent.isComposing) return
      if (currentTarget.value) send({ type: 'insert', text: currentTarget.value })
      currentTarget.value = ''
    },
  }
}

/** The wheel needs a listener that may keep the app's own page from scrolling; React's may not. */
export const listenToWheel = (surface: Surface, send: (input: PageInput) => void): (() => void) => {
  const turn = (event: WheelEvent): void => {
    event.preventDefault()
    const { offsetX: x, offsetY: y, deltaX, deltaY } = event
    send({ type: 'wheel', x, y, deltaX, deltaY, held: heldKeys(event) })
  }
  surface.addEventListener('wheel', turn, { passive: false })
  return () => surface.removeEventListener('wheel', turn)
}

type Modifiers = Record<'altKey' | 'ctrlKey' | 'metaKey' | 'shiftKey', boolean>

const heldKeys = ({ altKey, ctrlKey, metaKey, shiftKey }: Modifiers): HeldKeys => ({
  alt: altKey,
  ctrl: ctrlKey,
  meta: metaKey,
  shift: shiftKey,
})

const isComposing = ({ nativeEvent, key }: KeyboardEvent): boolean =>
  nativeEvent.isComposing || key === 'Process' || key === 'Dead'

/** What is pasted comes with the paste event. */
const pastes = (event: KeyboardEvent): boolean =>
  event.code === 'KeyV' && (event.ctrlKey || event.metaKey) && !event.altKey
