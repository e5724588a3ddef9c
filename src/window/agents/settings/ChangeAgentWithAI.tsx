/*
 * Asks for a change in words, sends it with the current instructions to be rewritten, and shows
 * the result as a diff to accept or discard. The panel moves from asking to proposing as soon as a
 * rewrite is held. The proposal is worked out again on each render from the text now in the field,
 * so the diff and what Accept saves both include later typing. Failures show under the panel,
 * which stays open.
 */
import type { KeyboardEvent } from 'react'
import { useState } from 'react'
import { api } from '../../app/state/api'
import { LineDiff } from '../../board/diffs/LineDiff'
import { useAttempt } from '../../settings/useAttempt'
import { Button } from '../../ui/buttons/Button'
import { focusOn } from '../../ui/focusOn'
import { Icon } from '../../ui/signs/Icon'
import { TextField } from '../../ui/fields/TextField'
import { withChangedLines } from './updateAgent'

type ChangeAgentWithAIProps = {
  readonly projectId: string
  readonly agentId: string
  /** As they read in the field now. */
  readonly instructions: string
  /** Saves the text to the agent's file. */
  readonly onAccept: (instructions: string) => Promise<void>
}

/** Has a model change an agent's instructions as told. Nothing is saved before the person has seen the change. */
export const ChangeAgentWithAI = (props: ChangeAgentWithAIProps) => {
  // Closing unmounts Asking, and the typed request and any proposal go with it; opening again
  // starts blank.
  const [open, setOpen] = useState(false)
  return open ? (
    <Asking {...props} onClose={() => setOpen(false)} />
  ) : (
    <div>
      <Button size="small" icon="spark" onClick={() => setOpen(true)}>
        Change with AI…
      </Button>
    </div>
  )
}

/**
 * `before` is the text that was sent and `after` the answer to it. Their difference is what gets
 * carried over: with before a, b, c and after a, b, C, a field that now reads A, b, c is proposed
 * as A, b, C.
 */
type Rewrite = { readonly before: string; readonly after: string }

const Asking = ({
  projectId,
  agentId,
  instructions,
  onAccept,
  onClose,
}: ChangeAgentWithAIProps & { readonly onClose: () => void }) => {
  const [change, setChange] = useState('')
  const [rewrite, setRewrite] = useState<Rewrite>()
  // The person may have gone on typing since they asked.
  const proposed = rewrite && withChangedLines(instructions, rewrite.before, rewrite.after)
  // `running` is the label of the step under way, which the empty request field shows as its
  // placeholder; `note` is what the last attempt left to say.
  const { running, note, attempt } = useAttempt()
  const busy = running !== undefined

  const send = (): void => {
    // Enter gets here without passing the Send button, so the button's disabled state is checked
    // again.
    if (busy || !change.trim()) return
    void attempt('Rewriting…', async () => {
      const after = await api.changeAgent(projectId, agentId, instructions, change)
      // Both lines use the `instructions` of the render that sent the request, even if the field
      // has changed since. A newer text as `before` would make the person's own typing look like
      // part of the rewrite.
      setRewrite({ before: instructions, after })
    })
  }
  const accept = (text: string): void =>
    void attempt('Saving…', async () => {
      // A failed save throws past onClose, so the proposal stays on screen and can be accepted
      // again.
      await onAccept(text)
      onClose()
    })
  const press = (key: KeyboardEvent): void => {
    // During composition Enter confirms the composed text and must not send it. Other keys go
    // through untouched.
    if (key.nativeEvent.isComposing || (key.key !== 'Enter' && key.key !== 'Escape')) return
    // Neither sends the form around it nor closes the dialog.
    key.preventDefault()
    key.stopPropagation()
    if (key.key === 'Enter') send()
    else onClose()
  }
  // The test is against undefined because a rewrite may leave an empty text, which is still a
  // proposal.
  return (
    <div className="agent-change">
      {proposed !== undefined ? (
        <>
          <p className="field-note">Proposed change. Accept saves it to the agent file.</p>
          <LineDiff a={instructions} b={proposed} />
          <div className="agent-change-answers">
            <Button disabled={busy} onClick={onClose}>
              Discard
            </Button>
            <Button kind="soft" busy={busy} onClick={() => accept(proposed)}>
              {busy ? 'Saving…' : 'Accept'}
            </Button>
          </div>
        </>
      ) : (
        <div className="agent-change-ask">
          <Icon name="spark" />
          <TextField
            ref={focusOn}
            aria-label="Describe a change to the instructions"
            placeholder={running ?? 'Describe a change, e.g. make it cite sources'}
            readOnly={busy}
            value={change}
            onChange={setChange}
            onKeyDown={press}
          />
          <Button busy={busy} disabled={!change.trim()} onClick={send}>
            Send
          </Button>
          <Button kind="quiet" onClick={onClose}>
            Cancel
          </Button>
        </div>
      )}
      {note && (
        <p className="field-note field-problem" role="alert">
          {note.text}
        </p>
      )}
    </div>
  )
}
