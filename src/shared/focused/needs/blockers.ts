/** What holds an Autopilot run up, in the owner's words. */
import type { BoardCard } from '../../board/board'
import { isPerson } from '../../board/people'
import { checkerName, readyToSend } from '../../board/reviewMarks'
import { changesElsewhere } from '../../board/workReport'
import type { ActionOf, OfficeAction } from '../../channels/actions'
import type { Blocker, BlockerFixKind } from '../../planning/autopilot'
import { GOES_ON_ELSEWHERE, SPRINT_PAUSED } from '../../planning/run/blockers'
import { IT_WAS_STOPPED, YOU_STOPPED_IT } from '../../tasks/taskStates'
import { backToPlanned, stuckTitle } from '../jobs/stuckStory'
import { type Named, plainWords } from '../plainWords'
import {
  answerButtons,
  ASK_FOR_CHANGE,
  forJob,
  fromLine,
  line,
  type NeedButton,
  type NeedsYouItem,
  questionTitle,
  SEND_BACK,
  SIGN_IN,
  toLookAt,
} from './items'

/**
 * Turns one blocker of a run into the item the owner sees. agentId is whoever worked on it;
 * without one, a review is taken as work done on a teammate's computer. The card may be missing,
 * so the cases that read it have a fallback.
 */
export const fromBlocker = (
  blocker: Blocker,
  card: BoardCard | undefined,
  name: string | undefined,
  agents: Named,
  agentId?: string,
): NeedsYouItem => {
  const { id, kind, title, cardId, unblocks } = blocker
  const base = { id, title, cardId, from: agentId }
  const from = fromLine(name)
  const button = (label: string, fix: BlockerFixKind): NeedButton => ({
    label,
    action: fixAction(blocker, fix),
  })
  const skip = button('Skip it', 'skip')
  const tryAgain = button('Try again', 'try-again')
  const keepGoing = button('Keep going', 'carry-on')
  // Later spreads in the cases override these fields, which is how some kinds replace the
  // blocker's own title.
  const item = (of: NeedsYouItem['kind'], sentence: string, ...buttons: NeedButton[]): NeedsYouItem => ({
    ...base,
    kind: of,
    sentence,
    buttons,
  })
  // For a job that broke off: the title says who got stuck instead of just naming the job, and
  // skipping is offered beside the one way to go on.
  const stuck = (sentence: string, first: NeedButton): NeedsYouItem => ({
    ...item('failed', sentence, first, skip),
    title: stuckTitle(title, name),
    stopped: 'danger',
  })

  switch (kind) {
    case 'review': {
      const approve = button('Approve', 'approve')
      const more =
        unblocks > 0 && `${unblocks} more ${unblocks === 1 ? 'piece' : 'pieces'} of work can start after`
      // Without a task here, a teammate's computer did it.
      const elsewhere = card && agentId === undefined ? changesElsewhere(card, undefined) : undefined
      const [words, ways] = toLookAt(elsewhere)
      // A card that is ready to send names its checker and drops the words and extra buttons from
      // toLookAt, even if the work was done elsewhere. Otherwise the last button depends on where
      // the work was done: sending it back if elsewhere, asking for a change if here.
      return card && readyToSend(card)
        ? item(
            'review',
            line(from, `Checked by ${checkerName(card, agents)}`, 'Ready to send', more),
            approve,
            SEND_BACK,
          )
        : item('review', line(from, words, more), approve, ...ways, elsewhere ? SEND_BACK : ASK_FOR_CHANGE)
    }
    case 'question': {
      // Each option becomes a fix of kind 'answer' with the chosen text added, so the blocker's id
      // travels with the reply.
      const answers = answerButtons(blocker.options, answer => ({ ...fixAction(blocker, 'answer'), answer }))
      // The job moves to the sentence because the title now says who asks. The card's own question
      // comes first; the blocker's reason, put in plain words, stands in when the card has none.
      return {
        ...item('question', forJob(title) ?? '', ...answers),
        title: questionTitle(name),
        question: card?.needsInput?.question ?? plainWords(blocker.reason),
      }
    }
    case 'budget': {
      // A card that was set aside has to be tried again; there is nothing to raise.
      const spendMore = button('Let it spend more', blocker.primary.fix)
      // A card id means that one job hit its limit, which can be skipped. Without one, the whole
      // team's cap was reached, and the remaining way on is to raise it.
      if (cardId) return item('budget', line(from, 'Reached its spending limit and stopped'), spendMore, skip)
      const raise = button('Raise the limit', 'raise-budget')
      return {
        ...item('budget', 'The team reached your spending limit and stopped', raise),
        title: 'Spending limit',
      }
    }
    case 'account': {
      // The order of these checks matters. A missing resume time is read as being signed out, so
      // the connection and credit cases have to return first, or they could ask the owner to sign
      // in for nothing.
      if (blocker.forPerson) {
        const text = line(
          "Your AI plan's answers keep breaking off, and each try costs",
          'Work waits for you',
        )
        return { ...item('account', text, button('Try now', 'carry-on')), title: 'Bad connection' }
      }
      if (blocker.isUnreached) {
        const text = line("Your AI plan can't be reached", 'The team picks up again by itself')
        return { ...item('account', text, button('Try now', 'carry-on')), title: 'No connection' }
      }
      if (blocker.needsCredit) {
        const text = 'Your AI plan has no credit left, so work waits until you add some'
        return { ...item('account', text, button('Try now', 'carry-on')), title: 'Add credit' }
      }
      // No time to resume and none of the causes above leaves the sign-in, the one account case
      // whose button isn't "Try now".
      if (blocker.resumesAt === undefined) {
        return {
          ...item('account', "You're signed out of your AI plan, so nothing can start", SIGN_IN),
          title: 'Sign in',
        }
      }
      const sentence = line("Your AI plan's limit is reached for now", 'The team picks up again by itself')
      return { ...item('account', sentence, button('Try now', 'carry-on')), title: 'Usage limit' }
    }
    case 'out-of-turns':
      return stuck('It took longer than expected', keepGoing)
    case 'stuck':
      // The last character is cut off because the sentences on these items are written without a
      // closing full stop. The other reasons are mapped to fixed wording instead of being shown as
      // they are.
      if (blocker.reason === GOES_ON_ELSEWHERE) return stuck(blocker.reason.slice(0, -1), keepGoing)
      return stuck(blocker.reason === SPRINT_PAUSED ? LIMIT_REACHED : WAITS_IN_VAIN, keepGoing)
    case 'conflict':
      // When a person has the card, trying again would only clash again with no agent to sort it
      // out, so it goes back to the planned column through a card answer. Without a card, the
      // ordinary retry applies.
      return stuck(
        'It clashed with other finished work',
        card && isPerson(card.assignee) ? backToPlanned(card.id) : tryAgain,
      )
    // Built with item, not stuck: the work itself is finished, so the job keeps its own title and
    // gets no stopped mark. With files in the way the button sends 'save-edits'; with an empty or
    // missing list it sends 'try-again'.
    case 'merge': {
      const { why, label } = notAdded(blocker.files)
      return item(
        'failed',
        line(from, why),
        button(label, blocker.files?.length ? 'save-edits' : 'try-again'),
        skip,
      )
    }
    default:
      // A job that was stopped on purpose gets a warning and keeps its title; any other reason
      // counts as a failure, and its text is replaced by a general sentence.
      if (blocker.reason === YOU_STOPPED_IT || blocker.reason === IT_WAS_STOPPED)
        return { ...item('failed', blocker.reason.slice(0, -1), tryAgain, skip), stopped: 'warn' }
      return stuck('It ran into a problem', tryAgain)
  }
}

const LIMIT_REACHED = 'Its part of the plan reached its spending limit'

export const WAITS_IN_VAIN = "It's waiting on other work that can't finish first"

/** Why finished work didn't land, by the owner's own files in its way, and the button that lands it. */
export const notAdded = (files: readonly string[] = []): { readonly why: string; readonly label: string } =>
  files.length
    ? {
        why: 'Finished, but your own changes to the same files are in the way',
        label: 'Keep my changes and add this',
      }
    : { why: "Finished, but couldn't be added to your business", label: 'Try again' }

/**
 * Returns the specific action type so that callers can add to it: an answer for a question, an
 * amount for the run's cap.
 */
export const fixAction = ({ id }: Pick<Blocker, 'id'>, fix: BlockerFixKind): ActionOf<'autopilot_fix'> => ({
  type: 'autopilot_fix',
  blockerId: id,
  fix,
})

/** A button's action as it is sent: raising the run's cap takes an amount. */
export const withAmount = (action: OfficeAction, usd: number): OfficeAction =>
  action.type === 'autopilot_fix' && action.blockerId === 'budget' && action.fix === 'raise-budget'
    ? { ...action, usd }
    : action
