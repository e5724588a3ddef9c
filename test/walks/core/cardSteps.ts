/** What the person does with cards that have branches of their own, and how an agent's turn ends. */
import type { CardShop } from './cardShop'
import type { HeldTurn } from './model'
import { step, type Step, type World } from './walk'

/**
 * Steps of a walk over cards that each have work of their own. Each step pairs a function that
 * lists what it could act on right now with one that acts on a single entry and returns a sentence
 * telling what happened. The person's steps change the board through the computer, which then
 * waits until everything but the held turns stands still. Those turns go on until something ends
 * them, which `TURN_ENDS` does with a reply.
 */
type Place = World & CardShop

const REVIEWS = { off: 'nobody', 'agent+human': 'an agent and the person', agent: 'an agent' } as const

/**
 * The card as it was when the turn began comes first, then the id that a review's item carries. A
 * turn for neither gives an empty string.
 */
export const cardOf = ({ call }: Pick<HeldTurn, 'call'>): string =>
  call.asker?.card?.id ?? call.asker?.item.reviewCardId ?? ''

export const whose = ({ call }: HeldTurn): string => `${call.asker?.name}, at ${cardOf({ call })},`

export const TURN_ENDS: Step<Place> = step(
  ({ computer }) => computer.turns,
  async (shop, turn) => {
    // A turn with a card to review must give a verdict, while any other just says that it is done.
    turn.reply(turn.call.asker?.item.reviewCardId ? 'VERDICT: PASS' : 'Done.')
    await shop.settle()
    return `${whose(turn)} is done.`
  },
  6,
)

export const BOARD_STEPS: readonly Step<Place>[] = [
  step(
    ({ isOpen }) => ['ada', 'ben'].filter(() => isOpen),
    async (shop, assignee) => {
      // Counted up before use and never down here, so no id comes twice: from 0, the first card is
      // c1, with the file c1.txt.
      shop.cards += 1
      const id = `c${shop.cards}`
      const brief = { problem: `${id} is missing.`, solution: `Make ${id}.`, doneWhen: `${id} is there.` }
      const card = {
        id,
        title: `Card ${id}`,
        assignee,
        column: 'todo',
        files: [`${id}.txt`],
        ...brief,
      } as const
      await shop.computer.act({ type: 'card_save', card })
      await shop.start(id)
      return `The person has ${shop.office.nameOf(assignee)} start ${id}.`
    },
    4,
  ),
  step(
    shop => shop.cardsIn('todo').filter(card => !shop.office.isRunning(card)),
    async (shop, { id }) => {
      await shop.start(id)
      return `The person starts ${id} again.`
    },
    2,
  ),
  step(
    shop => shop.cardsIn('review'),
    async ({ computer }, { id }) => {
      await computer.act({ type: 'card_review', id, decision: 'approve' })
      return `The person approves ${id}.`
    },
    3,
  ),
  step(
    shop => shop.cardsIn('review', 'done'),
    async ({ computer }, { id }) => {
      await computer.act({ type: 'card_review', id, decision: 'send_back', note: 'More, please.' })
      return `The person sends ${id} back.`
    },
  ),
  step(
    shop => shop.cardsIn('doing', 'review').filter(({ needsInput }) => needsInput),
    async ({ computer }, { id, needsInput }) => {
      // Options "Blue" and "Red" give "Blue"; a missing or empty list gives "Yes".
      const answer = needsInput?.options?.[0] ?? 'Yes'
      await computer.act({ type: 'card_answer', id, answer })
      return `The person answers ${id} (${needsInput?.question}): ${answer}.`
    },
    2,
  ),
  step(
    shop => shop.cardsIn('doing', 'review', 'todo').filter(({ id }) => shop.office.state.worktrees.has(id)),
    async (shop, { id }) => {
      await shop.computer.act({ type: 'card_land', id, how: 'discard' })
      // The action returns no result, so whether the worktree is still there tells if it was
      // refused.
      const isGone = !shop.office.state.worktrees.has(id)
      if (isGone) shop.putAway(id, 'been taken out')
      return `The person throws the work on ${id} away${isGone ? '' : ', which is refused'}.`
    },
  ),
  step(
    ({ isOpen }) => (isOpen ? (['off', 'agent+human', 'agent'] as const) : []),
    async ({ computer }, reviewMode) => {
      computer.set({ reviewMode })
      // Unlike `act`, `set` doesn't wait by itself.
      await computer.settle()
      return `From now on, work is reviewed by ${REVIEWS[reviewMode]}.`
    },
  ),
]
