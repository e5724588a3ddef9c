import type { MouseEvent } from 'react'
import { classes } from '../classes'
import { Icon } from '../signs/Icon'
import './SendButton.css'

type SendButtonProps = {
  /** The agent is busy: the button stops it instead of sending. */
  readonly stop?: boolean
  readonly disabled?: boolean
  readonly onStop?: () => void
}

/** The round button at the end of every composer, which submits the composer's form. */
export const SendButton = ({ stop = false, disabled, onStop }: SendButtonProps) => {
  const label = stop ? 'Stop' : 'Send'
  /** Claims the click: should the button turn into "Send" meanwhile, the form still isn't sent. */
  const stopInstead = (click: MouseEvent): void => {
    click.preventDefault()
    onStop?.()
  }
  return (
    <button
      type={stop ? 'button' : 'submit'}
      className={classes('send', stop && 'send-stop')}
      disabled={disabled && !stop}
      aria-label={label}
      data-tip={label}
      onClick={stop ? stopInstead : undefined}
    >
      <Icon name={stop ? 'stop' : 'arrow-up'} size={16} />
    </button>
  )
}
