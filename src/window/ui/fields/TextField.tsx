/*
 * Text controls that hand their parent plain strings instead of change events and keep no state of
 * their own. Each lets `Field` place the words around it, then spreads the ties it gets back onto
 * its own element, so that label, note and control belong together. The caller's props come after
 * the ties and win over them.
 */
import type { ComponentProps } from 'react'
import type { FieldWords } from './Field'
import { Field } from './Field'
import { Icon } from '../signs/Icon'
import './TextField.css'

type Text = {
  readonly value: string
  readonly onChange: (value: string) => void
}

/**
 * The native pair has to go before `Text` comes in: an intersection of both would ask for an
 * `onChange` that takes an event and a string alike.
 */
export type TextFieldProps = Omit<ComponentProps<'input'>, keyof Text> & Text & FieldWords

/** One line of text. Without a `label` it needs an `aria-label`. */
export const TextField = ({ label, hint, problem, className, onChange, ...rest }: TextFieldProps) => (
  <Field {...{ label, hint, problem, className }}>
    {ties => (
      <input
        type="text"
        {...ties}
        {...rest}
        className="text-field"
        onChange={event => onChange(event.target.value)}
      />
    )}
  </Field>
)

/**
 * `rows` sets a least height here: 3 gives `calc(3lh + 14px)`, unless the caller's style has its
 * own `minHeight`.
 */
export type TextAreaProps = Omit<ComponentProps<'textarea'>, keyof Text> & Text & FieldWords

/** Sentences and paragraphs. It grows with its text, from `rows` lines on. */
export const TextArea = ({ label, hint, problem, className, onChange, rows = 3, ...rest }: TextAreaProps) => (
  <Field {...{ label, hint, problem, className }}>
    {ties => (
      <textarea
        {...ties}
        {...rest}
        className="text-field text-area"
        style={{ ...rest.style, minHeight: rest.style?.minHeight ?? `calc(${rows}lh + 14px)` }}
        onChange={event => onChange(event.target.value)}
      />
    )}
  </Field>
)

/** Narrows a list down as one types. */
export const SearchField = ({ label, className, onChange, ...rest }: Omit<TextFieldProps, 'type'>) => (
  <Field {...{ label, className }}>
    {ties => (
      <span className="search-field">
        <Icon name="search" />
        <input
          {...ties}
          {...rest}
          type="search"
          className="text-field"
          onChange={event => onChange(event.target.value)}
        />
      </span>
    )}
  </Field>
)
