import type { RichTextProps } from './RichText'
import './MarkdownText.css'

/** A text as the file has it. */
export const MarkdownText = ({
  value,
  onChange,
  placeholder,
  readOnly = false,
}: Pick<RichTextProps, 'value' | 'onChange' | 'placeholder' | 'readOnly'>) => (
  <div className="text-scroll">
    <textarea
      className="text-source"
      aria-label="Markdown"
      spellCheck
      {...{ value, placeholder, readOnly }}
      onChange={event => onChange(event.target.value, value)}
    />
  </div>
)
