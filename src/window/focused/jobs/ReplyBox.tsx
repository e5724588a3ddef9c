import type { KeyboardEvent, ReactNode } from 'react'
import { LONGEST_ANSWER } from '../../../shared/tasks/ownerAnswers'
import { Button } from '../../ui/buttons/Button'
import type { TextFieldProps } from '../../ui/fields/TextField'
import { TextField } from '../../ui/fields/TextField'
import './ReplyBox.css'

type ReplyBoxProps = Pick<TextFieldProps, 'value' | 'onChange' | 'placeholder' | 'disabled' | 'maxLength'> & {
  readonly label: string
  /** What its button says. */
  readonly deed?: string
  /** Why it can't be sent now. What is typed stays. */
  readonly blocked?: string | undefined
  /** It can be sent blank. */
  readonly optional?: boolean
  /** Gets the text without the space around it. */
  readonly onSend: (text: string) => void
  /** For a box that the owner opened: it takes the focus, and Esc gives that back to the row's `data-opens-box`. */
  readonly onClose?: () => void
  /** The button that opened the box sends it too. */
  readonly bare?: boolean
  /** Further buttons. */
  readonly children?: ReactNode
}

/** One line in which the owner answers a hire, or tells it something. */
export const ReplyBox = (props: ReplyBoxProps) => {
  const { label, deed = 'Send', blocked, optional = false, onSend, onClose, bare = false, ...rest } = props
  const { children, ...field } = rest
  const text = field.value.trim()
  const canSend = blocked === undefined && (optional || text !== '')
  const onKeyDown = (press: KeyboardEvent): void => {
    if (press.nativeEvent.isComposing) return
    if (press.key === 'Enter' && canSend) onSend(text)
    if (press.key !== 'Escape' || !onClose) return
    press.preventDefault()
    const row = press.currentTarget.closest('li, article, dialog')
    onClose()
    // Its button may be drawn only once the box is gone.
    requestAnimationFrame(() => row?.querySelector<HTMLElement>('[data-opens-box]')?.focus())
  }
  return (
    <div className="reply-box">
      <TextField
        {...field}
        // oxlint-disable-next-line jsx-a11y/no-autofocus -- the owner has just asked to write here
        autoFocus={onClose !== undefined}
        // A page that opens with the box in it would take the focus.
        data-autofocus={onClose !== undefined || undefined}
        aria-label={label}
        maxLength={field.maxLength ?? LONGEST_ANSWER}
        onKeyDown={onKeyDown}
      />
      {!bare && (
        <Button
          kind={onClose ? 'primary' : 'soft'}
          disabled={!canSend || field.disabled}
          tip={blocked}
          onClick={() => onSend(text)}
        >
          {deed}
        </Button>
      )}
      {children}
    </div>
  )
}
