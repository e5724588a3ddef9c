/** The app's one window, as the engine opens it and looks after it. */
import { join } from 'node:path'
import { browserPartition, PRODUCT_NAME } from '../../shared/app/brand'
import { messageOf } from '../../shared/basics/messageOf'
import { AppWindow } from '../../shell/appWindow'
import { readPng } from '../../shell/bitmap'
import { appFolder, logFolder } from '../../shell/folders'
import { handlers, listen } from '../ipc/channels'
import { seenFile } from './projects/seenFiles'
import { quit } from './quit'
import { keepPainted, type Reason } from './repaint'
import { appearance } from './settings'
import { app } from './state'

/** Nothing shows, takes focus, sounds or notifies; for tests and for machines without a display. */
export const hiddenWindow = process.env.HIDDEN_WINDOW === '1'

/** A window that can't be kept open ends the app instead of flickering for ever. */
const MOST_LOSSES = 5
const LOSSES_WITHIN_MS = 60_000

/** Brings up the window. Its page is loaded once the engine can answer it. */
export const createWindow = (): AppWindow => {
  const win = new AppWindow({
    title: PRODUCT_NAME,
    width: 1400,
    height: 900,
    background: { light: '#f6f7f9', dark: '#17191e' },
    appearance: appearance(),
    hidden: hiddenWindow,
    page: {
      folder: join(appFolder(), 'out', 'window'),
      developmentUrl: process.env.WINDOW_DEV_URL,
    },
    handlers,
    fileFor: seenFile,
    isProjectSession: partition => app.projects.some(({ id }) => browserPartition(id) === partition),
  })
  app.win = win
  reloadWhenGone(win)
  win.on('closed', () => {
    app.win = undefined
    void quit()
  })
  checkPainted = watchBlanks(win)
  return win
}

/** Brings the window in front of other apps. */
export const showWindow = (): void => {
  if (!hiddenWindow) void app.win?.focus().catch(() => undefined) // It may close meanwhile.
}

let checkPainted: (why: Reason) => void = () => undefined

/** The page asks for a look at it after an overlay has left it. */
export const registerWindow = (): void => listen('window:check-painted', () => checkPainted('overlay-closed'))

const reloadWhenGone = (win: AppWindow): void => {
  let losses: number[] = []
  win.on('gone', reason => {
    losses = [...losses, Date.now()].filter(at => Date.now() - at < LOSSES_WITHIN_MS)
    if (losses.length > MOST_LOSSES) {
      console.error(`The window keeps closing (${reason}).`)
      return void quit(1)
    }
    console.log(`Renderer gone (${reason}); reloading`)
    win.load().catch((error: unknown) => {
      console.error("Couldn't bring the window back", error)
      void quit(1)
    })
  })
}

const watchBlanks = (win: AppWindow): ((why: Reason) => void) => {
  const check = keepPainted(
    {
      isOpen: () => app.win === win,
      isVisible: () => win.visible && !hiddenWindow,
      capture: async () => readPng(await win.capture()),
      invalidate: async () => {
        await win.evaluate(REPAINT)
      },
      nudge: async () => {
        const bounds = await win.bounds()
        await win.setBounds({ ...bounds, width: bounds.width + 1 })
        setTimeout(() => void win.setBounds(bounds).catch(() => undefined), 50)
      },
      reshow: async () => {
        await win.minimize()
        await win.restore()
      },
      report: async () => ({
        window: {
          visible: win.visible,
          minimized: !win.visible,
          focused: win.focused,
          bounds: await win.bounds(),
        },
        renderer: { crashed: false, loading: false, page: await describePage(win) },
      }),
    },
    {
      logFile: join(logFolder(), 'repaint.log'),
      force: hiddenWindow && process.env.TEST_REPAINT_CHECK === '1',
    },
  )
  win.on('restored', () => check('restore'))
  return check
}

const REPAINT = `document.documentElement.style.transform = 'translateZ(0)';
requestAnimationFrame(() => document.documentElement.style.removeProperty('transform'))`

const PAGE = `({
  visibility: document.visibilityState,
  hasFocus: document.hasFocus(),
  size: [innerWidth, innerHeight],
  root: document.getElementById('root')?.childElementCount ?? -1,
})`

const describePage = (win: AppWindow): Promise<unknown> =>
  win.evaluate(PAGE).catch((error: unknown) => ({ error: messageOf(error) }))
