/** The elements that cover the whole window: the backdrops of dialogs, and the intro. */
const OVERLAY = '[class*="backdrop"], #intro'

/** How long after an overlay went away the window must have painted what was under it, in milliseconds. */
const SETTLED = 100

/**
 * Asks for a look at the window after each overlay that goes away: the browser sometimes leaves the window
 * blank then. Runs as long as the page.
 */
export const watchRepaint = (checkPainted: () => void): void => {
  let timer: ReturnType<typeof setTimeout> | undefined
  const observer = new MutationObserver(changes => {
    if (!changes.some(change => [...change.removedNodes].some(holdsOverlay))) return
    clearTimeout(timer)
    timer = setTimeout(checkPainted, SETTLED)
  })
  observer.observe(document.body, { childList: true, subtree: true })
}

const holdsOverlay = (node: Node): boolean =>
  node instanceof Element && (node.matches(OVERLAY) || node.querySelector(OVERLAY) !== null)
