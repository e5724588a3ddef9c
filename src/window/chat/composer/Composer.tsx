import type { ClipboardEvent, ReactNode, Ref } from 'react'
import { useEffect, useEffectEvent, useImperativeHandle, useState } from 'react'
import type { AgentInfo } from '../../../shared/agents/agents'
import type { Upload } from '../../../shared/chat/chat'
import { useView } from '../../app/view'
import { FileButton } from '../../ui/buttons/FileButton'
import { errorText } from '../../ui/format'
import { SendButton } from '../../ui/buttons/SendButton'
import { ComposerFiles } from './ComposerFiles'
import { readUpload, useAttachments } from './attachments'
import type { ChatProps } from '../Chat'
import { CompletedTextArea, useCompletedBox } from './CompletedBox'
import { CompletionList } from './CompletionList'
import type { Completion } from './completions'
import { Notice, TeamOffer } from './ComposerNotices'
import { useDraft } from './drafts'
import { takeFocusWish } from './focusWish'
import { commandInMessage } from './localCommands'
import { ReplyChip } from '../Reply'
import type { ReplyRef } from '../../../shared/chat/reply'
import { withReply } from '../../../shared/chat/reply'
import { runCommand } from './runCommand'
import { useCompletions } from './useCompletions'
import './Composer.css'

type ComposerProps = Pick<
  ChatProps,
  'agent' | 'act' | 'projectId' | 'chatKey' | 'drafts' | 'onUnsentChange' | 'onShowPane' | 'onSettings'
> & {
  readonly ref: Ref<ComposerHandle>
  /** All agents of the project. */
  readonly agents: readonly AgentInfo[]
  readonly busy: boolean
  /** A start screen asks what to work on. */
  readonly starting: boolean
  /** The lead could look for specialists now. */
  readonly offersTeam: boolean
  /** The person's newest message in the chat. */
  readonly newestId: string | undefined
  /** Asks whether the chat and the agent's work may go. */
  readonly mayClear: () => Promise<boolean>
  /** A message is about to go. */
  readonly onSend: () => void
}

/** What the rest of the chat does with the composer. */
export type ComposerHandle = {
  readonly focus: () => void
  /** Puts a line into the box, to be changed or sent. */
  readonly suggest: (line: string) => void
  /** The next message answers this. */
  readonly reply: (to: ReplyRef) => void
  readonly addFiles: (files: readonly File[]) => void
}

/** Where the person writes to the agent. */
export const Composer = (props: ComposerProps) => {
  const { ref, agent, agents, act, projectId, chatKey, drafts, busy, newestId } = props
  const view = useView()
  const text = useDraft(drafts, chatKey)
  const box = useCompletedBox(text)
  const { ref: field } = box
  const { entries, token } = useCompletions({ text, box, projectId, agent, agents })
  const { files, error, setError, addFiles, removeFiles } = useAttachments()
  const [replyTo, setReplyTo] = useState<ReplyRef>()
  const [hint, setHint] = useState<ReactNode>()
  const [offerDismissed, setOfferDismissed] = useState(false)
  const [reading, setReading] = useState(false)
  const [suggested, setSuggested] = useState({ typed: '', whole: '' })
  const empty = !text.trim() && !files.length

  const write = (next: string, at?: number): void => box.write(() => drafts.set(chatKey, next), at)
  /** Below what the person has typed. Another suggestion takes the place of the last. */
  const suggest = (line: string): void => {
    const typed = text === suggested.whole ? suggested.typed : text.trimEnd()
    const whole = typed ? `${typed}\n${line}` : line
    setSuggested({ typed, whole })
    write(whole)
  }
  useImperativeHandle(ref, () => ({
    focus: box.focus,
    suggest,
    reply: to => {
      setReplyTo(to)
      box.focus()
    },
    addFiles,
  }))

  const tellUnsent = useEffectEvent(props.onUnsentChange)
  useEffect(() => {
    tellUnsent(!empty)
    return () => tellUnsent(false)
  }, [empty])
  useEffect(() => {
    if (takeFocusWish(projectId)) field.current?.focus()
  }, [projectId, field])
  useEffect(() => {
    // The person goes on after a text that was there before. The browser would begin in front of it.
    const end = field.current?.value.length ?? 0
    field.current?.setSelectionRange(end, end)
  }, [field])
  useEffect(() => drafts.showing(chatKey, newestId), [drafts, chatKey, newestId])

  const run = (line: string): boolean =>
    runCommand(line, {
      agent,
      view,
      act,
      onShowPane: props.onShowPane,
      onSettings: props.onSettings,
      onHint: setHint,
      mayClear: props.mayClear,
    })

  /** Whatever the person wrote, attached or picked since then stays. */
  const deliver = (uploads: readonly Upload[]): void => {
    const quoted = withReply(replyTo, text)
    act({ type: 'send', agentId: agent.id, text: quoted, ...(uploads.length > 0 && { uploads }) })
    drafts.send(chatKey, text, newestId)
    removeFiles(files)
    setReplyTo(now => (now === replyTo ? undefined : now))
  }

  const submit = async (): Promise<void> => {
    if (empty || reading) return
    setError(undefined)
    const line = text.trim()
    const command = files.length ? undefined : commandInMessage(line)
    if (command)
      return setHint(
        `/${command} has no use for the words after it. Send it without them, or begin with another word.`,
      )
    if (line.startsWith('/') && !files.length && run(line)) return drafts.set(chatKey, '')
    setHint(undefined)
    props.onSend()
    if (!files.length) return deliver([])
    setReading(true)
    try {
      deliver(await Promise.all(files.map(readUpload)))
    } catch (problem) {
      setError(`Couldn't read a file: ${errorText(problem)}`)
    }
    setReading(false)
  }

  const pick = ({ insert, runOnPick }: Completion, mayRun: boolean): void => {
    if (!token) return
    if (mayRun && runOnPick) {
      // It may have been typed in front of a message that isn't sent yet.
      drafts.set(chatKey, text.slice(token.end).trimStart())
      if (!run(insert)) act({ type: 'send', agentId: agent.id, text: insert })
      return
    }
    const { start, end } = token
    write(text.slice(0, start) + insert + text.slice(end), start + insert.length)
  }

  const paste = (event: ClipboardEvent): void => {
    const { files, types } = event.clipboardData
    // Office programs add a picture of the cells or words that were copied.
    const isText = types.includes('text/plain') && types.includes('text/html')
    if (!files.length || isText) return
    event.preventDefault()
    addFiles([...files])
  }

  const completing = entries.length > 0
  const offers = props.offersTeam && !offerDismissed && !completing
  const name = `Message ${agent.name}`
  return (
    <form
      className="composer"
      data-tour="composer"
      onSubmit={event => {
        event.preventDefault()
        void submit()
      }}
    >
      {completing && <CompletionList {...{ box, entries }} onPick={entry => pick(entry, true)} />}
      {offers && (
        <TeamOffer
          onAccept={() => act({ type: 'recommend_team', agentId: agent.id })}
          onDismiss={() => setOfferDismissed(true)}
        />
      )}
      {hint && !completing && <Notice onDismiss={() => setHint(undefined)}>{hint}</Notice>}
      {replyTo && (
        <div className="composer-reply">
          <ReplyChip to={replyTo} onClear={() => setReplyTo(undefined)} />
        </div>
      )}
      <ComposerFiles files={files} error={error} onRemove={file => removeFiles([file])} />
      <div className="composer-row">
        <FileButton icon="plus" label="Attach files" onFiles={addFiles} />
        <CompletedTextArea
          {...{ box, text, entries }}
          label={name}
          placeholder={props.starting && view === 'developer' ? 'What should we work on?' : name}
          tip={
            view === 'simple'
              ? 'Type @ to mention someone on your team'
              : 'Type / for commands, @ to mention an agent or file'
          }
          onText={typed => drafts.set(chatKey, typed)}
          onPick={(entry, key) => pick(entry, key === 'Enter')}
          onEnter={() => void submit()}
          onPaste={paste}
        />
        <SendButton
          stop={busy && empty}
          disabled={empty || reading}
          onStop={() => {
            act({ type: 'stop', agentId: agent.id })
            // The button will be gone. Whoever stops an agent mostly tells it something next.
            box.focus()
          }}
        />
      </div>
    </form>
  )
}
