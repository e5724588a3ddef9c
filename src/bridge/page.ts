/**
 * The page's half of the desktop shell. Left alone, the browser would open windows and pages of its own
 * for links, dropped files and key combinations; in an app's window nothing of the kind may happen.
 */
import { HELD_FILES } from '../shared/channels/desktop'
import { event, oneWay, request } from './socket'

export const keepPageInPlace = (): void => {
  sendLinksOutside()
  ignoreStrayDrops()
  keepKeysFromBrowser()
  showNotifications()
  reportAttention()
}

const openOutside = oneWay('desktop:open')

const sendLinksOutside = (): void => {
  window.open = address => {
    if (address) openOutside(new URL(address, location.href).href)
    return null
  }
  // A link may ask for a window of its own by its target, the middle button or a held key.
  const follow = (event: MouseEvent): void => {
    const link = event.target instanceof Element ? event.target.closest('a[href]') : null
    if (event.defaultPrevented || !(link instanceof HTMLAnchorElement) || event.button === 2) return
    const stays = !link.target && event.button === 0 && !(event.ctrlKey || event.metaKey || event.shiftKey)
    if (stays) return
    event.preventDefault()
    openOutside(link.href)
  }
  addEventListener('click', follow)
  addEventListener('auxclick', follow)
  navigation.addEventListener('navigate', event => {
    const { url } = event.destination
    const samePage = url.split('#')[0] === location.href.split('#')[0]
    if (samePage || !event.cancelable) return
    event.preventDefault()
    openOutside(url)
  })
}

const ignoreStrayDrops = (): void => {
  for (const type of ['dragover', 'drop'] as const) {
    addLast(type, event => {
      if (event.defaultPrevented) return
      event.preventDefault()
      if (event.dataTransfer) event.dataTransfer.dropEffect = 'none'
    })
  }
}

const ON_MAC = navigator.platform.startsWith('Mac')

/** What stays with the browser and the system when Ctrl is held, or Cmd on a Mac: editing text, zoom, reloading. */
const LEFT_KEYS = ON_MAC
  ? /^([acvxyzr0=+-]|[hmq`]|delete|backspace|home|end|arrow.*)$/i
  : /^([acvxyzr0=+-]|insert|delete|backspace|home|end|arrow.*)$/i

/** With Shift it is less: "c" would open the developer tools. */
const LEFT_KEYS_WITH_SHIFT = /^([vzr+_]|home|end|arrow.*)$/i

const opensWindow = ({ key, ctrlKey, metaKey, altKey, shiftKey }: KeyboardEvent): boolean => {
  // Ctrl and Alt together type characters on many keyboards.
  const combination = ON_MAC ? metaKey : ctrlKey && !altKey
  if (combination) return !(shiftKey ? LEFT_KEYS_WITH_SHIFT : LEFT_KEYS).test(key)
  return /^F(1|3|6|7|10|11|12)$/.test(key) || (altKey && key === 'Home') || (shiftKey && key === 'Escape')
}

const keepKeysFromBrowser = (): void => {
  addLast('keydown', event => {
    if (opensWindow(event)) event.preventDefault()
  })
  // Heard first, since dialogs and menus keep the event to themselves.
  addEventListener(
    'contextmenu',
    event => {
      const editable =
        event.target instanceof Element && event.target.closest(':read-write, input[readonly], textarea')
      if (!editable && getSelection()?.isCollapsed !== false) event.preventDefault()
    },
    { capture: true },
  )
}

/** Listens on the window behind every other listener, whenever those were added. */
const addLast = <Type extends keyof WindowEventMap>(
  type: Type,
  listener: (event: WindowEventMap[Type]) => void,
): void => {
  const addBehindOthers = (): void => {
    removeEventListener(type, listener)
    addEventListener(type, listener)
  }
  addEventListener(type, addBehindOthers, { capture: true })
}

const showNotifications = (): void => {
  const clicked = oneWay('desktop:notification-clicked')
  event('desktop:notify')((id, title, body, silent) => {
    new Notification(title, { body, silent }).addEventListener('click', () => clicked(id))
  })
}

const reportAttention = (): void => {
  const tell = oneWay('desktop:state')
  const report = (): void =>
    tell({ focused: document.hasFocus(), visible: document.visibilityState === 'visible' })
  addEventListener('focus', report)
  addEventListener('blur', report)
  document.addEventListener('visibilitychange', report)
  report()
}

const heldFiles = new Map<string, File>()
Object.defineProperty(globalThis, HELD_FILES, { value: heldFiles })

const filePath = request('desktop:file-path')

/** Where a file that the person dropped or picked lies on disk; "" when it lies nowhere. */
export const pathForFile = async (file: File): Promise<string> => {
  const key = crypto.randomUUID()
  heldFiles.set(key, file)
  try {
    return (await filePath(key)) ?? ''
  } finally {
    heldFiles.delete(key)
  }
}
