import type { KeyboardEvent } from 'react'
import { useEffect, useId, useRef, useState } from 'react'
import { flushSync } from 'react-dom'
import type { PrSummary } from '../../../shared/channels/github'
import type { OfficeState } from '../../app/state/officeState'
import { useView } from '../../app/view'
import { CompletionList, optionId } from '../../chat/composer/CompletionList'
import { Kbd } from '../../ui/signs/Kbd'
import type { ChatDraft } from './chatDrafts'
import { useChatDraft } from './chatDrafts'
import type { ChatCompletion } from './completions'
import { completionsAt, linked } from './completions'
import { MessageForm } from './MessageForm'
import { useShared } from './pendingShare'
import type { CommandPlace } from './runChatCommand'
import { runChatCommand } from './runChatCommand'

type ChatComposerProps = CommandPlace & {
  readonly channelId: string
  readonly office: OfficeState
  /** The project's recent ones. */
  readonly pullRequests: readonly PrSummary[]
  /** What went wrong in the chat around it. */
  readonly error: string | undefined
  readonly placeholder: string
  /** The person has just opened the channel, and may write at once. */
  readonly startsFocused: boolean
  /** Says whether the message is there. */
  readonly onSend: (body: string, agentIds: readonly string[]) => Promise<boolean>
}

const FENCE = '```'

/** Where the person writes to their team. */
export const ChatComposer = (props: ChatComposerProps) => {
  const { channelId, office, teammates, pullRequests, error, placeholder, startsFocused, onSend } = props
  const view = useView()
  const listId = useId()
  const box = useRef<HTMLTextAreaElement>(null)
  const [draft, setDraft] = useChatDraft(channelId)
  const [caret, setCaret] = useState(0)
  const [closedAt, setClosedAt] = useState<string>()
  const [highlighted, setHighlighted] = useState({ text: '', index: 0 })
  const [problem, setProblem] = useState<string>()
  const [sending, setSending] = useState(false)
  const { text } = draft

  const { agents, board: cards, notes } = office
  const menu =
    closedAt === text
      ? undefined
      : completionsAt(text, caret, { view, teammates, agents, cards, pullRequests, notes })
  const entries = menu?.entries ?? []
  const index = highlighted.text === text ? Math.min(highlighted.index, entries.length - 1) : 0
  const highlight = (next: number): void => setHighlighted({ text, index: next })

  /** Goes on writing at that place. */
  const write = (change: (draft: ChatDraft) => ChatDraft, at?: number): void => {
    flushSync(() => setDraft(change))
    box.current?.focus({ preventScroll: true })
    const place = at ?? box.current?.value.length ?? 0
    box.current?.setSelectionRange(place, place)
    setCaret(place)
  }

  useEffect(() => {
    if (startsFocused) box.current?.focus({ preventScroll: true })
  }, [startsFocused])
  useShared(shared =>
    write(({ text: before, picked }) => ({
      text: before ? `${before.trimEnd()}\n${shared}` : shared,
      picked,
    })),
  )

  /** Puts an empty code block at a place, or one around the words after it, with the caret inside. */
  const insertCode = (start: number, end: number): void => {
    const before = text.slice(0, start).trimEnd()
    const opening = `${before && `${before}\n`}${FENCE}\n`
    const inside = text.slice(end).trim()
    write(({ picked }) => ({ text: `${opening}${inside}\n${FENCE}`, picked }), opening.length + inside.length)
  }

  const pick = ({ key, text: words, md, agentId, userId }: ChatCompletion): void => {
    if (!menu) return
    if (key === '/code') return insertCode(menu.start, caret)
    const inserted = md ? `${words} ` : words
    write(
      ({ picked }) => ({
        text: text.slice(0, menu.start) + inserted + text.slice(caret),
        picked: md
          ? [...picked, { text: words, md, ...(agentId && { agentId }), ...(userId && { userId }) }]
          : picked,
      }),
      menu.start + inserted.length,
    )
  }

  const submit = async (): Promise<void> => {
    const written = text.trim()
    if (!written || sending) return
    if (/^\/code(?!\S)/.test(written)) return insertCode(0, text.indexOf('/code') + '/code'.length)
    setProblem(undefined)
    setSending(true)
    /** What was written meanwhile stays. */
    const replace = (sent: string, by: string): void =>
      setDraft(now => {
        const rest = now.text.startsWith(sent) ? now.text.slice(sent.length) : now.text
        return { text: by + rest, picked: by || rest ? now.picked : [] }
      })
    const result = await runChatCommand(written, props, draft.picked)
    if (result && 'problem' in result) setProblem(result.problem)
    else {
      // A command has done its work: from now on only its message is left to send.
      if (result) replace(text, result.message)
      const message = result?.message ?? written
      const { body, agentIds } = linked(message, draft.picked)
      if (await onSend(body, agentIds)) replace(result ? message : text, '')
    }
    setSending(false)
  }

  const pressKey = (press: KeyboardEvent): void => {
    if (press.nativeEvent.isComposing) return
    const entry = entries[index]
    const isEnter = press.key === 'Enter' && !press.shiftKey
    if (entry && press.key === 'ArrowDown') highlight((index + 1) % entries.length)
    else if (entry && press.key === 'ArrowUp') highlight((index || entries.length) - 1)
    else if (entry && (press.key === 'Tab' || isEnter)) pick(entry)
    else if (entry && press.key === 'Escape') setClosedAt(text)
    else if (isEnter && !isInCode(text.slice(0, caret))) void submit()
    else return
    press.preventDefault()
  }

  const said = problem ?? error
  return (
    <MessageForm
      problem={entries.length ? undefined : said}
      mayNotSend={!text.trim() || sending}
      onSubmit={() => void submit()}
      above={
        entries.length > 0 && <CompletionList {...{ entries, index, highlight }} id={listId} onPick={pick} />
      }
      below={<Tips isSending={sending} />}
    >
      <textarea
        ref={box}
        rows={1}
        value={text}
        placeholder={placeholder}
        aria-label={placeholder}
        aria-autocomplete="list"
        aria-controls={entries.length ? listId : undefined}
        aria-activedescendant={entries.length ? optionId(listId, index) : undefined}
        onChange={({ target }) => {
          setDraft(({ picked }) => ({ text: target.value, picked: target.value ? picked : [] }))
          setCaret(target.selectionStart)
          setClosedAt(undefined)
        }}
        onSelect={({ currentTarget }) => setCaret(currentTarget.selectionStart)}
        onBlur={() => setClosedAt(text)}
        onFocus={() => setClosedAt(undefined)}
        onKeyDown={pressKey}
      />
    </MessageForm>
  )
}

/** Whether a place stands behind an opened code block. */
const isInCode = (before: string): boolean => before.split(FENCE).length % 2 === 0

const TIPS = [
  ['@', 'mention'],
  ['#', 'card, note or PR'],
  ['/', 'commands'],
  [FENCE, 'code'],
] as const

const Tips = ({ isSending }: { readonly isSending: boolean }) => (
  <p className="chat-tips">
    {TIPS.map(([key, what]) => (
      <span key={key}>
        <Kbd keys={[key]} /> {what}
      </span>
    ))}
    {isSending && (
      <span className="chat-sending" aria-live="polite">
        Sending…
      </span>
    )}
  </p>
)
