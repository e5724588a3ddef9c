/*
 * Turns a typed to-do into a card in two steps: a model writes a brief, then the card is created
 * in the chosen sprint or on the general board. The work is one promise, kept outside the
 * component by project, so a form that is drawn anew can pick it up and wait on. The draft text is
 * cleared once the card exists, and its id goes to onAdded.
 */
import { useEffect, useEffectEvent, useState } from 'react'
import { pickableSprints, runningSprint } from '../../../shared/board/sprintChoices'
import type { TodoTarget } from '../../../shared/channels/board'
import type { Sprint } from '../../../shared/planning/sprints'
import { api } from '../../app/state/api'
import { useTerm } from '../../app/view'
import { useAttempt } from '../../settings/useAttempt'
import { Button } from '../../ui/buttons/Button'
import { Checkbox } from '../../ui/fields/Checkbox'
import { Icon } from '../../ui/signs/Icon'
import { takeLostFocus, useFocusBack } from '../../ui/overlays/lostFocus'
import { Select } from '../../ui/fields/Select'
import { TextField } from '../../ui/fields/TextField'
import { useBriefDraft } from '../brief/drafts'

type QuickTodoProps = {
  readonly projectId: string
  readonly sprints: readonly Sprint[]
  /** The one on show, if any. */
  readonly shown: Sprint | undefined
  readonly onAdded: (cardId: string) => void
}

const SUMMARIZED =
  "What you type is summarized into a card's title and description, which may assume some details."

/** The to-do on its way, by project. The person may leave the board and be back before it is a card. */
const underWay = new Map<string, Promise<string>>()

/** A to-do in the person's own words, of which a model makes a card. */
export const QuickTodo = ({ projectId, sprints, shown, onAdded }: QuickTodoProps) => {
  const sprintWord = useTerm()('sprint')
  const word = sprintWord.toLowerCase()
  // The draft is kept by project, so each has its own unfinished to-do.
  const [text = '', setText] = useBriefDraft(`todo:${projectId}`)
  /** Unset until the person touches it. */
  const [thisSprint, setThisSprint] = useState<boolean>()
  // Empty stands for the general board.
  const [pickedId, setPickedId] = useState('')
  const { running: busy, note, attempt } = useAttempt()
  const field = useFocusBack<HTMLInputElement>(Boolean(busy))
  // Several may run. The one that the board shows is the one that they mean.
  const running = shown?.status === 'active' ? shown : runningSprint(sprints)
  // Undefined counts as yes: a running sprint is the default until the person unticks it.
  const inRunning = running !== undefined && thisSprint !== false
  const pickable = pickableSprints(sprints)
  // Undefined when the picked sprint is no longer on offer, so that the to-do falls back to the
  // general board instead of a sprint that can't be picked.
  const picked = pickable.find(({ id }) => id === pickedId)?.id

  // Serves a new to-do and a resumed one alike. The entry goes whether the work succeeds or fails,
  // but the text is cleared only on success, so that a failure leaves the words there to send
  // again.
  const waitFor = (adding: Promise<string>): void =>
    void attempt('Adding…', async () => {
      const cardId = await adding.finally(() => underWay.delete(projectId))
      setText(undefined)
      onAdded(cardId)
      return 'Added to To do.'
    })
  const resume = useEffectEvent((): void => {
    const adding = underWay.get(projectId)
    if (adding) waitFor(adding)
  })
  // Runs when the form appears, to find a to-do that was sent before the person left.
  useEffect(() => resume(), [])

  const add = (): void => {
    // underWay has room for one to-do per project, and a second would push out the first.
    if (busy || !text.trim()) return
    // With s1 running and ticked this is { thisSprint: true, sprintId: 's1' }. Unticked, with
    // nothing picked, it is false and undefined.
    const target: TodoTarget = { thisSprint: inRunning, sprintId: inRunning ? running.id : picked }
    // If the brief fails, createTodo isn't called, and the error reaches waitFor through the same
    // promise.
    const adding = api.generateBrief(text).then(brief => api.createTodo(projectId, text, brief, target))
    underWay.set(projectId, adding)
    waitFor(adding)
  }
  // Picking the running sprint brings the checkbox back: with s1 running, 's1' gives '' and true,
  // while 's2' gives 's2' and false. With none running, thisSprint becomes undefined, so a sprint
  // that starts later is ticked by default.
  const pick = (id: string): void => {
    setPickedId(id === running?.id ? '' : id)
    setThisSprint(id === running?.id ? true : running && false)
  }
  // Each of the two controls takes the other's place.
  const follow = thisSprint === undefined ? undefined : takeLostFocus

  return (
    <form
      className="quick-todo"
      onSubmit={event => {
        // Otherwise the browser would submit the form itself and load the page anew.
        event.preventDefault()
        add()
      }}
    >
      <div className="quick-todo-note">
        {/* oxlint-disable-next-line jsx-a11y/prefer-tag-over-role -- the picture is drawn, not loaded */}
        <span role="img" aria-label={SUMMARIZED} data-tip={SUMMARIZED}>
          <Icon name="spark" />
        </span>
        <TextField
          ref={field}
          aria-label="New to-do"
          placeholder="Add a to-do in your own words"
          disabled={Boolean(busy)}
          value={text}
          onChange={typed => setText(typed || undefined)}
        />
      </div>
      {inRunning ? (
        <Checkbox
          ref={follow}
          className="board-only"
          tip={`Files it in “${running.goal}”`}
          checked
          onChange={setThisSprint}
        >
          {`This ${word}`}
        </Checkbox>
      ) : (
        <Select
          ref={follow}
          quiet
          className="board-filter"
          aria-label={`${sprintWord} for the new to-do`}
          value={picked ?? ''}
          options={[
            { value: '', label: 'General board' },
            ...pickable.map(sprint => ({
              value: sprint.id,
              label: `${sprint.goal || `Untitled ${word}`}${sprint === running ? ` (this ${word})` : ''}`,
            })),
          ]}
          onChange={pick}
        />
      )}
      <Button type="submit" busy={Boolean(busy)} disabled={!text.trim()}>
        {busy ?? 'Add'}
      </Button>
      {note && (
        <p role={note.failed ? 'alert' : 'status'} className="quick-todo-status">
          {note.failed ? `Couldn't add it: ${note.text}` : note.text}
        </p>
      )}
    </form>
  )
}
