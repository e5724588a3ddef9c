/*
 * Draws one note from the app in the first of four shapes that fits: a note whose need has an
 * outcome, a lesson that can be undone, a plain error for the simple view, or the general line.
 * The order matters, because each earlier shape returns at once and only the general line ends in
 * a foot with a reply button.
 */
import type { OfficeAction } from '../../../shared/channels/actions'
import type { NoteMessage } from '../../../shared/chat/chat'
import { plainTurnError } from '../../../shared/chat/turnErrors'
import { plainParkText, plainProblem } from '../../../shared/focused/focusedChat'
import { plainStop } from '../../../shared/focused/plainSteps'
import { useView } from '../../app/view'
import { CardText } from '../../markdown/CardText'
import { Button } from '../../ui/buttons/Button'
import { classes } from '../../ui/classes'
import { messageMarks } from './messagePlaces'
import { MsgFoot, useFullTime } from './MsgFoot'
import { PlainErrorButton } from './PlainErrorButton'

type NoteLineProps = {
  readonly note: NoteMessage
  /** The agent whose chat it is. */
  readonly author?: string
  readonly act: (action: OfficeAction) => void
}

/** A line from the app itself. */
export const NoteLine = ({ note, author = 'Note', act }: NoteLineProps) => {
  const { id, text, tone = 'info', needs, lesson, at } = note
  const focused = useView() === 'simple'
  // Worked out in every view but used only in the simple one. Anything that isn't an error, or
  // that carries needs, passes through plainStop first and then plainParkText.
  const plain = tone === 'error' && !needs ? plainProblem(text) : plainParkText(plainStop(text))
  const said = focused ? plain : text
  const fullTime = useFullTime(at)

  // Tested against undefined, so even an empty outcome ends here.
  if (needs?.outcome !== undefined) {
    return (
      <p className="chat-note" {...messageMarks(id)} data-outcome={needs.outcome} data-tip={fullTime}>
        <CardText text={said} /> · {needs.outcome}
      </p>
    )
  }
  if (lesson) {
    return (
      <p className="chat-note" {...messageMarks(id)} data-tip={fullTime}>
        {lesson.undone ? (
          <>
            <s>{text}</s> Undone
          </>
        ) : (
          <>
            {text}{' '}
            <Button kind="link" onClick={() => act({ type: 'lesson_undo', lessonId: lesson.id })}>
              Undo
            </Button>
          </>
        )}
      </p>
    )
  }
  // Reads the note's own text rather than the reworded one. Without a plain error, fix is
  // undefined too, and neither button below appears.
  const plainError = tone === 'error' && !needs ? plainTurnError(text) : undefined
  const fix = plainError?.fix
  if (focused && plainError) {
    return (
      <div className="chat-note chat-note-error" {...messageMarks(id, author)}>
        <p>{plainError.sentence}</p>
        {fix && <PlainErrorButton {...{ fix, note }} />}
      </div>
    )
  }
  // An update fix gets its button only in the simple branch above. The reply quotes the original
  // text, even where the reader sees plainer words.
  return (
    <div
      className={classes('chat-note', tone === 'error' && 'chat-note-error')}
      {...messageMarks(id, author)}
      data-tip={fullTime}
    >
      <p>
        <CardText text={said} />
      </p>
      {fix && fix !== 'update' && <PlainErrorButton {...{ fix, note }} />}
      <MsgFoot at={at} to={{ text, author, messageId: id }} />
    </div>
  )
}
