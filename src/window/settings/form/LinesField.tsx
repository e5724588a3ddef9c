import { useState } from 'react'
import { TextArea, type TextAreaProps } from '../../ui/fields/TextField'
import './LinesField.css'

type LinesFieldProps = Omit<TextAreaProps, 'value' | 'onChange' | 'onBlur'> & {
  readonly lines: readonly string[] | undefined
  readonly onChange: (lines: readonly string[]) => void
}

/** A list with one entry on each line. It is stored when the field is left, so that a line can be typed in peace. */
export const LinesField = ({ lines = [], problem, onChange, ...field }: LinesFieldProps) => {
  const [typed, setTyped] = useState<string>()
  const store = (): void => {
    if (typed !== undefined) onChange(linesOf(typed))
    setTyped(undefined)
  }
  return (
    <TextArea
      spellCheck={false}
      {...field}
      problem={typed === undefined && problem}
      value={typed ?? lines.join('\n')}
      onChange={setTyped}
      onBlur={store}
    />
  )
}

/** Each line once, without blanks around it and without empty ones. */
export const linesOf = (text: string): readonly string[] => [
  ...new Set(
    text
      .split('\n')
      .map(line => line.trim())
      .filter(Boolean),
  ),
]
