/** The parts of what someone knows, each under its heading. */
import type { ReactNode } from 'react'
import { useEffect, useState } from 'react'
import type { StartItem } from '../../../shared/agents/agents'
import type { Lesson } from '../../../shared/agents/lessons'
import { dayOfYear } from '../../../shared/basics/clock'
import type { OfficeAction } from '../../../shared/channels/actions'
import { LONGEST_KNOWS } from '../../../shared/focused/business'
import { isByManager } from '../../../shared/focused/startRows'
import { visibleText } from '../../markdown/visibleText'
import { Button } from '../../ui/buttons/Button'
import { TextArea } from '../../ui/fields/TextField'
import { Line } from '../jobs/StuckStory'
import { canEdit, EditedAnswer } from '../start/EditedAnswer'
import { LessonBox } from './LessonBox'
import './knows.css'

type Act = (action: OfficeAction) => void

type KnowsPartProps = {
  readonly title: string
  /** What it says while it holds nothing. Without that, it isn't there then. */
  readonly empty?: string | undefined
  readonly children: ReactNode
}

/**
 * Callers pass `condition && list`, so a list with no entries arrives as `false` and the muted
 * `empty` text takes its place. With neither of them the whole expression is falsy, and React
 * draws no section and no heading.
 */
export const KnowsPart = ({ title, empty, children }: KnowsPartProps) =>
  (children || empty) && (
    <section className="knows-part">
      <h3>{title}</h3>
      {children || <p className="muted">{empty}</p>}
    </section>
  )

type ToldProps = Pick<KnowsPartProps, 'empty'> & {
  readonly items: readonly StartItem[] | undefined
  readonly manager: string
  /** Whom it was told to, and how the owner changes it: the list itself is folded once everything is answered. */
  readonly edit?: { readonly agentId: string; readonly act: Act }
}

/** The answers that a hire got when it started. */
export const Told = ({ items = [], manager, edit, empty }: ToldProps) => {
  // One id and not a flag for each item, so opening a second answer closes the first.
  const [editedId, setEditedId] = useState<string>()
  // Items whose answer is missing or blank are left out here, which lets `draw` count on an
  // answer.
  const answered = items.filter(({ answer }) => answer)
  const draw = (item: StartItem) => {
    const { id, text, answer } = item
    // With a manager called Ada, an answer of "Mondays" that the manager gave reads "Answered by
    // Ada: Mondays"; one from the owner reads just "Mondays".
    const line = (
      <Line
        label={visibleText(text)}
      >{`${isByManager(item) ? `Answered by ${manager}: ` : ''}${answer}`}</Line>
    )
    // Without `edit`, or for an item that `canEdit` turns down, the line stands alone with no Edit
    // button.
    if (!edit || !canEdit(item)) return line
    // While its box is open, an item keeps its question as a muted line, so the owner still sees
    // what they are answering.
    return editedId === id ? (
      <>
        <p className="muted">{visibleText(text)}</p>
        <EditedAnswer {...{ item, ...edit }} onClose={() => setEditedId(undefined)} />
      </>
    ) : (
      <>
        {line}
        <Button kind="link" data-opens-box onClick={() => setEditedId(id)}>
          Edit
        </Button>
      </>
    )
  }
  return (
    <KnowsPart title="What you told them" empty={empty}>
      {answered.length > 0 && (
        <ul className="knows-told">
          {answered.map(item => (
            <li key={item.id}>{draw(item)}</li>
          ))}
        </ul>
      )}
    </KnowsPart>
  )
}

type TeamKnowsProps = {
  readonly areaId: string
  readonly knows: string
  readonly act: Act
  /** Hears whether something is typed that isn't saved. It keeps its identity. */
  readonly onTyped: (isTyped: boolean) => void
}

/** What the owner writes down for a whole team. Until they type, it follows what is saved. */
export const TeamKnows = ({ areaId, knows, act, onTyped }: TeamKnowsProps) => {
  // Undefined means untouched, so the field shows `knows`. An emptied field is a string and stays
  // empty, which is why the value below uses `??` and not `||`.
  const [typed, setTyped] = useState<string>()
  // Space at the ends doesn't count: with "Be brief" saved, typing "Be brief " brings up no
  // buttons. After a save the buttons go once the new text comes back as `knows`.
  const isTyped = typed !== undefined && typed.trim() !== knows.trim()
  // The cleanup takes the flag back when this part goes away, or the sheet would go on believing
  // that something is unsaved. An `onTyped` made anew on each render would run the cleanup and the
  // effect every time; `KnowsSheet` passes a state setter, which stays the same.
  useEffect(() => {
    onTyped(isTyped)
    return () => onTyped(false)
  }, [isTyped, onTyped])
  const title = 'What the team needs to know'
  return (
    <KnowsPart title={title}>
      <TextArea
        rows={5}
        aria-label={title}
        placeholder="A few plain sentences the team should always keep in mind."
        maxLength={LONGEST_KNOWS}
        value={typed ?? knows}
        onChange={setTyped}
      />
      {isTyped && (
        <div className="knows-buttons">
          <Button kind="primary" onClick={() => act({ type: 'area_knows', areaId, knows: typed })}>
            Save
          </Button>
          <Button kind="quiet" onClick={() => setTyped(undefined)}>
            Cancel
          </Button>
        </div>
      )}
    </KnowsPart>
  )
}

type LearnedProps = {
  readonly lessons: readonly Lesson[] | undefined
  readonly act: Act
  readonly empty: string
}

/** Lessons, newest first, which the owner can reword or take away. */
export const Learned = ({ lessons = [], act, empty }: LearnedProps) => {
  // Holds the one lesson being reworded, so at most one box is open in the list.
  const [editedId, setEditedId] = useState<string>()
  // Removing has no action type of its own: both Remove and a reword send `lesson_edit` with the
  // lesson's id.
  const draw = (lesson: Lesson) => {
    const { id, text, from, at } = lesson
    return editedId === id ? (
      <LessonBox {...{ lesson, act }} label="Lesson" onClose={() => setEditedId(undefined)} />
    ) : (
      <>
        <p>{visibleText(text)}</p>
        <p className="knows-origin muted small">
          <span>
            {visibleText(from)} · {dayOfYear(at)}
          </span>
          <Button kind="link" data-opens-box onClick={() => setEditedId(id)}>
            Edit
          </Button>
          <Button kind="link" onClick={() => act({ type: 'lesson_edit', lessonId: id, text: '' })}>
            Remove
          </Button>
        </p>
      </>
    )
  }
  // Lessons are stored oldest first. `toReversed` gives a turned copy, where `reverse` would
  // reorder the array inside the office state itself.
  return (
    <KnowsPart title="Learned so far" empty={empty}>
      {lessons.length > 0 && (
        <ul className="knows-lessons">
          {lessons.toReversed().map(lesson => (
            <li key={lesson.id}>{draw(lesson)}</li>
          ))}
        </ul>
      )}
    </KnowsPart>
  )
}
