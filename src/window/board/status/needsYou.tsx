/** What a card needs of the person: in a line on its face, and with the answers in its dialog. */
import type { ReactNode } from 'react'
import { useContext } from 'react'
import type { BoardCard, CardInput, LandError } from '../../../shared/board/board'
import { PARK_OPTION_HINTS, parkChoice } from '../../../shared/board/board'
import type { OfficeAction } from '../../../shared/channels/actions'
import { blockerFor, blockerText, needsYou, parkLabel, parkText } from '../../../shared/planning/runWords'
import { findTask } from '../../../shared/tasks/taskStates'
import type { OfficeState } from '../../app/officeState'
import { blockedCallText } from '../../../shared/tasks/blockedCall'
import { tasksById } from '../../app/taskList'
import { useView } from '../../app/view'
import { visibleText } from '../../markdown/visibleText'
import { FileLinkContext } from '../../code/files/fileLinks'
import { Button } from '../../ui/Button'
import { Chip } from '../../ui/Chip'
import { Dot } from '../../ui/Dot'
import { TextField } from '../../ui/TextField'
import { useBriefDraft } from '../brief/drafts'
import './status.css'

type NeedProps = {
  readonly card: BoardCard
  readonly office: OfficeState
  readonly act: (action: OfficeAction) => void
}

export const NeedsYouBadge = ({ card, office: { autopilot } }: Omit<NeedProps, 'act'>) => {
  const view = useView()
  const blocker = blockerFor(autopilot, card.id)
  const why = blocker
    ? blockerText(blocker, view).reason
    : (mergeError(card)?.reason ?? needsYou(card, autopilot)?.text)
  if (!why) return null
  return (
    <p className="card-needs" data-tip={visibleText(why)}>
      <Dot tone="needs" /> <strong>Needs you</strong> {visibleText(why)}
    </p>
  )
}

/** A parked card's question or problem, with the answers on offer. */
export const NeedsInputPanel = ({ card, office, act }: NeedProps) => {
  const view = useView()
  const park = card.needsInput
  if (!park) return null
  const task = findTask(tasksById(office.tasks), card.taskId)
  const who = park.reason === 'asked' && office.agents.find(({ id }) => id === task?.agentId)?.name
  const blocker = blockerFor(office.autopilot, card.id)
  const plain = blocker && blocker.kind !== 'question' ? blockerText(blocker, view).reason : undefined
  return (
    <NeedPanel reason={plain ?? (who ? `${who} has a question` : parkLabel(park.reason))}>
      {(view === 'developer' || !plain) && (
        <p className="read card-question">{visibleText(parkText(park))}</p>
      )}
      {park.reason === 'destructive' && task?.blockedCall && (
        <pre className="card-log">{visibleText(blockedCallText(task.blockedCall))}</pre>
      )}
      <Answers
        cardId={card.id}
        park={park}
        onAnswer={answer => act({ type: 'card_answer', id: card.id, answer })}
      />
    </NeedPanel>
  )
}

type AnswersProps = {
  readonly cardId: string
  readonly park: CardInput
  readonly onAnswer: (answer: string) => void
}

const Answers = ({ cardId, park: { reason, options = [] }, onAnswer }: AnswersProps) => {
  const [typed = '', setTyped] = useBriefDraft(`card:${cardId}:answer`)
  // An agent's own "Close" isn't the app's choice of that former name.
  const isAgents = reason === 'asked' || reason === 'unfinished'
  const answer = (text: string): void => {
    if (!text.trim()) return
    onAnswer(text.trim())
    setTyped(undefined)
  }
  return (
    <>
      {options.length > 0 && (
        <div className="card-buttons card-options">
          {[...new Set(options)].map((option, place) => {
            const choice = isAgents ? undefined : parkChoice(option)
            return (
              <Button
                key={option}
                kind={place === 0 ? 'primary' : 'secondary'}
                tip={choice && PARK_OPTION_HINTS[choice]}
                onClick={() => answer(choice ?? option)}
              >
                {visibleText(choice ?? option)}
              </Button>
            )
          })}
        </div>
      )}
      <form
        className="card-answer"
        onSubmit={event => {
          event.preventDefault()
          answer(typed)
        }}
      >
        <TextField
          aria-label="Your answer"
          placeholder={reason === 'asked' ? 'Or type your own answer' : 'Or tell it what to do'}
          value={typed}
          onChange={text => setTyped(text || undefined)}
        />
        <Button type="submit" disabled={!typed.trim()}>
          Send
        </Button>
      </form>
    </>
  )
}

/** Finished work that couldn't be merged. */
export const MergeErrorPanel = ({ card, act }: Omit<NeedProps, 'office'>) => {
  const view = useView()
  const { open } = useContext(FileLinkContext)
  const error = mergeError(card)
  if (!error) return null
  const { reason, detail, files = [] } = error
  const names = files.join(', ')
  return (
    <NeedPanel reason={reason}>
      {view === 'developer' && detail && <pre className="card-log">{detail}</pre>}
      <div className="card-buttons">
        <Button
          kind="primary"
          tip="Merge it again now. It also tries by itself."
          onClick={() => act({ type: 'blocker_retry', cardId: card.id })}
        >
          Try again
        </Button>
        {names && (
          <Button
            tip={`Saves your edits to ${names} first, then merges it. Nothing is thrown away.`}
            onClick={() => act({ type: 'card_save_edits', id: card.id })}
          >
            Save my edits and merge
          </Button>
        )}
        {names && open && (
          <Button kind="quiet" tip={names} onClick={() => files.forEach(file => open(file))}>
            Open the files
          </Button>
        )}
      </div>
    </NeedPanel>
  )
}

const mergeError = ({ column, landError }: BoardCard): LandError | undefined =>
  column === 'review' ? landError : undefined

const NeedPanel = ({ reason, children }: { readonly reason: string; readonly children: ReactNode }) => (
  <section className="card-panel card-need" aria-label="Needs you">
    <header>
      <Chip tone="warn">Needs you</Chip>
      <h3>{visibleText(reason)}</h3>
    </header>
    {children}
  </section>
)
