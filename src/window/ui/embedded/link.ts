import { messageOf } from '../../../shared/basics/messageOf'
import type { PageCommand, PageNews } from '../../../shared/channels/embeddedPages'
import { api } from '../../app/state/api'

/** What a page copies comes a while after the press that made it copy. */
const COPY_MS = 3000

/** The window's way to one embedded page. What is told before the page is open waits for it. */
export class PageLink {
  #id: string | undefined
  #early: PageCommand[] = []
  #pressedAt = -COPY_MS

  /** Whether what the page copies now is the person's doing, and not an agent's. */
  get mayCopy(): boolean {
    return performance.now() - this.#pressedAt < COPY_MS
  }

  readonly tell = (command: PageCommand): void => {
    const pressed = command.type === 'key' || (command.type === 'mouse' && command.action !== 'move')
    if (pressed) this.#pressedAt = performance.now()
    if (this.#id === undefined) this.#early.push(command)
    else api.embeddedPages.tell(this.#id, command)
  }

  /** Opens the page. Gives back what closes it. */
  open(
    partition: string,
    address: string | undefined,
    hear: (news: PageNews, id: string) => void,
    onFailure: (reason: string) => void,
  ): () => void {
    let closed = false
    const forget = api.embeddedPages.hear((id, news) => {
      if (id === this.#id) hear(news, id)
    })
    const opened = (id: string): void => {
      if (closed) return api.embeddedPages.tell(id, { type: 'close' })
      this.#id = id
      for (const command of this.#early.splice(0)) this.tell(command)
    }
    api.embeddedPages.open(partition, address).then(opened, (error: unknown) => onFailure(messageOf(error)))
    return () => {
      closed = true
      forget()
      if (this.#id !== undefined) this.tell({ type: 'close' })
      this.#id = undefined
      this.#early = []
    }
  }
}
