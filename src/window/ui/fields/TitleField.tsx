import type { ComponentProps } from 'react'
import { classes } from '../classes'
import './TitleField.css'

type TitleFieldProps = Omit<ComponentProps<'textarea'>, 'rows' | 'value' | 'onChange'> & {
  readonly value: string
  readonly onChange: (title: string) => void
}

/** A heading that can be written over. A long one goes on in further lines, and yet it has no line ends of its own. */
export const TitleField = ({ className, onChange, onKeyDown, ...rest }: TitleFieldProps) => (
  <textarea
    aria-label="Title"
    aria-multiline={false}
    {...rest}
    rows={1}
    className={classes('title-field', className)}
    onChange={({ target }) => onChange(target.value.replace(/\s*[\r\n]+\s*/g, ' '))}
    onKeyDown={press => {
      onKeyDown?.(press)
      if (press.key === 'Enter' && !press.nativeEvent.isComposing) press.preventDefault()
    }}
  />
)
