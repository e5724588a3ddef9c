/*
 * Sends a text and a typed instruction to a model and hands the answer to the parent through
 * onText. The text belongs to the parent, so a rewrite, like an undo, shows only once the parent
 * passes it back in as text. The path runs from rewrite to the api call to take, which may still
 * refuse the answer. The replaced texts are held here in order, and go when the component does.
 */
import { useContext, useRef, useState } from 'react'
import { OfficeContext } from '../../app/officeContext'
import { api } from '../../app/state/api'
import { useStable } from '../../app/state/stable'
import { useAttempt } from '../../settings/useAttempt'
import { Button } from '../../ui/buttons/Button'
import { Icon } from '../../ui/signs/Icon'
import { TextField } from '../../ui/fields/TextField'
import './brief.css'

type ChangeWithAIProps = {
  readonly text: string
  readonly onText: (text: string) => void
  /** Gives the reason to refuse a rewritten text, if there is one. */
  readonly check?: ((text: string) => string | undefined) | undefined
}

/** Has a model rewrite a text as the person describes. Each rewrite can be taken back. */
export const ChangeWithAI = ({ text, onText, check }: ChangeWithAIProps) => {
  const { projectId } = useContext(OfficeContext)
  const input = useRef<HTMLInputElement>(null)
  const [instruction, setInstruction] = useState('')
  const [earlier, setEarlier] = useState<readonly string[]>([])
  const { running, note, attempt } = useAttempt()
  const canSend = !running && instruction.trim() !== ''

  // The person may have typed on meanwhile, or closed the editor.
  const take = useStable((rewritten: string): void => {
    // The ref is null once the component has unmounted, so an answer that arrives after that
    // changes nothing.
    if (!input.current) return
    const refusal = check?.(rewritten)
    // Thrown before anything is set, so a refused answer leaves the text, the instruction and the
    // undo steps as they were.
    if (refusal) throw new Error(refusal)
    // With earlier at [A] and text at B, a rewrite to C leaves [A, B]. Undo then gives B back and
    // leaves [A].
    setEarlier([...earlier, text])
    onText(rewritten)
    setInstruction('')
  })
  const rewrite = (): void => {
    // Enter and Send both come through here. Send only looks idle when there is no instruction, so
    // this check is what holds an empty one back.
    if (canSend)
      void attempt('Rewriting…', async () => take(await api.rewriteBrief(text, instruction, projectId)))
  }
  const undo = (): void => {
    onText(earlier.at(-1) ?? text)
    setEarlier(earlier.slice(0, -1))
    if (earlier.length === 1) input.current?.focus() // The button goes, and the editor would count as left.
  }

  return (
    <div className="brief-change">
      <div>
        <Icon name="spark" />
        <TextField
          ref={input}
          aria-label="Describe a change"
          placeholder={running ?? 'Describe a change'}
          data-tip="Type any change in your own words, for example “make it shorter and add a test step”, then Send or ↩."
          readOnly={Boolean(running)}
          value={instruction}
          onChange={setInstruction}
          onKeyDown={press => {
            if (press.key === 'Enter' && !press.nativeEvent.isComposing) rewrite()
          }}
        />
        <Button
          busy={Boolean(running)}
          className={canSend ? undefined : 'brief-change-idle'}
          onClick={rewrite}
        >
          Send
        </Button>
        {earlier.length > 0 && !running && (
          <Button kind="quiet" onClick={undo}>
            Undo
          </Button>
        )}
      </div>
      {note && (
        <p role="alert" className="brief-problem">
          {note.text}
        </p>
      )}
    </div>
  )
}
