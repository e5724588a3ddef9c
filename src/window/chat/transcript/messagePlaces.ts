/** Finds messages on screen, by the marks that every quotable message carries. */
import { flushSync } from 'react-dom'

/** What marks an element as a message, for replies and jumps to it. */
export const messageMarks = (
  id: string,
  author?: string,
): Readonly<Record<`data-${string}`, string | undefined>> => ({
  'data-msg': id,
  'data-author': author,
})

/** The message that an element stands in. */
export const messageAround = (node: Node | null): HTMLElement | null => {
  const element = node instanceof Element ? node : node?.parentElement
  return element?.closest<HTMLElement>('[data-msg]') ?? null
}

const findMessage = (id: string): HTMLElement | null =>
  document.querySelector<HTMLElement>(`[data-msg="${CSS.escape(id)}"]`)

/** Draws the part of a chat that holds a message. A long chat leaves out what is far from view. */
type Reveal = (messageId: string) => void

const transcripts = new Set<Reveal>()

export const addTranscript = (reveal: Reveal): (() => void) => {
  transcripts.add(reveal)
  return () => transcripts.delete(reveal)
}

const FLASH_MS = 1600
const flashes = new WeakMap<HTMLElement, ReturnType<typeof setTimeout>>()

/** Brings a message to the middle of the view and flashes it. One that isn't loaded stays where it is. */
export const goToMessage = (id: string): void => {
  if (!findMessage(id)) flushSync(() => transcripts.forEach(reveal => reveal(id)))
  const message = findMessage(id)
  if (!message) return
  message.scrollIntoView({ block: 'center' })
  clearTimeout(flashes.get(message))
  message.classList.remove('msg-flash')
  message.getBoundingClientRect() // or a flash under way would go on instead of starting again
  message.classList.add('msg-flash')
  flashes.set(
    message,
    setTimeout(() => message.classList.remove('msg-flash'), FLASH_MS),
  )
}
