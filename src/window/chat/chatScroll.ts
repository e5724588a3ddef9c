/**
 * How a chat's list of messages scrolls. It follows what is new while the person is at its end, and leaves them
 * alone once they scroll up to read. It keeps in view what they unfold, and asks for older messages near the top.
 */

/** Closer to the end than this counts as at the end, in pixels. */
const AT_END_PX = 4
/** From here on the way back to the end is offered. */
const AWAY_PX = 120
const NEAR_TOP_PX = 200

/** For so long after a message was sent, only the person can move the list away from its end, in milliseconds. */
const FOLLOW_MS = 1500
const TOUCH_MS = 400
const REVEAL_MS = 1500
/** Without an answer, older messages are asked for again after this. */
const ASK_AGAIN_MS = 5000

/** The saved place of a list that was left at its end, however long it has grown since. */
const AT_END = Number.MAX_SAFE_INTEGER

const UNDRAWN_TOP = '.turn-group:first-child:empty'

/** What unfolds in the list carries this mark. Its own controls unfold it. */
const UNFOLDING = '[data-unfolds]'
const CONTROLS = 'button, summary, [role="button"]'

/** What the list shows. */
export type Drawn = {
  readonly messages: readonly { readonly id: string }[]
  /** The agent works. */
  readonly busy: boolean
  /** There are messages before the first. */
  readonly hasOlder: boolean
}

type Host = {
  /** The end is out of sight, or back in it. */
  readonly onAway: (away: boolean) => void
  /** Asks for the page before the first message. */
  readonly onLoadOlder: () => void
}

export class ChatScroll {
  readonly #list: HTMLElement
  readonly #host: Host
  readonly #end = new AbortController()
  #drawn: Drawn = { messages: [], busy: false, hasOlder: false }
  #pinned = true
  #last = { offset: 0, height: 0 }
  #sendingUntil = 0
  #touchedAt = 0
  #reveal: { readonly block: Element; readonly until: number } | undefined
  #asked: ReturnType<typeof setTimeout> | undefined
  /** The first message in view and where it stands, while older ones are on their way. */
  #reading: { readonly id: string | undefined; readonly top: number } | undefined
  /** That message after they have come, and how far down the contents it lies. They get their heights bit by bit. */
  #held: { readonly message: Element; readonly depth: number } | undefined

  /** Opens the list at the place it was left at, or at its end. */
  constructor(list: HTMLElement, place: number | undefined, host: Host) {
    this.#list = list
    this.#host = host
    const { signal } = this.#end
    const touched = (): void => {
      this.#touchedAt = Date.now()
    }
    list.addEventListener('scroll', () => this.#scrolled(), { passive: true, signal })
    list.addEventListener('touchstart', touched, { passive: true, signal })
    list.addEventListener('pointerdown', touched, { signal })
    list.addEventListener('keydown', touched, { signal })
    list.addEventListener('click', ({ target }) => this.#clicked(target), { capture: true, signal })
    list.addEventListener(
      'wheel',
      ({ deltaY }) => {
        touched()
        if (deltaY >= 0) return
        this.#pinned = false
        this.#askForOlder()
      },
      { passive: true, signal },
    )
    list.scrollTop = place ?? AT_END
    this.#note()
    this.#pinned = this.#gap < AT_END_PX
    host.onAway(this.#gap > AWAY_PX)
  }

  /** Stops, and gives the place to open the list at again. */
  close(): number {
    this.#end.abort()
    clearTimeout(this.#asked)
    return this.#pinned ? AT_END : this.#last.offset
  }

  /** The person sends something: they want to see it, and what comes back. */
  readonly follow = (): void => {
    this.#pinned = true
    this.#sendingUntil = Date.now() + FOLLOW_MS
    this.#toEnd()
  }

  /** Goes back to the end in one smooth move. */
  readonly toBottom = (): void => {
    this.#pinned = true
    this.#host.onAway(false)
    const calm = matchMedia('(prefers-reduced-motion: reduce)').matches
    this.#list.scrollTo({ top: this.#list.scrollHeight, behavior: calm ? 'instant' : 'smooth' })
  }

  /** The person goes to some message: nothing new may take them away from it. */
  readonly leaveEnd = (): void => {
    this.#pinned = false
    this.#sendingUntil = 0
  }

  /** The list shows something else now. */
  readonly draw = (drawn: Drawn): void => {
    const before = this.#drawn
    this.#drawn = drawn
    const oldFirst = before.messages[0]?.id
    const grewAbove =
      drawn.messages[0]?.id !== oldFirst && drawn.messages.some(message => message.id === oldFirst)
    if (grewAbove) this.#keepPlace()
    if (drawn.hasOlder !== before.hasOlder) this.#olderAnswered()
    const changed = drawn.messages.length !== before.messages.length || drawn.busy !== before.busy
    if (changed && this.#pinned && Date.now() < this.#sendingUntil) this.#toEnd()
  }

  /** The list or its contents changed their size, or what floats over their end did. */
  readonly resized = (): void => {
    this.#holdPlace()
    if (this.#pinned) return this.#toEnd()
    this.#note()
    this.#host.onAway(this.#gap > AWAY_PX)
    this.#showRevealed()
    this.#askForOlder()
  }

  /** How far the end is, in pixels. */
  get #gap(): number {
    const { scrollHeight, scrollTop, clientHeight } = this.#list
    return scrollHeight - scrollTop - clientHeight
  }

  #note(): void {
    this.#last = { offset: this.#list.scrollTop, height: this.#list.scrollHeight }
    if (this.#asked === undefined) return
    const { top } = this.#list.getBoundingClientRect()
    const first = this.#messages().find(message => message.getBoundingClientRect().bottom > top)
    this.#reading = first && { id: first.dataset.msg, top: first.getBoundingClientRect().top }
  }

  #toEnd(): void {
    this.#list.scrollTop = this.#list.scrollHeight
    this.#note()
  }

  /** Messages were put in front: what the person reads stays where it is. */
  #keepPlace(): void {
    const { id, top } = this.#reading ?? {}
    const height = this.#last.height
    this.#olderAnswered()
    if (this.#pinned) return this.#toEnd()
    const list = this.#list
    // The browser does the same by itself, but not at the very top, nor when the turn in view is drawn anew.
    list.style.overflowAnchor = 'none'
    const message = this.#messages().find(({ dataset }) => dataset.msg === id)
    const moved =
      message && top !== undefined ? message.getBoundingClientRect().top - top : list.scrollHeight - height
    list.scrollTop += moved
    this.#hold(message)
    this.#note()
    // A page of nothing but folded steps adds no height that could be scrolled.
    this.#askForOlder()
  }

  /** Without a message, keeping the place is the browser's work again. */
  #hold(message: Element | undefined): void {
    this.#held = message && { message, depth: this.#depthOf(message) }
    if (!message) this.#list.style.removeProperty('overflow-anchor')
  }

  /** Follows the held message for as long as it is in view. */
  #holdPlace(): void {
    if (!this.#held) return
    const { message, depth } = this.#held
    if (!message.isConnected || this.#pinned) return this.#hold(undefined)
    const moved = this.#depthOf(message) - depth
    if (Math.abs(moved) >= 1) this.#list.scrollTop += moved
    const [box, view] = [message.getBoundingClientRect(), this.#list.getBoundingClientRect()]
    this.#hold(box.bottom > view.top && box.top < view.bottom ? message : undefined)
  }

  #depthOf(message: Element): number {
    return message.getBoundingClientRect().top - this.#list.getBoundingClientRect().top + this.#list.scrollTop
  }

  #messages(): readonly HTMLElement[] {
    return [...this.#list.querySelectorAll<HTMLElement>('[data-msg]')]
  }

  #scrolled(): void {
    const before = this.#last
    this.#holdPlace()
    this.#note()
    // An offset also shrinks when the contents do.
    const up = this.#last.offset < before.offset && this.#last.height >= before.height
    const now = Date.now()
    const justSent = now < this.#sendingUntil && now - this.#touchedAt > TOUCH_MS
    if (this.#gap < AT_END_PX) this.#pinned = true
    else if (justSent && this.#pinned) this.#toEnd()
    else if (up) this.#pinned = false
    this.#host.onAway(!this.#pinned && this.#gap > AWAY_PX)
    this.#askForOlder()
  }

  #askForOlder(): void {
    const wanted = this.#drawn.hasOlder && this.#list.scrollTop < NEAR_TOP_PX
    // While an empty box still stands for the top, there is nothing whose place could be kept.
    if (!wanted || this.#asked !== undefined || this.#list.querySelector(UNDRAWN_TOP)) return
    this.#host.onLoadOlder()
    this.#asked = setTimeout(() => {
      this.#asked = undefined
    }, ASK_AGAIN_MS)
    this.#note()
  }

  #olderAnswered(): void {
    clearTimeout(this.#asked)
    this.#asked = undefined
    this.#reading = undefined
  }

  #clicked(target: EventTarget | null): void {
    this.#hold(undefined)
    const block = target instanceof Element ? target.closest(CONTROLS)?.closest(UNFOLDING) : undefined
    this.#reveal = block ? { block, until: Date.now() + REVEAL_MS } : undefined
  }

  /** Brings the end of what was just unfolded into view, as far as its beginning stays there. */
  #showRevealed(): void {
    if (!this.#reveal || Date.now() > this.#reveal.until || !this.#reveal.block.isConnected) return
    const view = this.#list.getBoundingClientRect()
    const block = this.#reveal.block.getBoundingClientRect()
    const covered = Number.parseFloat(getComputedStyle(this.#list).scrollPaddingBottom) || 0
    const down = Math.min(block.bottom - (view.bottom - covered), block.top - view.top - TOP_SPACE_PX)
    if (down > 0) this.#list.scrollTop += down
  }
}

/** What stays free above a block that is larger than the list. */
const TOP_SPACE_PX = 8
