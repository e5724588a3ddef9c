import type { BoardCard } from '../../shared/board/board'
import { Markdown } from '../markdown/Markdown'
import { TextArea } from '../ui/fields/TextField'
import { SECTION_HEADS } from './brief/sections'
import type { Sections } from './touches'
import './CardSections.css'

type SectionsEdit = {
  /** How tall each section was when it was read, in pixels. */
  readonly heights: readonly number[]
  readonly onChange: (key: keyof Sections, text: string) => void
}

type CardSectionsProps = {
  readonly card: Pick<BoardCard, 'problem' | 'solution' | 'doneWhen'>
  readonly edit?: SectionsEdit
}

/** The shortest box, and what a section's heading takes of its height, in pixels. */
const LEAST_HEIGHT = 48
const HEADING_HEIGHT = 22

/** A structured brief: what it says, to read, or three boxes while it is edited. */
export const CardSections = ({ card, edit }: CardSectionsProps) => (
  <div className="card-sections">
    {SECTION_HEADS.map(([key, heading], at) => {
      const text = card[key] ?? ''
      if (!edit && !text.trim()) return null
      const height = edit?.heights[at]
      return (
        <section key={key}>
          <h4>{heading}</h4>
          {edit ? (
            <TextArea
              aria-label={heading}
              value={text}
              style={{ minHeight: height && Math.max(LEAST_HEIGHT, height - HEADING_HEIGHT) }}
              onChange={changed => edit.onChange(key, changed)}
            />
          ) : (
            <div className="read">
              <Markdown text={text} />
            </div>
          )}
        </section>
      )
    })}
  </div>
)
