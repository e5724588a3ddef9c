/** What a card needs of the person: in a line on its face, and with the answers in its dialog. */
import type { ReactNode } from 'react'
import type { BoardCard, CardInput } from '../../../shared/board/board'
import { isQuestion, PARK_OPTION_HINTS, parkChoice } from '../../../shared/board/board'
import type { OfficeAction } from '../../../shared/channels/actions'
import { waitsOnGitHub } from '../../../shared/landing/outcome'
import { blockerFor, blockerText, NEEDS_YOU, parkLabel, parkText } from '../../../shared/planning/runWords'
import {
  askerOf,
  isAskedHere,
  mergeError,
  needOfCard,
  waitsByItself,
  whyNeedsYou,
} from '../../../shared/standing/cardNeeds'
import { findTask } from '../../../shared/tasks/taskStates'
import type { OfficeState } from '../../app/state/officeState'
import { standingsOf } from '../../app/state/standings'
import { tasksById } from '../../app/state/taskList'
import { useView } from '../../app/view'
import { visibleStep, visibleText } from '../../markdown/visibleText'
import { useOpenFromTop } from '../../code/files/useOpenFromTop'
import { Button } from '../../ui/buttons/Button'
import { Chip } from '../../ui/signs/Chip'
import { Dot } from '../../ui/signs/Dot'
import { Icon } from '../../ui/signs/Icon'
import { TextField } from '../../ui/fields/TextField'
import { classes } from '../../ui/classes'
import { takeLostFocus } from '../../ui/overlays/lostFocus'
import { useBriefDraft } from '../brief/drafts'
import { askOf } from './askOf'
import { CardLine } from './CardLine'
import './status.css'

/**
 * What the parts below share. Those that send nothing to the office leave out `act`, and NewTitle
 * leaves out `office`.
 */
type NeedProps = {
  readonly card: BoardCard
  readonly office: OfficeState
  readonly act: (action: OfficeAction) => void
}

/**
 * Takes the first case that fits: a park that goes on by itself, then a wait on GitHub, then a
 * need of the person. The first two show a clock and are considered only while needOfCard finds no
 * need, so a clock can't hide something that the person has to do.
 */
export const NeedsYouBadge = ({ card, office }: Omit<NeedProps, 'act'>) => {
  const view = useView()
  const standings = standingsOf(office)
  const need = needOfCard(card, standings)
  const park = card.needsInput
  if (!need && park && waitsByItself(park, office)) {
    return (
      <CardLine wraps>
        <Icon name="clock" size={12} /> {visibleText(parkText(park))}
      </CardLine>
    )
  }
  // Skipped when there is a need, which must win over a pull request that is merely pending.
  const waitsFor = need ? undefined : waitsOnGitHub(card, office.worktrees)
  if (waitsFor) {
    return (
      <CardLine wraps>
        <Icon name="clock" size={12} /> {waitsFor}
      </CardLine>
    )
  }
  // A failure has its own chip, and what waits in vain its own line.
  if (!need || need.kind === 'failed' || need.kind === 'stranded') return null
  // A reason equal to NEEDS_YOU is left out of the line, where the bold words stand already, and
  // remains in the tip.
  const why = visibleText(whyNeedsYou(card, standings, view) ?? '')
  return (
    <p className="card-needs" data-tip={why}>
      <Dot tone="needs" /> <strong>Needs you</strong> {why !== NEEDS_YOU && why}
    </p>
  )
}

/** An agent that works on the card and has asked something in its chat, where the answer is given. */
export const AskerPanel = ({ card, office, onOpenAgent }: AskerPanelProps) => {
  // The answer belongs in the agent's chat, so this panel offers only the way there and no field
  // to type in.
  const asker = askerOf(card, standingsOf(office))
  if (!asker) return null
  return (
    <NeedPanel reason={`${asker.name} waits for your answer`}>
      <div className="card-buttons">
        <Button kind="primary" onClick={() => onOpenAgent(asker.id)}>
          Open chat
        </Button>
      </div>
    </NeedPanel>
  )
}

type AskerPanelProps = Omit<NeedProps, 'act'> & { readonly onOpenAgent: (agentId: string) => void }

/** A parked card's question or problem, with the answers on offer. */
export const NeedsInputPanel = ({ card, office, act }: NeedProps) => {
  const view = useView()
  const park = card.needsInput
  // A card can be parked and still have nothing to answer here; isAskedHere settles that from the
  // current standings.
  if (!park || !isAskedHere(card, standingsOf(office))) return null
  const task = findTask(tasksById(office.tasks), card.taskId)
  // False for a park with another reason, and undefined when the task's agent isn't among the
  // office's agents. In both cases the heading falls back on parkLabel.
  const who = park.reason === 'asked' && office.agents.find(({ id }) => id === task?.agentId)?.name
  const blocker = blockerFor(office.autopilot, card.id)
  // Stays undefined for a blocker that is itself a question, so that the question keeps its own
  // words. For other blockers this reason becomes the heading, and the park's text below is then
  // shown in the developer view only.
  const plain = blocker && blocker.kind !== 'question' ? blockerText(blocker, view).reason : undefined
  const { text, options } = askOf(park, task)
  // Another `since` gives another key, so React mounts a new panel for a new question instead of
  // putting it into the old one. That mount is also what calls takeLostFocus again.
  return (
    <NeedPanel
      key={park.since}
      reason={plain ?? (who ? `${who} has a question` : parkLabel(park.reason))}
      isCall={!waitsByItself(park, office)}
    >
      {(view === 'developer' || !plain) && (
        <p className="read card-question">{visibleText(parkText(park))}</p>
      )}
      {text && <pre className="printed">{visibleStep(text)}</pre>}
      <Answers
        cardId={card.id}
        park={park}
        own={options}
        onAnswer={answer => act({ type: 'card_answer', id: card.id, answer })}
      />
    </NeedPanel>
  )
}

type AnswersProps = {
  readonly cardId: string
  readonly park: CardInput
  /** Answers to what the agent asked, which come before the park's choices. */
  readonly own: readonly string[]
  /**
   * Gets trimmed text that is never blank, from a button or from the field.
   */
  readonly onAnswer: (answer: string) => void
}

const Answers = ({ cardId, park, own, onAnswer }: AnswersProps) => {
  const { reason, since, options = [] } = park
  // What was typed for one question is no answer to the next.
  const [typed = '', setTyped] = useBriefDraft(`card:${cardId}:answer:${since}`)
  // An agent's own "Close" isn't the app's choice of that former name.
  const agents = isQuestion(park) ? options : own
  // The set drops duplicates and keeps the order of first appearance: own answers "Yes" and "No"
  // with the park's "No" and "Later" give "Yes", "No", "Later". The first of them becomes the
  // primary button, so the order matters.
  const all = new Set([...own, ...options])
  // Buttons and form both end here. Blank text sends nothing; " Yes " goes out as "Yes". The draft
  // is dropped after that, also when a button was pressed while something stood in the field.
  const answer = (text: string): void => {
    if (!text.trim()) return
    onAnswer(text.trim())
    setTyped(undefined)
  }
  return (
    <>
      {all.size > 0 && (
        <div className="card-buttons worded">
          {[...all].map((option, place) => {
            // An option of the agent's is shown and sent just as it was worded. For others
            // parkChoice may give a name, which then replaces the option both on the button and in
            // the answer and brings its hint; without one the option stands as it is, with no tip.
            const choice = agents.includes(option) ? undefined : parkChoice(option)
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
      {/* Nobody here works on it who could hear more. */}
      {reason !== 'elsewhere' && (
        <form
          className="card-answer"
          onSubmit={event => {
            // The browser would otherwise submit the form itself and load a page in place of the
            // window's.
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
      )}
    </>
  )
}

/** Finished work that couldn't be merged. */
export const MergeErrorPanel = ({ card, office, act }: NeedProps) => {
  const view = useView()
  // May give nothing to open files with, and then the button for that is left out.
  const open = useOpenFromTop()
  const error = mergeError(card)
  if (!error) return null
  const { reason, detail, files = [], titleRefused, onGitHub } = error
  // With no files this is falsy, which removes both buttons that deal with files.
  const names = files.join(', ')
  // A card may have no worktree, and a worktree no pull request. The chain then ends in undefined,
  // and another pull request isn't offered.
  const isClosed = office.worktrees[card.id]?.pr?.isClosed
  return (
    <NeedPanel reason={reason}>
      {view === 'developer' && detail && <pre className="printed">{detail}</pre>}
      {titleRefused && <NewTitle card={card} act={act} />}
      <div className="card-buttons">
        {isClosed && (
          <Button kind="primary" onClick={() => act({ type: 'card_land', id: card.id, how: 'pr' })}>
            Open another pull request
          </Button>
        )}
        {/* What holds it up on GitHub, or in its title, would do so again. */}
        <Button
          kind={onGitHub || titleRefused ? 'secondary' : 'primary'}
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
          <Button kind="quiet" tip={names} onClick={() => void open(files)}>
            Open the files
          </Button>
        )}
      </div>
    </NeedPanel>
  )
}

/** It merges as soon as it has another title. */
const NewTitle = ({ card: { id, title }, act }: Omit<NeedProps, 'office'>) => {
  // The card's present title fills the field until a draft exists. The draft's key holds the
  // card's id, apart from the key for its answers, so the two texts don't mix.
  const [typed = title, setTyped] = useBriefDraft(`card:${id}:title`)
  // Trimmed before it is compared and saved: "Fix login " typed over "Fix login" counts as no
  // change, and the button stays disabled.
  const named = typed.trim()
  return (
    <form
      className="card-answer"
      onSubmit={event => {
        event.preventDefault()
        act({ type: 'card_save', card: { id, title: named } })
        // With the draft gone the field goes back to the title that the card itself has, rather
        // than to what was typed earlier.
        setTyped(undefined)
      }}
    >
      <TextField aria-label="Title that your project's rule allows" value={typed} onChange={setTyped} />
      <Button type="submit" disabled={!named || named === title}>
        Rename and merge
      </Button>
    </form>
  )
}

type NeedPanelProps = {
  /**
   * The heading. When the panel calls nobody it is also the section's accessible name, in place of
   * "Needs you".
   */
  readonly reason: string
  /** What goes on by itself calls nobody, though they may hurry it on. */
  readonly isCall?: boolean
  readonly children: ReactNode
}

/** It takes the focus itself that went away with an earlier question, so that the next press answers nothing yet. */
const NeedPanel = ({ reason, isCall = true, children }: NeedPanelProps) => (
  <section
    ref={takeLostFocus}
    tabIndex={-1}
    className={classes('card-panel', isCall && 'card-need')}
    aria-label={isCall ? 'Needs you' : reason}
  >
    <header>
      {isCall && <Chip tone="warn">Needs you</Chip>}
      <h3>{visibleText(reason)}</h3>
    </header>
    {children}
  </section>
)
