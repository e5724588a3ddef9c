/*
 * Fits the shared edit box to one lesson: it begins with the saved text, stops at `LONGEST_LESSON`
 * characters, and turns a save into a `lesson_edit` action that keeps the lesson's id.
 */
import type { Lesson } from '../../../shared/agents/lessons'
import { LONGEST_LESSON } from '../../../shared/agents/lessons'
import type { OfficeAction } from '../../../shared/channels/actions'
import { EditBox } from '../jobs/EditBox'

type LessonBoxProps = {
  readonly lesson: Lesson
  readonly label: string
  readonly act: (action: OfficeAction) => void
  readonly onClose: () => void
}

/** Where the owner rewords a lesson. */
export const LessonBox = ({ lesson: { id, text }, act, ...box }: LessonBoxProps) => (
  <EditBox
    {...box}
    text={text}
    maxLength={LONGEST_LESSON}
    onSave={words => act({ type: 'lesson_edit', lessonId: id, text: words })}
  />
)
