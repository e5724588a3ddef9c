/** The page as the window shows it: its size, and pictures of it whenever something on it changes. */
import type { Session } from '../devtools'
import type { PageNews, PageView } from '../../shared/channels/embeddedPages'
import { ignoreClosed } from './hiddenBrowser'
import { onceActive } from './onceActive'

/** High enough for small text; frames get much larger above it. */
const QUALITY = 90

/** So many frames are sent ahead of the window's answers. What changes then gets no frame at all. */
const AHEAD = 3

const FIRST_VIEW: PageView = { shown: false, width: 1280, height: 800, scale: 1 }

export class PagePicture {
  readonly #session: Session
  #view = FIRST_VIEW
  /** How many frames the window has yet to draw. */
  #waiting = 0
  #missed = false
  /** Starts and stops of the frames follow each other. */
  #frames: Promise<void> = Promise.resolve()

  constructor(session: Session, tell: (news: PageNews) => void) {
    this.#session = session
    session.on('Page.screencastFrame', ({ data, sessionId: cast }) => {
      this.#waiting++
      if (this.#waiting >= AHEAD) this.#missed = true
      tell({ type: 'frame', image: Buffer.from(data, 'base64'), cast })
    })
  }

  get shown(): boolean {
    return this.#view.shown
  }

  /** How much larger the picture is than the page. */
  get scale(): number {
    return this.#view.scale
  }

  async resize(): Promise<void> {
    const { width, height, scale } = this.#view
    // Frames are as large as what is visible, and the page has to be enlarged to fill them.
    await Promise.all([
      this.#session.send('Emulation.setVisibleSize', {
        width: Math.round(width * scale),
        height: Math.round(height * scale),
      }),
      this.#session.send('Emulation.setDeviceMetricsOverride', {
        width,
        height,
        deviceScaleFactor: scale,
        scale,
        mobile: false,
        dontSetVisibleSize: true,
      }),
    ])
  }

  async show(view: PageView): Promise<void> {
    const before = this.#view
    this.#view = view
    if (view.width !== before.width || view.height !== before.height || view.scale !== before.scale) {
      await this.resize()
    }
    if (view.shown !== before.shown) this.#refresh()
  }

  /** The window has drawn a frame, and the browser may send another. */
  async drawn(cast: number): Promise<void> {
    this.#waiting--
    await this.#session.send('Page.screencastFrameAck', { sessionId: cast })
    // The last change may be among those without a frame.
    if (this.#waiting <= 0 && this.#missed) this.#refresh()
  }

  /** Frames that start anew begin with the page as it is now. */
  #refresh(): void {
    this.#missed = false
    this.#frames = this.#frames
      .then(async () => {
        await this.#session.send('Page.stopScreencast')
        if (!this.shown) return
        await onceActive(() =>
          this.#session.send('Page.startScreencast', { format: 'jpeg', quality: QUALITY }),
        )
      })
      .catch(ignoreClosed)
  }
}
