/**
 * What the shell itself does inside a visited page and its frames. It runs in a world of its own, where the
 * page's scripts neither see nor reach it. It is text because nothing here may stem from the engine's own code.
 */
import type { Session } from '../devtools'

/** What that script tells: the cursor under the pointer and the page's title. */
export type Told = { readonly cursor?: string; readonly title?: string }

const WORLD = 'shell'
const TELL = 'tellShell'

/** Puts the script into a page and into every frame that comes to it, from other sites too. */
export const listenInside = async (session: Session, onTold: (told: Told) => void): Promise<void> => {
  session.on('Runtime.bindingCalled', ({ name, payload }) => {
    if (name === TELL) onTold(JSON.parse(payload) as Told)
  })
  // Frames of other sites run in processes of their own, and each has its own session.
  session.on('Target.attachedToTarget', ({ sessionId }) => {
    listenInside(session.attached(sessionId), onTold).catch(() => undefined) // It left at once.
  })
  await Promise.all([
    session.send('Runtime.enable'),
    session.send('Runtime.addBinding', { name: TELL, executionContextName: WORLD }),
    session.send('Page.enable'),
    session.send('Page.addScriptToEvaluateOnNewDocument', { source: SCRIPT, worldName: WORLD }),
    session.send('Target.setAutoAttach', {
      autoAttach: true,
      waitForDebuggerOnStart: true,
      flatten: true,
      filter: [{ type: 'iframe' }],
    }),
    session.send('Runtime.runIfWaitingForDebugger'),
  ])
}

const SCRIPT = `
  const tell = told => ${TELL}(JSON.stringify(told))

  // The cursor. An image is left out: the app's own window would have to load it.
  const cursorOver = element => {
    const { cursor, userSelect } = getComputedStyle(element)
    if (cursor !== 'auto') return cursor.split(',').at(-1).trim()
    const isText = node => node.nodeType === Node.TEXT_NODE && node.data.trim()
    return userSelect !== 'none' && [...element.childNodes].some(isText) ? 'text' : 'default'
  }
  addEventListener('mousemove', event => tell({ cursor: cursorOver(event.composedPath()[0]) }), true)

  // The title, also when a script changes it later.
  if (self === top) {
    const tellTitle = () => tell({ title: document.title })
    addEventListener('DOMContentLoaded', () => {
      tellTitle()
      if (!document.head) return
      new MutationObserver(tellTitle).observe(document.head, { childList: true, characterData: true, subtree: true })
    })
  }

  // A link that is to open elsewhere, by a held key or the middle button, opens here.
  const openHere = event => {
    const link = event.composedPath().find(element => element.href && element.matches?.('a, area'))
    const elsewhere = event.ctrlKey || event.metaKey || event.shiftKey || event.button === 1
    if (!link || !elsewhere || event.defaultPrevented || event.button === 2) return
    event.preventDefault()
    if (/^https?:/.test(link.href)) open(link.href, '_top')
  }
  addEventListener('click', openHere)
  addEventListener('auxclick', openHere)

  // The browser draws the list of a select beside the page, where no picture shows it, unless it is styled.
  const sheet = new CSSStyleSheet()
  sheet.replaceSync('::picker(select) { appearance: base-select }')
  const keepListInside = event => {
    const select = event.composedPath()[0].closest?.('select')
    if (!select || select.multiple || select.size > 1) return
    const { adoptedStyleSheets } = select.getRootNode()
    if (!adoptedStyleSheets.includes(sheet)) adoptedStyleSheets.push(sheet)
    select.style.setProperty('appearance', 'base-select', 'important')
  }
  addEventListener('mousedown', keepListInside, true)
  addEventListener('keydown', keepListInside, true)
`
