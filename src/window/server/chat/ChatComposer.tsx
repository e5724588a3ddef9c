/*
 * Handles writing a chat message, from the draft to the sent text. Typing, picking a completion
 * and shared text all change one draft per channel, which holds the text and the picks made in it.
 * Submitting first gives the text to the chat commands; what is left as a message has its picks
 * linked and goes to `onSend`. The draft is cleared only after that says the message arrived, so a
 * failed one can be sent again.
 */
import { useEffect, useState } from 'react'
import type { PrSummary } from '../../../shared/channels/github'
import type { OfficeState } from '../../app/state/officeState'
import { useView } from '../../app/view'
import { CompletedTextArea, useCompletedBox } from '../../chat/composer/CompletedBox'
import { CompletionList } from '../../chat/composer/CompletionList'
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

/**
 * `isInCode` splits the text before the caret at these: one fence gives two parts, an even number,
 * so the block is open and Enter doesn't send. Two fences give three parts, and Enter sends again.
 */
const FENCE = '```'

/** Where the person writes to their team. */
export const ChatComposer = (props: ChatComposerProps) => {
  const { channelId, office, teammates, pullRequests, error, placeholder, startsFocused, onSend } = props
  const view = useView()
  const [draft, setDraft] = useChatDraft(channelId)
  const [problem, setProblem] = useState<string>()
  const [sending, setSending] = useState(false)
  const { text } = draft
  const box = useCompletedBox(text)
  const { ref: field, caret } = box

  const { agents, board: cards, notes } = office
  // With the box closed there is no menu, and so no entries, and `pick` does nothing.
  const menu = box.isClosed
    ? undefined
    : completionsAt(text, caret, { view, teammates, agents, cards, pullRequests, notes })
  const entries = menu?.entries ?? []
  // For changes that don't come from typing: they go through the box, which also takes the place
  // for the caret, if one is given.
  const write = (change: (draft: ChatDraft) => ChatDraft, at?: number): void =>
    box.write(() => setDraft(change), at)

  useEffect(() => {
    if (startsFocused) field.current?.focus({ preventScroll: true })
  }, [startsFocused, field])
  // Shared text goes on a line of its own below what is there: "Hi " and "X" become "Hi", a line
  // break and "X".
  useShared(shared =>
    write(({ text: before, picked }) => ({
      text: before ? `${before.trimEnd()}\n${shared}` : shared,
      picked,
    })),
  )

  /** Puts an empty code block at a place, or one around the words after it, with the caret inside. */
  const insertCode = (start: number, end: number): void => {
    // For "Look /code" with start 5 and end 10, `before` is "Look" and the opening is "Look", a
    // line break, the fence and another break: 9 characters. Nothing follows, so the caret stands
    // at 9, on the empty line inside the block.
    const before = text.slice(0, start).trimEnd()
    const opening = `${before && `${before}\n`}${FENCE}\n`
    const inside = text.slice(end).trim()
    write(({ picked }) => ({ text: `${opening}${inside}\n${FENCE}`, picked }), opening.length + inside.length)
  }

  const pick = ({ key, text: words, md, agentId, userId }: ChatCompletion): void => {
    if (!menu) return
    if (key === '/code') return insertCode(menu.start, caret)
    // An entry with `md` is finished, so it gets a space behind it and is remembered for linking.
    // One without is only text to go on typing from.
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
    // Matches "/code" alone or before white space, but not "/codex". The words after it end up
    // inside the block, and nothing is sent.
    if (/^\/code(?!\S)/.test(written)) return insertCode(0, text.indexOf('/code') + '/code'.length)
    setProblem(undefined)
    setSending(true)
    /** What was written meanwhile stays. */
    const replace = (sent: string, by: string): void =>
      setDraft(now => {
        // The person can type on while a message is on its way. If "Hello" was sent and the draft
        // now reads "Hello you", " you" remains; a draft that no longer begins with the sent text
        // is kept whole.
        const rest = now.text.startsWith(sent) ? now.text.slice(sent.length) : now.text
        // The picks belong to the text, so they go once no text is left.
        return { text: by + rest, picked: by || rest ? now.picked : [] }
      })
    // No result means an ordinary message. A problem stops here and leaves the draft as it was.
    const result = await runChatCommand(written, props, draft.picked)
    if (result && 'problem' in result) setProblem(result.problem)
    else {
      // A command has done its work: from now on only its message is left to send.
      if (result) replace(text, result.message)
      const message = result?.message ?? written
      const { body, agentIds } = linked(message, draft.picked)
      // Compares with what the draft holds: the command's message if it was put there, otherwise
      // the untrimmed `text`. The trimmed one wouldn't match a draft that begins with a space.
      if (await onSend(body, agentIds)) replace(result ? message : text, '')
    }
    setSending(false)
  }

  // The composer's own problem goes before the one from the chat around it. Both are hidden while
  // completions are listed.
  const said = problem ?? error
  return (
    <MessageForm
      problem={entries.length ? undefined : said}
      mayNotSend={!text.trim() || sending}
      onSubmit={() => void submit()}
      above={entries.length > 0 && <CompletionList {...{ box, entries }} onPick={pick} />}
      below={<Tips isSending={sending} />}
    >
      <CompletedTextArea
        {...{ box, text, entries, placeholder }}
        label={placeholder}
        onText={typed => setDraft(({ picked }) => ({ text: typed, picked: typed ? picked : [] }))}
        onPick={pick}
        onEnter={isInCode(text.slice(0, caret)) ? undefined : () => void submit()}
      />
    </MessageForm>
  )
}

/** Whether a place stands behind an opened code block. */
const isInCode = (before: string): boolean => before.split(FENCE).length % 2 === 0

/**
 * The first of each pair is also the React key, so no two may be the same.
 */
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
