import { useState } from 'react'
import type { Lesson } from '../../../shared/agents/lessons'
import { LONGEST_LESSON } from '../../../shared/agents/lessons'
import type { OfficeAction } from '../../../shared/channels/actions'
import { Button } from '../../ui/buttons/Button'
import { ReplyBox } from '../jobs/ReplyBox'

type LessonBoxProps = {
  readonly lesson: Lesson
  readonly label: string
  readonly act: (action: OfficeAction) => void
  readonly onClose: () => void
}

/** Where the owner rewords a lesson. */
export const LessonBox = ({ lesson, label, act, onClose }: LessonBoxProps) => {
  const [text, setText] = useState(lesson.text)
  const save = (words: string): void => {
    act({ type: 'lesson_edit', lessonId: lesson.id, text: words })
    onClose()
  }
  return (
    <ReplyBox
      {...{ label, onClose }}
      deed="Save"
      maxLength={LONGEST_LESSON}
      value={text}
      onChange={setText}
      onSend={save}
    >
      <Button kind="quiet" onClick={onClose}>
        Cancel
      </Button>
    </ReplyBox>
  )
}
