/**
 * Where each project's browser is drawn. It has an element of its own, which moves between its pane and a place out
 * of sight, so that the page in it runs on.
 */
import { storedSize } from '../panes/paneSizes'
import './places.css'

const browsers = new Map<string, HTMLElement>()
const parking = document.createElement('div')
parking.className = 'browser-parking'
parking.inert = true

/** The element of a project's browser. A new one is out of sight. */
export const browserElement = (projectId: string): HTMLElement => {
  const known = browsers.get(projectId)
  if (known) return known
  const browser = document.createElement('div')
  browser.className = 'browser'
  browsers.set(projectId, browser)
  park(browser)
  return browser
}

/** Takes a browser out of sight. It keeps the width of a pane, at which agents then see the page. */
export const park = (browser: HTMLElement): void => {
  parking.style.width = `${storedSize('workWidth')}px`
  parking.append(browser)
  if (!parking.isConnected) document.body.append(parking)
}
