/**
 * The clipboard of a hidden browser. It is one of its own, apart from the system's, and only a page can reach it:
 * so one blank page of the shell reads what the visited pages copy and writes what the person pastes.
 */
import type { Session } from '../devtools'
import type { Copied } from '../../shared/channels/embeddedPages'

/** Nothing answers at this address but the shell. Only pages of secure sites may use a clipboard. */
export const CLIPBOARD_ORIGIN = 'https://clipboard.invalid'

export class HiddenClipboard {
  readonly #session: Session

  private constructor(session: Session) {
    this.#session = session
  }

  /**
   * Takes a blank page, whose browser lets `CLIPBOARD_ORIGIN` use the clipboard. `onCopy` hears what other pages
   * copy, also what they copied before.
   */
  static async open(session: Session, onCopy: (copied: Copied) => void): Promise<HiddenClipboard> {
    session.on('Fetch.requestPaused', ({ requestId }) => {
      const responseHeaders = [{ name: 'Content-Type', value: 'text/html' }]
      void session
        .send('Fetch.fulfillRequest', { requestId, responseCode: 200, responseHeaders })
        .catch(() => undefined) // The browser ended.
    })
    session.on('Runtime.bindingCalled', ({ payload }) => onCopy(JSON.parse(payload) as Copied))
    await Promise.all([
      session.send('Page.enable'),
      session.send('Fetch.enable'),
      // Only a page that has the focus may read and write.
      session.send('Emulation.setFocusEmulationEnabled', { enabled: true }),
    ])
    const loaded = new Promise(resolve => session.once('Page.loadEventFired', resolve))
    await session.send('Page.navigate', { url: CLIPBOARD_ORIGIN })
    await loaded
    await session.send('Runtime.addBinding', { name: 'tell' })
    await session.send('Runtime.evaluate', { expression: SCRIPT })
    return new HiddenClipboard(session)
  }

  async write(copied: Copied): Promise<void> {
    const expression = `write(${JSON.stringify(copied)})`
    await this.#session.send('Runtime.evaluate', { expression, awaitPromise: true })
  }
}

const SCRIPT = `
  let written

  const write = async ({ text, html }) => {
    written = text
    const item = new ClipboardItem({ 'text/plain': text, ...(html && { 'text/html': html }) })
    await navigator.clipboard.write([item])
  }

  const read = async () => {
    const [item] = await navigator.clipboard.read()
    const get = async type => (item?.types.includes(type) ? await (await item.getType(type)).text() : undefined)
    const copied = { text: (await get('text/plain')) ?? '', html: await get('text/html') }
    const own = copied.text === written
    written = undefined
    if (!own && (copied.text || copied.html)) tell(JSON.stringify(copied))
  }

  // What changes again while it is read is read again.
  const tellCopied = () => read().catch(() => undefined)
  navigator.clipboard.addEventListener('clipboardchange', tellCopied)
  void tellCopied()
`
