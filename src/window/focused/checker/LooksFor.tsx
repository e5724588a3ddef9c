/*
 * Lists the business's lessons and lets the owner add, change or remove them, each by an action
 * sent through `act`. The list itself is read from the office state and never edited locally, so a
 * change shows once that state comes back with it. Local state covers only the text being typed
 * and which line is open for editing.
 */
import { useState } from 'react'
import { LONGEST_LESSON } from '../../../shared/agents/lessons'
import type { OfficeAction } from '../../../shared/channels/actions'
import type { OfficeState } from '../../app/state/officeState'
import { visibleText } from '../../markdown/visibleText'
import { Button } from '../../ui/buttons/Button'
import { ReplyBox } from '../jobs/ReplyBox'
import { LessonBox } from '../knows/LessonBox'

type LooksForProps = {
  readonly office: OfficeState
  readonly act: (action: OfficeAction) => void
  /** The checker's. */
  readonly name: string
}

/** What every check looks for besides the job's brief: the business's lessons, which the owner changes here. */
export const LooksFor = ({ office, act, name }: LooksForProps) => {
  // An office without lessons counts as an empty list, which hides the list and shows the example
  // in the box.
  const { businessLessons: lessons = [] } = office
  const [added, setAdded] = useState('')
  // A single id, so at most one line is in edit at a time. Pressing Change on another line moves
  // the editor there, and closing it sets this back to undefined.
  const [editedId, setEditedId] = useState<string>()
  const title = `What ${name} looks for`
  const add = (text: string): void => {
    // `from` records where the lesson came from and shows later as the tip on its line. It keeps
    // the name as it was when the lesson was added.
    act({ type: 'lesson_add', text, from: `Added on ${name}'s page` })
    setAdded('')
  }
  // Remove goes out as a `lesson_edit` for that lesson, not as an action of its own.
  return (
    <section className="looks-for" aria-label={title}>
      <h2>{title}</h2>
      <p className="muted">Besides each job's own brief. Every check reads these.</p>
      {lessons.length > 0 && (
        <ul className="focused-rows card">
          {lessons.map(lesson => (
            <li key={lesson.id} className="looked-for">
              {lesson.id === editedId ? (
                <LessonBox
                  {...{ lesson, act }}
                  label="Change this line"
                  onClose={() => setEditedId(undefined)}
                />
              ) : (
                <>
                  <p data-tip={visibleText(lesson.from)}>{visibleText(lesson.text)}</p>
                  <Button kind="link" data-opens-box onClick={() => setEditedId(lesson.id)}>
                    Change
                  </Button>
                  <Button
                    kind="quiet-link"
                    onClick={() => act({ type: 'lesson_edit', lessonId: lesson.id, text: '' })}
                  >
                    Remove
                  </Button>
                </>
              )}
            </li>
          ))}
        </ul>
      )}
      <ReplyBox
        label={`Add something for ${name} to look for`}
        placeholder={
          lessons.length
            ? 'Add something else to look for'
            : 'For example: no prices in anything sent to clients'
        }
        deed="Add"
        maxLength={LONGEST_LESSON}
        value={added}
        onChange={setAdded}
        onSend={add}
      />
    </section>
  )
}
