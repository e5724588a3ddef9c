import type { RefObject } from 'react'
import { useContext, useEffect, useState } from 'react'
import { Button } from '../ui/buttons/Button'
import { messageAround } from './transcript/messagePlaces'
import type { ReplyRef } from '../../shared/chat/reply'
import { ReplyContext } from './Reply'
import './Reply.css'

type Selected = { readonly to: ReplyRef; readonly left: number; readonly top: number }

type SelectionReplyProps = {
  /** The transcript's scroll box: only words selected in it count. */
  readonly root: RefObject<HTMLElement | null>
}

/** Beside selected words of a chat: answers them, or asks what they mean. */
export const SelectionReply = ({ root }: SelectionReplyProps) => {
  const { reply, clarify } = useContext(ReplyContext)
  const [selected, setSelected] = useState<Selected>()

  useEffect(() => {
    const box = root.current
    if (!box) return undefined
    const read = (): void => setSelected(selectedIn(box))
    let timer: ReturnType<typeof setTimeout>
    // The browser settles the selection only after it has told of the key or the button.
    const readSoon = (): void => {
      clearTimeout(timer)
      timer = setTimeout(read)
    }
    window.addEventListener('mouseup', readSoon)
    window.addEventListener('keyup', readSoon)
    box.addEventListener('scroll', read, { passive: true })
    return () => {
      clearTimeout(timer)
      window.removeEventListener('mouseup', readSoon)
      window.removeEventListener('keyup', readSoon)
      box.removeEventListener('scroll', read)
    }
  }, [root])

  if (!selected || !reply) return null
  const answer = (how: (to: ReplyRef) => void) => (): void => {
    how(selected.to)
    getSelection()?.removeAllRanges()
    setSelected(undefined)
  }
  return (
    <div
      className="selection-reply"
      role="toolbar"
      tabIndex={-1}
      aria-label="Highlighted words"
      style={{ left: selected.left, top: selected.top }}
      onMouseDown={press => press.preventDefault() /* or the words would no longer be selected */}
    >
      <Button kind="quiet" size="small" icon="reply" onClick={answer(reply)}>
        Reply
      </Button>
      {clarify && (
        <Button kind="quiet" size="small" icon="question" tip="Ask what this means" onClick={answer(clarify)}>
          Explain
        </Button>
      )}
    </div>
  )
}

/** How wide the two buttons are, and how far above the words they stand, in pixels. */
const WIDTH = 184
const ABOVE = 34
const EDGE = 8

const selectedIn = (box: HTMLElement): Selected | undefined => {
  const selection = getSelection()
  if (!selection || selection.isCollapsed || !selection.rangeCount) return undefined
  const range = selection.getRangeAt(0)
  const text = selection.toString().trim()
  if (!text || !box.contains(range.commonAncestorContainer)) return undefined
  const words = range.getBoundingClientRect()
  const view = box.getBoundingClientRect()
  if (words.bottom < view.top || words.top > view.bottom) return undefined

  const message = messageAround(range.startContainer)
  return {
    to: { text, author: message?.dataset.author, messageId: message?.dataset.msg },
    left: Math.max(EDGE, Math.min(words.right - 28, innerWidth - WIDTH)),
    top: Math.max(EDGE, words.top - ABOVE),
  }
}
