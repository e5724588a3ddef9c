import type { RefObject } from 'react'
import { useEffectEvent, useLayoutEffect, useRef, useState } from 'react'
import type { Drawn } from './chatScroll'
import { ChatScroll } from './chatScroll'

type Scrolled = Drawn & {
  readonly chatKey: string
  /** Where each chat was left. */
  readonly scrolls: Map<string, number>
  readonly onLoadOlder: () => void
}

type ChatScrolling = {
  readonly list: RefObject<HTMLDivElement | null>
  /** The contents of the list. */
  readonly column: RefObject<HTMLDivElement | null>
  /** What floats over the end of the list. */
  readonly dock: RefObject<HTMLDivElement | null>
  /** The end is out of sight. */
  readonly away: boolean
  readonly scroll: RefObject<ChatScroll | null>
}

/** Keeps a chat's list at the right place. The dock's height is published as `--composer-h` around the list. */
export const useChatScroll = ({
  chatKey,
  scrolls,
  messages,
  busy,
  hasOlder,
  onLoadOlder,
}: Scrolled): ChatScrolling => {
  const list = useRef<HTMLDivElement>(null)
  const column = useRef<HTMLDivElement>(null)
  const dock = useRef<HTMLDivElement>(null)
  const scroll = useRef<ChatScroll>(null)
  const [away, setAway] = useState(false)
  const loadOlder = useEffectEvent(onLoadOlder)

  useLayoutEffect(() => {
    if (!list.current || !column.current || !dock.current) return undefined
    const floating = dock.current
    const around = list.current.parentElement
    const publishHeight = (): void => {
      around?.style.setProperty('--composer-h', `${floating.offsetHeight}px`)
    }
    publishHeight()
    const opened = new ChatScroll(list.current, scrolls.get(chatKey), {
      onAway: setAway,
      onLoadOlder: () => loadOlder(),
    })
    scroll.current = opened
    const sizes = new ResizeObserver(() => opened.resized())
    sizes.observe(column.current)
    // The window gets lower, or something takes its room above the page.
    sizes.observe(list.current)
    const composer = new ResizeObserver(() => {
      publishHeight()
      opened.resized()
    })
    composer.observe(floating)
    return () => {
      sizes.disconnect()
      composer.disconnect()
      scrolls.set(chatKey, opened.close())
    }
  }, [chatKey, scrolls])

  useLayoutEffect(() => scroll.current?.draw({ messages, busy, hasOlder }), [messages, busy, hasOlder])

  return { list, column, dock, away, scroll }
}
