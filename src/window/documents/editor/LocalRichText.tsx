import type { ComponentProps } from 'react'
import { formats } from './formats'
import { TextEditor } from './TextEditor'

/** The text of a note that only this window writes. */
export const LocalRichText = (text: Omit<ComponentProps<typeof TextEditor>, 'formats'>) => (
  <TextEditor {...text} formats={LOCAL} />
)

const LOCAL = formats({ history: true })
