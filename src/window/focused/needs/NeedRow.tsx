/*
 * Draws one item that needs the owner and lets them deal with it on the spot. `NeedRow` reads the
 * office and boils it down to a small `Facts` value; `Row` draws from that and is skipped while
 * its props are equal by value. Most presses and typed words become an office action that goes
 * through `useReply`, which also holds the draft and whether it was sent, and from there to
 * `host.act`. Other buttons open a place from `usePlaces` or the manager's chat. Anything new that
 * a row shows from the office has to be added to `Facts`.
 */
import { memo, useMemo } from 'react'
import { sameValue } from '../../../shared/basics/sameValue'
import { cardsById } from '../../../shared/board/cardIndex'
import { approveDoes } from '../../../shared/board/reviewMarks'
import type { OfficeAction } from '../../../shared/channels/actions'
import type { JobPreview } from '../../../shared/focused/jobs/jobTexts'
import { cardPreview } from '../../../shared/focused/jobs/jobTexts'
import { cardAnswer } from '../../../shared/focused/jobs/stuckStory'
import { fixAction, withAmount } from '../../../shared/focused/needs/blockers'
import type { NeedButton, NeedPlace, NeedsYouItem } from '../../../shared/focused/needs/items'
import { aboutNeed } from '../../../shared/focused/needs/items'
import { nameIn } from '../../../shared/focused/plainWords'
import { raisedCap } from '../../../shared/planning/runLines'
import { runBlockers } from '../../../shared/planning/runWords'
import type { Portrayed } from '../../agents/Avatar'
import { Avatar } from '../../agents/Avatar'
import type { OfficeState } from '../../app/state/officeState'
import { tasksById } from '../../app/state/taskList'
import { openCard } from '../../board/cardOpen'
import { AskCard } from '../../chat/asks/AskCard'
import { StepWhy } from '../../chat/asks/StepWhy'
import { visibleText } from '../../markdown/visibleText'
import type { ButtonKind } from '../../ui/buttons/Button'
import { Button } from '../../ui/buttons/Button'
import { classes } from '../../ui/classes'
import { HireDuties } from '../cards/HireDuties'
import { isAsked } from '../dock/homeAsks'
import { ReplyBox } from '../jobs/ReplyBox'
import { StuckStory } from '../jobs/StuckStory'
import { useReply } from '../jobs/useReply'
import { Answers, Preview, SecondLine } from './needParts'
import './NeedRow.css'

/** What a row can do. A place that is absent has no screen, and no button leads there. */
export type NeedHost = {
  readonly act: (action: OfficeAction) => void
  /** Opens the manager's chat with a line to begin with. */
  readonly onTalk: (draft: string) => void
  /** The owner presses what the manager answers in its chat. */
  readonly onAsk?: ((label: string) => void) | undefined
  readonly onOpenAgent: (id: string) => void
  readonly onConnection: () => void
  readonly onOpenDoc?: ((id: string) => void) | undefined
  readonly onOpenBoard?: (() => void) | undefined
  readonly onSettings?: (() => void) | undefined
}

type NeedRowProps = { readonly item: NeedsYouItem; readonly office: OfficeState; readonly host: NeedHost }

/** One thing that needs the owner, answered in place. It redraws only when what it shows has changed. */
export const NeedRow = ({ item, office, host }: NeedRowProps) => {
  const { id, cardId, kind, question, from, step } = item
  const { agents, board, tasks, notes, autopilot } = office
  // A question counts even when its text is empty, since only undefined means that there is none.
  const showsWork = kind === 'review' || question !== undefined
  // Depends on the three office fields that it reads and not on `office`, so other changes there
  // don't build the preview again.
  const preview = useMemo(
    () => (showsWork ? cardPreview({ board, tasks: tasksById(tasks), notes }, cardId) : {}),
    [showsWork, board, tasks, notes, cardId],
  )
  const manager = agents.find(({ orchestrator }) => orchestrator)
  // An item from nobody, or from someone who has left, gets the manager's face.
  const face = agents.find(agent => agent.id === from) ?? manager
  const card = kind === 'review' ? cardsById(board).get(cardId) : undefined
  // Made anew on each render, so it must stay something that can be compared by value. The face is
  // copied field by field for the same reason: passing the whole agent would redraw the row
  // whenever anything else about that agent changed.
  const facts: Facts = {
    face: face && { id: face.id, name: face.name, role: face.role, icon: face.icon },
    managerName: manager?.name,
    asker: nameIn(agents, step?.agentId) ?? 'your hire',
    preview,
    approval: card && approveDoes(card),
    isBlocker: runBlockers(autopilot).some(blocker => blocker.id === id),
    raisedCapUsd: id === 'budget' ? raisedCap(autopilot, board) : 0,
  }
  return <Row {...{ item, facts, host }} />
}

/** All that a row knows of the office. */
type Facts = {
  readonly face: Portrayed | undefined
  readonly managerName: string | undefined
  /** Who wants to take the step. */
  readonly asker: string
  readonly preview: JobPreview
  /** What Approve does. */
  readonly approval: string | undefined
  readonly isBlocker: boolean
  /**
   * Worked out only for the item with the id 'budget', and 0 for the others.
   */
  readonly raisedCapUsd: number
}

type RowProps = { readonly item: NeedsYouItem; readonly facts: Facts; readonly host: NeedHost }

/**
 * The default comparison by reference would never match, because `facts` is a new object each
 * time; `sameValue` at the end looks at the contents.
 */
const Row = memo(({ item, facts, host }: RowProps) => {
  // The key joins id and cause, so an item that comes back under the same id for another cause has
  // a reply of its own. Every action sent this way passes `withAmount` with the raised cap before
  // it reaches the host.
  const reply = useReply(`${item.id} ${item.cause}`, action =>
    host.act(withAmount(action, facts.raisedCapUsd)),
  )
  const { text, isWriting, isSent: done, setText, setWriting, send } = reply
  const places = usePlaces(item, facts.preview, host)
  const { title, sentence, buttons, cardId, covers, hire, story, step, ask, question } = item
  const { face, managerName, preview, approval } = facts
  const { act, onOpenDoc } = host

  // Does nothing for an item without a card. An item that blocks the run sends its fix with the
  // words added; any other answers the card itself.
  const answer = (said: string): void => {
    if (cardId)
      send(facts.isBlocker ? { ...fixAction(item, 'answer'), answer: said } : cardAnswer(cardId, said))
  }
  const sendBack = (note: string): void => {
    if (cardId) send({ type: 'card_review', id: cardId, decision: 'send_back', note })
  }
  // The order matters: an action comes first, then a place to open, then talk. A button with none
  // of these sends work back: its first press opens the box, and a press while the box is open
  // sends the trimmed note. The result is undefined when the place has no screen.
  const pressOf = ({ label, action, open, talk }: NeedButton): (() => void) | undefined => {
    if (action) {
      return () => {
        if (isAsked(action)) host.onAsk?.(label)
        send(action)
      }
    }
    if (open) return places[open]
    if (talk) return () => host.onTalk(aboutNeed(title))
    return isWriting ? () => sendBack(text.trim()) : () => setWriting(true)
  }
  // Buttons that lead nowhere are dropped before the kinds are given out. If the first of three is
  // dropped, the second gets `first` and the third is quiet. A send-back button is disabled while
  // its box is open and blank, so no empty note goes out from here.
  const draw = (shown: readonly NeedButton[], first: ButtonKind) =>
    shown.filter(pressOf).map((button, at) => (
      <Button
        key={button.label}
        kind={at ? 'quiet' : first}
        disabled={done || (button.sendBack && isWriting && !text.trim())}
        data-opens-box={button.sendBack}
        onClick={pressOf(button)}
      >
        {button.label}
      </Button>
    ))
  const box = { value: text, disabled: done, onChange: setText }
  const close = (): void => setWriting(false)
  // Needs both a document and a host that can open one, as the labels then promise a document and
  // not the job.
  const hasDoc = Boolean(preview.docId && onOpenDoc)

  // A story takes the place of a step, and a step that of the plain second line. With a story the
  // reply boxes and the button row stay away: `StuckStory` gets `reply` itself, and only the
  // dismiss buttons are handed to it. A question's buttons are drawn by `Answers`.
  return (
    <article className={classes('card need', done && 'need-done')} aria-label={title}>
      {face && <Avatar agent={face} />}
      <div className="need-body">
        <div className="need-text">
          <h3 className="clip" data-tip={covers && visibleText(`${title}\n${covers}`)}>
            {places.card ? (
              <button type="button" className="clip" onClick={places.card}>
                {visibleText(title)}
              </button>
            ) : (
              visibleText(title)
            )}
          </h3>
          {story ? (
            <StuckStory
              {...{ story, reply, onOpenDoc }}
              extra={buttons.filter(({ action }) => action?.type === 'inbox_dismiss')}
            />
          ) : step ? (
            <StepWhy request={step} name={facts.asker} lead={sentence} />
          ) : (
            <SecondLine {...item} />
          )}
          {hire && <HireDuties hire={hire} />}
          {approval && <Preview {...{ item, preview, approval, hasDoc }} onOpen={places.read} />}
          {question !== undefined && (
            <Answers
              {...{ item, preview, hasDoc, managerName, done }}
              onOpen={places.read}
              onAnswer={send}
              onWrite={isWriting ? undefined : () => setWriting(true)}
            />
          )}
          {isWriting &&
            !story &&
            (question === undefined ? (
              <ReplyBox
                {...box}
                bare
                label={`What should change in ${title}`}
                placeholder="What should change?"
                onSend={sendBack}
                onClose={close}
              />
            ) : (
              <ReplyBox
                {...box}
                label={`Your answer for ${title}`}
                placeholder="Type your answer"
                onSend={answer}
                onClose={close}
              />
            ))}
          {ask && <AskCard compact request={ask} {...{ act, managerName }} />}
        </div>
        {item.kind !== 'question' && !story && <div className="need-buttons">{draw(buttons, 'soft')}</div>}
      </div>
    </article>
  )
}, sameValue)

/** The way to each place that an item's buttons may open, where there is one. */
const usePlaces = (
  { cardId, agentId, firstJob }: NeedsYouItem,
  { docId }: JobPreview,
  { act, onOpenAgent, onOpenDoc, ...host }: NeedHost,
): Readonly<Partial<Record<NeedPlace, () => void>>> => {
  const card = cardId ? () => openCard(cardId) : undefined
  // The document if there is one and the host can show it, or else the card. Without either it is
  // undefined, and so is `read`.
  const work = docId && onOpenDoc ? () => onOpenDoc(docId) : card
  return {
    card,
    read:
      work &&
      (() => {
        // Reading the first job also marks it as seen, and this is sent before the place opens.
        if (firstJob) act({ type: 'first_job_seen' })
        work()
      }),
    agent: agentId ? () => onOpenAgent(agentId) : undefined,
    board: host.onOpenBoard,
    settings: host.onSettings,
    connection: host.onConnection,
  }
}
