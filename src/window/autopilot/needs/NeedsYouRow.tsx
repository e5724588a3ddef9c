/*
 * Draws one blocker of a run with its main button, the fields that button may need, a menu of
 * other fixes and folded details. The kind of blocker decides which fields appear, and mainDeed
 * turns the blocker and what was typed into the one thing the button does. Most fixes end in send,
 * which passes an autopilot_fix action to act; some open an agent, the lead's chat or the
 * connection dialog instead. A typed answer is held as a draft under the card and its question,
 * while the new cap is plain state of the row.
 */
import type { KeyboardEvent } from 'react'
import { useState } from 'react'
import { unique } from '../../../shared/basics/lists'
import { dotted } from '../../../shared/basics/words'
import type { BoardCard } from '../../../shared/board/board'
import { cardsById } from '../../../shared/board/cardIndex'
import type { Blocker, BlockerFixKind } from '../../../shared/planning/autopilot'
import { raisedCap, runSpend } from '../../../shared/planning/runLines'
import { blockerText, endsByItself, freesLine, money } from '../../../shared/planning/runWords'
import { findTask } from '../../../shared/tasks/taskStates'
import { raise } from '../../app/appEvents'
import { tasksById } from '../../app/state/taskList'
import { useBriefDraft } from '../../board/brief/drafts'
import { askOf } from '../../board/status/askOf'
import { visibleStep, visibleText } from '../../markdown/visibleText'
import { useOpenFromTop } from '../../code/files/useOpenFromTop'
import { AmountField } from '../../ui/fields/AmountField'
import { Button } from '../../ui/buttons/Button'
import { classes } from '../../ui/classes'
import { Chip } from '../../ui/signs/Chip'
import { Count } from '../../ui/signs/Count'
import { MenuItem } from '../../ui/overlays/Menu'
import { MenuButton } from '../../ui/buttons/MenuButton'
import { TextField } from '../../ui/fields/TextField'
import { CardName } from '../CardName'
import { Fold } from '../Fold'
import { readCap } from '../readCap'
import type { TabProps } from '../tabRules'

type NeedsYouRowProps = TabProps & {
  readonly blocker: Blocker
  /** Its place in the list, from 1. */
  readonly number: number
  /**
   * Decides whether a sign-in fix opens the connection dialog or is sent to the run.
   */
  readonly signedIn: boolean
  readonly onOpenAgent: (agentId: string) => void
}

/** One thing that holds a run up, with the one button that clears it. */
export const NeedsYouRow = (props: NeedsYouRowProps) => {
  const { blocker, number, signedIn, office, act, onOpenCard, onOpenAgent } = props
  const { id: blockerId, kind, cardId, primary, askerId } = blocker
  const { autopilot: run, board, tasks } = office
  // A run without a cap counts as 0 in the comparisons below.
  const { budgetUsd: cap = 0 } = run
  // A budget blocker that names a card is about that card, so it gets neither the cap field nor
  // the spending sum.
  const isRunCap = kind === 'budget' && !cardId
  const spent = isRunCap ? runSpend(run, board) : 0
  // The suggestion is worked out once, when the row is first drawn. NeedsYou puts the budget into
  // the key of a row without a card, so a changed cap makes a new row with a new suggestion.
  const [newCap, setNewCap] = useState(() => String(raisedCap(run, board)))
  const card = cardId ? cardsById(board).get(cardId) : undefined
  // The key includes the time the question was asked, so a later question on the same card starts
  // with its own empty answer.
  const [answer = '', setAnswer] = useBriefDraft(`card:${cardId}:answer:${card?.needsInput?.since}`)
  const asked = card?.needsInput && askOf(card.needsInput, findTask(tasksById(tasks), card.taskId))
  // Options from the card's question come first, then those of the blocker. ['Yes', 'No'] and
  // ['No', 'Later'] give Yes, No, Later; the texts must differ because they are the keys of the
  // buttons.
  const options = unique([...(asked?.options ?? []), ...(blocker.options ?? [])])
  const title = visibleText(blocker.title)
  const { reason, label } = blockerText(blocker, 'developer')
  const frees = freesLine(blocker)
  // True for a blocker that passes without the user. Its button is then never the primary one,
  // even in first place, and its number isn't marked as wanting an answer.
  const goesOn = endsByItself(blocker)

  // Used by the main button, the option buttons and the menu alike. The draft is dropped first,
  // whichever fix is sent, so an old answer doesn't stay behind.
  const send = (fix: BlockerFixKind, more?: { readonly answer: string } | { readonly usd: number }): void => {
    setAnswer(undefined)
    act({ type: 'autopilot_fix', blockerId, fix, ...more })
  }
  /** What the main button does; nothing while what it needs isn't typed. */
  const mainDeed = (): (() => void) | undefined => {
    // The order of these checks matters: an asking agent comes before any fix, as its question is
    // answered in that agent's own place and the answer field isn't drawn for it.
    if (askerId) return () => onOpenAgent(askerId)
    if (primary.fix === 'answer')
      return answer.trim() ? () => send('answer', { answer: answer.trim() }) : undefined
    if (isRunCap) {
      // An amount that can't be read counts as 0. The new cap must be above both the old cap and
      // what was spent: with a cap of 20 and 26 spent, 25 leaves the button disabled and 30 is
      // sent.
      const usd = readCap(newCap)?.amount ?? 0
      return usd > Math.max(cap, spent) ? () => send('raise-budget', { usd }) : undefined
    }
    if (primary.fix === 'see-replan') return () => raise('app:talk-to-lead')
    const plans = blocker.ofService === true
    // Signing in needs the dialog when the blocker concerns the service or nobody is signed in.
    // Otherwise the connection is already there, and the fix falls through to send below.
    if (primary.fix === 'sign-in' && (plans || !signedIn)) {
      return () => raise('app:open-connection', { plans })
    }
    return () => send(primary.fix)
  }
  // Button and Enter key share this one result, so Enter can't do what the disabled button
  // wouldn't.
  const main = mainDeed()
  const mainOnEnter = ({ key, nativeEvent }: KeyboardEvent): void => {
    // Enter that only confirms a word in an input method must not send the answer.
    if (key === 'Enter' && !nativeEvent.isComposing) main?.()
  }

  return (
    <li className={classes('run-need card', goesOn && 'run-need-passing')} data-kind={kind}>
      <Count wants={goesOn ? undefined : 'an answer'}>{number}</Count>
      <header>
        {cardId ? (
          <CardName card={{ cardId, title: blocker.title }} onOpenCard={onOpenCard} />
        ) : (
          <span className="clip" data-tip={title}>
            {title}
          </span>
        )}
        {frees && <Chip>{frees}</Chip>}
        <Button
          className="push"
          kind={number === 1 && !goesOn ? 'primary' : 'soft'}
          size="small"
          disabled={!main}
          onClick={main}
        >
          {label}
        </Button>
        <More {...{ blocker, onOpenCard }} onFix={send} />
      </header>
      <p className="muted">{visibleText(reason)}</p>
      {kind === 'question' && !askerId && (
        <>
          <p className="run-need-question">{visibleText(card?.needsInput?.question ?? blocker.reason)}</p>
          {asked?.text && <pre className="printed">{visibleStep(asked.text)}</pre>}
          <div className="run-need-answers worded">
            {options.map((option, place) => (
              <Button
                key={option}
                kind={place ? 'secondary' : 'soft'}
                onClick={() => send('answer', { answer: option })}
              >
                {visibleText(option)}
              </Button>
            ))}
            <TextField
              aria-label={`Your answer for ${title}`}
              placeholder={options.length ? 'Or type your own answer' : 'Your answer'}
              value={answer}
              onChange={setAnswer}
              onKeyDown={mainOnEnter}
            />
          </div>
        </>
      )}
      {isRunCap && (
        <div className="run-need-cap num">
          New cap $
          <AmountField
            aria-label="New spending cap"
            least={Math.ceil(Math.max(cap, spent)) + 1}
            value={newCap}
            onChange={setNewCap}
            onKeyDown={mainOnEnter}
          />
          <span className="muted">{dotted(`now ${money(cap)}`, spent > cap && `${money(spent)} spent`)}</span>
        </div>
      )}
      <Details {...{ blocker, card }} />
    </li>
  )
}

/**
 * The menu gets send as onFix but can pass only the kind of fix, so it carries no answer or
 * amount.
 */
type MoreProps = Pick<NeedsYouRowProps, 'blocker' | 'onOpenCard'> & {
  readonly onFix: (fix: BlockerFixKind) => void
}

const More = ({ blocker: { title, cardId, secondary, files = [] }, onFix, onOpenCard }: MoreProps) => {
  // May give nothing, in which case the item for the files is left out. The hook stands before the
  // early return to keep the order of hooks the same.
  const open = useOpenFromTop()
  // Files alone don't bring up the menu: it needs a secondary fix or a card.
  if (!secondary.length && !cardId) return null
  return (
    <MenuButton
      icon="more"
      size="small"
      label={`More for ${visibleText(title)}`}
      tip="More"
      align="end"
      closeOnLeave
      menu={
        <>
          {secondary.map(({ fix, label }) => (
            <MenuItem key={fix} onClick={() => onFix(fix)}>
              {label}
            </MenuItem>
          ))}
          {open && files.length > 0 && (
            <MenuItem tip={files.join(', ')} onClick={() => void open(files)}>
              Open the files
            </MenuItem>
          )}
          {cardId && <MenuItem onClick={() => onOpenCard(cardId)}>Open card</MenuItem>}
        </>
      }
    />
  )
}

/**
 * Gathers the facts behind the blocker as name and value pairs, folded away until asked for.
 */
const Details = ({ blocker, card }: { readonly blocker: Blocker; readonly card: BoardCard | undefined }) => {
  const { kind, cardId, files, detail, reason } = blocker
  // Rows without a value are dropped by the flatMap. For a review, question or replan no error is
  // listed; for other kinds an empty detail falls back to the reason.
  const rows = Object.entries({
    Task: card?.taskId,
    Card: cardId,
    Branch: card?.branch,
    Files: files?.join(', '),
    Error: ['review', 'question', 'replan'].includes(kind) ? undefined : detail || reason,
  }).flatMap(([name, value]) => (value ? [{ name, value: visibleText(value) }] : []))
  // With no facts at all, not even the fold's line is drawn.
  if (!rows.length) return null
  return (
    <Fold className="run-need-details" summary="Details">
      <dl>
        {rows.map(({ name, value }) => (
          <div key={name}>
            <dt>{name}</dt>
            <dd data-tip={value}>{value}</dd>
          </div>
        ))}
      </dl>
    </Fold>
  )
}
