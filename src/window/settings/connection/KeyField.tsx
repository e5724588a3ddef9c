import { focusOn } from '../../ui/focusOn'
import type { TextFieldProps } from '../../ui/fields/TextField'
import { TextField } from '../../ui/fields/TextField'
import { KEY_PLACEHOLDER } from './connectionMethods'

type KeyFieldProps = Pick<TextFieldProps, 'value' | 'onChange'> & {
  /** The person asked for the field and types next. */
  readonly takesFocus?: boolean
}

/** Takes an API key without showing it. */
export const KeyField = ({ takesFocus = false, ...text }: KeyFieldProps) => (
  <TextField
    {...text}
    ref={takesFocus ? focusOn : undefined}
    type="password"
    aria-label="Anthropic API key"
    placeholder={KEY_PLACEHOLDER}
    autoComplete="off"
    spellCheck={false}
  />
)
