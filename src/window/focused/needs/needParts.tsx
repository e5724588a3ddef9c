/** What stands under the title of a need. */
import { Fragment } from 'react'
import { quoted } from '../../../shared/basics/words'
import type { OfficeAction } from '../../../shared/channels/actions'
import type { JobPreview } from '../../../shared/focused/jobs/jobTexts'
import type { NeedsYouItem } from '../../../shared/focused/needs/items'
import { visibleText } from '../../markdown/visibleText'
import { Button } from '../../ui/buttons/Button'
import { Status } from '../../ui/signs/Dot'
import { JobQuestion } from '../jobs/JobQuestion'
import { Line } from '../jobs/StuckStory'

/**
 * Draws nothing when both are missing. 'danger' gives the error tone and any other stop the needs
 * tone; the dot between them appears only when a sentence follows the status.
 */
export const SecondLine = ({ stopped, sentence }: Pick<NeedsYouItem, 'stopped' | 'sentence'>) =>
  (stopped ?? sentence) && (
    <p className="need-line muted">
      {stopped && <Status tone={stopped === 'danger' ? 'error' : 'needs'}>Stopped</Status>}
      {stopped && sentence && ' · '}
      {visibleText(sentence)}
    </p>
  )

type OfWork = {
  readonly item: NeedsYouItem
  readonly preview: JobPreview
  /** What opens is a document, and not the job. */
  readonly hasDoc: boolean
  readonly onOpen: (() => void) | undefined
}

/** The start of what the owner is asked to approve, and what approving does. */
export const Preview = ({
  item,
  preview,
  approval,
  hasDoc,
  onOpen,
}: OfWork & { readonly approval: string }) => {
  // Without a text only the line about approving is drawn. Without `onOpen` the text is a plain
  // paragraph, as there is nowhere to go. For a first job the link below is left out, and pressing
  // the text is the way in.
  const { text, docTitle } = preview
  const tip = hasDoc && docTitle ? `Open ${quoted(visibleText(docTitle))}` : 'Look at the job'
  return (
    <>
      {text &&
        (onOpen ? (
          <button type="button" className="need-preview" data-tip={tip} onClick={onOpen}>
            {visibleText(text)}
          </button>
        ) : (
          <p className="need-preview">{visibleText(text)}</p>
        ))}
      <p className="muted">
        {approval}{' '}
        {onOpen && !item.firstJob && (
          <Button kind="link" onClick={onOpen}>
            {hasDoc ? 'Read it all' : 'Look at the job'}
          </Button>
        )}
      </p>
    </>
  )
}

type AnswersProps = OfWork & {
  readonly managerName: string | undefined
  readonly done: boolean
  readonly onAnswer: (action: OfficeAction) => void
  /** Opens the box for the owner's own words; absent while that is open. */
  readonly onWrite: (() => void) | undefined
}

/** A question with its ready answers, the manager's pick in front. */
export const Answers = (props: AnswersProps) => {
  // The default name is used only when the office has no manager, in the words "Your manager
  // suggests".
  const { item, preview, hasDoc, managerName = 'Your manager', done, onOpen, onAnswer, onWrite } = props
  const { doing, suggest, buttons } = item
  const docTitle = visibleText(preview.docTitle || 'the document')
  // Sorting works on a copy and is stable: with answers A, B, C and B suggested, the order becomes
  // B, A, C. Labels are compared as they are stored and cleaned only for display, so the match
  // with `suggest` holds. A button without an action is not drawn. The way to type an answer needs
  // both `onWrite` and at least one button that carries an `answer`. Once `done` is set, the
  // answers and that button are disabled, while the link to the work stays usable.
  return (
    <>
      {doing && <Line label="Doing:">{doing}</Line>}
      <JobQuestion {...item} />
      {onOpen && (
        <Button kind="link" className="need-work clip" onClick={onOpen}>
          {hasDoc ? `See ${quoted(docTitle)}` : 'Look at the job first'}
        </Button>
      )}
      <div className="job-answers worded">
        {buttons
          .toSorted((a, b) => Number(b.label === suggest) - Number(a.label === suggest))
          .map(
            ({ label, action }, at) =>
              action && (
                <Fragment key={at}>
                  <Button
                    kind={label === suggest ? 'soft' : 'secondary'}
                    disabled={done}
                    onClick={() => onAnswer(action)}
                  >
                    {visibleText(label)}
                  </Button>
                  {label === suggest && <span className="muted">· {managerName} suggests</span>}
                </Fragment>
              ),
          )}
        {onWrite && buttons.some(({ answer }) => answer) && (
          <Button kind="quiet-link" disabled={done} data-opens-box onClick={onWrite}>
            Type an answer
          </Button>
        )}
      </div>
    </>
  )
}
