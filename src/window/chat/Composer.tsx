/*
 * Holds the text being written, and sends it on Enter or through the form. Each edit goes to local
 * state for drawing and to the shared drafts map, so unsent words survive an unmount.
 */
import { useState, type KeyboardEvent } from 'react'
import type { OfficeAction } from '../../shared/actions'
import type { AgentInfo } from '../../shared/agents'
import { SendButton } from '../ui/SendButton'

type ComposerProps = {
  readonly agent: AgentInfo
  readonly act: (action: OfficeAction) => void
  readonly chatKey: string
  /** Unsent text by chat, which outlives the composer. */
  readonly drafts: Map<string, string>
}

/** Where the person writes to the agent. */
export const Composer = ({ agent, act, chatKey, drafts }: ComposerProps) => {
  // Drafts are read at mount alone, so a new chatKey shows its draft only in a freshly mounted
  // composer.
  const [text, setText] = useState(() => drafts.get(chatKey) ?? '')
  const empty = !text.trim()

  const change = (next: string): void => {
    setText(next)
    if (next) drafts.set(chatKey, next)
    else drafts.delete(chatKey)
  }
  const submit = (): void => {
    // Enter gets here even when the button is disabled.
    if (empty) return
    act({ type: 'send', agentId: agent.id, text })
    change('')
  }
  const pressKey = (press: KeyboardEvent): void => {
    // Shift+Enter makes a new line, and an Enter during composition belongs to the input method.
    if (press.key !== 'Enter' || press.shiftKey || press.nativeEvent.isComposing) return
    press.preventDefault()
    submit()
  }

  return (
    <form
      className="composer"
      onSubmit={event => {
        event.preventDefault()
        submit()
      }}
    >
      <textarea
        rows={1}
        value={text}
        placeholder={`Message ${agent.name}`}
        aria-label={`Message ${agent.name}`}
        onChange={event => change(event.target.value)}
        onKeyDown={pressKey}
      />
      <SendButton
        stop={agent.status !== 'idle' && empty}
        disabled={empty}
        onStop={() => act({ type: 'stop', agentId: agent.id })}
      />
    </form>
  )
}
