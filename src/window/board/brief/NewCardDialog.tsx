/*
 * Collects a new card in one form that can be filled in two ways: a model drafts it from the rough
 * description, or the person types into the fields. Both end in the same form state, from which
 * cardFrom builds the card anew on each render. Add card first looks for a card that resembles it
 * and, if there is one, asks before anything is added; Add and start skips that question. Nothing
 * is stored here: the finished card goes out through the callbacks, and closing is left to the
 * parent.
 */
import type { KeyboardEvent } from 'react'
import { useState } from 'react'
import type { AgentInfo } from '../../../shared/agents/agents'
import { comboText } from '../../../shared/app/keyActions'
import type { BoardCard } from '../../../shared/board/board'
import { findSimilarCard } from '../../../shared/board/similarity'
import { useTyped } from '../../app/places/useTyped'
import { api } from '../../app/state/api'
import { useAttempt } from '../../settings/useAttempt'
import { bringIntoView } from '../../ui/bringIntoView'
import { Button } from '../../ui/buttons/Button'
import { Dialog } from '../../ui/overlays/Dialog'
import { useFocusBack } from '../../ui/overlays/lostFocus'
import { isModEnter } from '../../ui/fields/modEnter'
import { Select } from '../../ui/fields/Select'
import { TextArea, TextField } from '../../ui/fields/TextField'
import { agentChoices } from '../cardChoices'
import type { CardForm, NewCard } from './newCardForm'
import { cardFrom, emptyForm, formFrom, hasContent, typedSince } from './newCardForm'
import { SECTION_HEADS } from './sections'
import { SimilarPrompt } from './SimilarPrompt'
import './brief.css'

type NewCardDialogProps = {
  readonly columnTitle: string
  readonly projectId: string
  readonly agents: readonly Pick<AgentInfo, 'id' | 'name'>[]
  /**
   * Read on the first render only. A later change of it doesn't touch the form.
   */
  readonly defaultAgent?: string | undefined
  readonly board?: readonly BoardCard[]
  readonly onAdd: (card: NewCard) => void
  /**
   * Without it there is no Add and start button, Add card becomes the primary one, and holding
   * Shift with the send keys makes no difference.
   */
  readonly onAddAndStart?: (card: NewCard) => void
  /** Puts the new text into a card that looks like the same work. Without it, none is looked for. */
  readonly onUpdateExisting?: (cardId: string, card: NewCard) => void
  readonly onClose: () => void
}

/** A new card, from a rough description that a model turns into its fields, or typed into them by hand. */
export const NewCardDialog = (props: NewCardDialogProps) => {
  const {
    columnTitle,
    projectId,
    agents,
    board = [],
    onAdd,
    onAddAndStart,
    onUpdateExisting,
    onClose,
  } = props
  const [description, setDescription] = useState('')
  const [form, setForm] = useState(() => emptyForm(props.defaultAgent))
  const [filled, setFilled] = useState(false)
  // Records only that the question was asked. Which card it is about is worked out again on each
  // render, so an edit that ends the likeness also takes the prompt away.
  const [asksSimilar, setAsksSimilar] = useState(false)
  const { running, note, attempt } = useAttempt()
  // The box is disabled while the model drafts, and a disabled box can't keep the focus.
  const box = useFocusBack<HTMLTextAreaElement>(Boolean(running))
  const canFill = !running && description.trim() !== ''
  // The description doesn't count here: with text in that box alone there is nothing to add yet,
  // and both add buttons stay disabled.
  const canAdd = hasContent(form)
  const card = cardFrom(form, description)
  const findSimilar = (): BoardCard | undefined => onUpdateExisting && findSimilarCard(card, board)
  // It may be finished or deleted while the question stands.
  const similar = asksSimilar ? findSimilar() : undefined
  // Text in either half counts as typed, but a chosen scope or agent alone doesn't. Cancel calls
  // onClose directly and doesn't pass through this.
  const close = useTyped(canAdd || description.trim() !== '', onClose)

  const fill = (): void => {
    if (!canFill) return
    void attempt('Drafting…', async () => {
      const drafted = await api.generateBrief(description, projectId)
      // Here form is the form as it stood when Send was pressed, and now is the form as the draft
      // arrives. If the title was empty at Send and “Soup” was typed meanwhile, typedSince returns
      // just that title and it wins over the drafted one. A field filled before Send and not
      // touched since is replaced by the draft. The agent isn't drafted, so the current choice is
      // carried over.
      setForm(now => ({ ...formFrom(drafted, now.agent), ...typedSince(form, now) }))
      setFilled(true)
    })
  }
  const add = (): void => {
    if (!canAdd) return
    // The card isn't added yet in this case. The prompt's two buttons then decide: one updates the
    // card that was found, the other calls onAdd directly, so the search isn't run a second time.
    if (findSimilar()) setAsksSimilar(true)
    else onAdd(card)
  }
  const addAndStart = (): void => {
    if (canAdd) onAddAndStart?.(card)
  }
  // Makes the key handler for both halves: in the description the plain combination drafts, in the
  // fields it adds the card.
  const sendsWith =
    (send: () => void) =>
    (press: KeyboardEvent): void => {
      if (!isModEnter(press)) return
      press.preventDefault()
      // With Shift the description box starts the card as well, instead of drafting. If the fields
      // are still empty, addAndStart does nothing.
      if (press.shiftKey && onAddAndStart) addAndStart()
      else send()
    }
  // Binds one input to one form field by its name, which is why the names in SECTION_HEADS must
  // also be keys of CardForm.
  const field = (name: keyof CardForm) => ({
    value: form[name],
    onChange: (value: string) => setForm({ ...form, [name]: value }),
  })

  const foot = (
    <>
      {!form.agent && (
        <p className="new-card-hint muted small">The lead picks who does it and asks you to approve.</p>
      )}
      <Button kind="quiet" onClick={onClose}>
        Cancel
      </Button>
      <Button kind={onAddAndStart ? 'secondary' : 'primary'} disabled={!canAdd} onClick={add}>
        Add card
      </Button>
      {onAddAndStart && (
        <Button
          kind="primary"
          tip={`Add it to To do and start it now (${comboText('Mod+Shift+Enter')})`}
          disabled={!canAdd}
          onClick={addAndStart}
        >
          Add and start
        </Button>
      )}
    </>
  )
  return (
    <Dialog title={`New card in ${columnTitle}`} width={680} foot={foot} onClose={close}>
      <div className="new-card">
        <div>
          <TextArea
            ref={box}
            data-autofocus
            label="Describe your issue"
            placeholder="What's wrong, or what do you need? Rough is fine."
            disabled={Boolean(running)}
            value={description}
            onChange={setDescription}
            onKeyDown={sendsWith(fill)}
          />
          <div className="new-card-send">
            <p className="muted small" aria-live="polite">
              {fillHint(Boolean(running), filled)}
            </p>
            <Button busy={Boolean(running)} disabled={!description.trim()} onClick={fill}>
              {running ?? 'Send'}
            </Button>
          </div>
          {note && <p role="alert" className="brief-problem">{`Couldn't fill it in: ${note.text}`}</p>}
        </div>
        <p className="or">or fill it in yourself</p>
        <div role="presentation" className="new-card-fields" onKeyDown={sendsWith(add)}>
          <TextField label="Title" placeholder="From the problem, if left empty" {...field('title')} />
          {SECTION_HEADS.map(([name, label]) => (
            <TextArea key={name} label={label} {...field(name)} />
          ))}
          <TextArea label="Files" placeholder="One path per line" spellCheck={false} {...field('files')} />
          <Select label="Scope" options={SCOPES} {...field('scope')} />
          <Select
            label="Agent"
            options={[{ value: '', label: 'The lead plans it' }, ...agentChoices(agents)]}
            {...field('agent')}
          />
        </div>
        {similar && (
          <div ref={bringIntoView}>
            <SimilarPrompt
              title={similar.title}
              onUpdate={() => onUpdateExisting?.(similar.id, card)}
              onKeepBoth={() => onAdd(card)}
            />
          </div>
        )}
      </div>
    </Dialog>
  )
}

/**
 * The empty value stands for no choice: cardFrom turns it into undefined, so the new card gets no
 * scope.
 */
const SCOPES = [
  { value: '', label: 'Not set' },
  { value: 'project', label: 'This project' },
  { value: 'app', label: 'The app' },
  { value: 'website', label: 'The website' },
]

/**
 * Drafting is tested first because filled stays true after the first draft, and a second Send must
 * still show that work is going on.
 */
const fillHint = (isFilling: boolean, isFilled: boolean): string => {
  if (isFilling) return 'Drafting every section…'
  return isFilled
    ? 'Filled in below. Check each section, then Add card.'
    : `Type anything, rough is fine, and Send: it drafts every section below. ${comboText('Mod+Enter')}`
}
