/**
 * What the window and the desktop shell tell each other about the pages of other sites that the window shows.
 * The pages run elsewhere: the window gets pictures of them and passes on what the person does.
 */

export type PageRequests = {
  /**
   * Opens a page in a project's browser session and gives its id. Without an address it is blank. The user agent
   * is the window's own, for the pages to be served as in any browser.
   */
  'desktop:open-page': (partition: string, address: string | undefined, userAgent: string) => string
}

export type PageOneWays = {
  'desktop:to-page': (id: string, command: PageCommand) => void
  /** The window begins anew and knows nothing of the pages it had opened. */
  'desktop:close-pages': () => void
}

export type PageEvents = {
  'desktop:from-page': (id: string, news: PageNews) => void
}

export type PageCommand =
  | { readonly type: 'load'; readonly address: string }
  | { readonly type: 'back' | 'forward' | 'reload' | 'stop' | 'close' }
  | ({ readonly type: 'view' } & PageView)
  /** A frame was drawn, or couldn't be. The page sends few frames ahead of this. */
  | { readonly type: 'drawn'; readonly cast: number }
  | { readonly type: 'answer'; readonly accept: boolean; readonly text?: string }
  | PageInput

/** How the window shows a page. One that isn't shown sends no frames and sleeps. */
export type PageView = {
  readonly shown: boolean
  /** In the page's own pixels. */
  readonly width: number
  readonly height: number
  /** The screen's pixels for each of them. */
  readonly scale: number
}

export type PageInput =
  | {
      readonly type: 'mouse'
      readonly action: 'press' | 'release' | 'move'
      readonly x: number
      readonly y: number
      /** As in the browser's own events: the button that changed, and a bit for each that is down. */
      readonly button: number
      readonly buttons: number
      readonly clicks: number
      readonly held: HeldKeys
    }
  | {
      readonly type: 'wheel'
      readonly x: number
      readonly y: number
      readonly deltaX: number
      readonly deltaY: number
      readonly held: HeldKeys
    }
  | {
      readonly type: 'key'
      readonly down: boolean
      readonly key: string
      readonly code: string
      readonly keyCode: number
      readonly location: number
      readonly repeat: boolean
      /** What it types, if anything. */
      readonly text?: string
      readonly held: HeldKeys
    }
  /** Text that an input method is still composing, and text that came without a key. */
  | { readonly type: 'compose' | 'insert'; readonly text: string }
  | { readonly type: 'paste'; readonly copied: Copied }

export type HeldKeys = {
  readonly alt: boolean
  readonly ctrl: boolean
  readonly meta: boolean
  readonly shift: boolean
}

/** What was copied, as plain text and as HTML. */
export type Copied = { readonly text: string; readonly html?: string }

export type PageNews =
  /** A page's document is there, with the scripts that belong to it. */
  | { readonly type: 'ready' }
  | ({ readonly type: 'state' } & PageState)
  /** A picture of the whole page as JPEG, to be answered by "drawn". */
  | { readonly type: 'frame'; readonly image: Uint8Array<ArrayBuffer>; readonly cast: number }
  /** One of the browser's cursor names. */
  | { readonly type: 'cursor'; readonly cursor: string }
  | { readonly type: 'copied'; readonly copied: Copied }
  /** The page waits for an answer, or no longer does. */
  | { readonly type: 'question'; readonly question: PageQuestion | undefined }
  /** It ended by itself. */
  | { readonly type: 'closed' }

export type PageState = {
  readonly address: string
  readonly title: string
  readonly loading: boolean
  readonly canGoBack: boolean
  readonly canGoForward: boolean
}

export type PageQuestion = {
  /** What a script of the page asks, or "send": whether the page may send something to the site in `message`. */
  readonly kind: 'alert' | 'confirm' | 'prompt' | 'send'
  readonly message: string
  /** The answer that a prompt suggests. */
  readonly suggestion: string
}
