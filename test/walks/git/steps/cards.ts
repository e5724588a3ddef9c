/** What the person does with cards, and with the app itself. */
import { promote } from '../../../../src/main/checks/promote'
import { gitSync } from '../../../../src/main/git/remote'
import { endApp, ENDS, startsApp } from '../../core/ends'
import { step, type Step } from '../../core/walk'
import { WORK, type Workshop } from '../workshop'

const REVIEWS = { off: 'nobody', 'agent+human': 'an agent and the person', agent: 'an agent' } as const

export const CARD_STEPS: readonly Step<Workshop>[] = [
  step(
    ({ isOpen }) => ['ada', 'ben'].filter(() => isOpen),
    async (shop, assignee) => {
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
      const answer = needsInput?.options?.[0] ?? 'Yes'
      await computer.act({ type: 'card_answer', id, answer })
      return `The person answers ${id} (${needsInput?.question}): ${answer}.`
    },
    2,
  ),
  step(
    shop => shop.cardsIn('review').filter(({ landError }) => landError?.files),
    async ({ computer }, { id }) => {
      await computer.act({ type: 'card_save_edits', id })
      return `The person has their edits saved for ${id}.`
    },
    2,
  ),
  step(
    shop => shop.cardsIn('doing', 'review', 'todo').filter(({ id }) => shop.office.state.worktrees.has(id)),
    async (shop, { id }) => {
      await shop.computer.act({ type: 'card_land', id, how: 'discard' })
      const isGone = !shop.office.state.worktrees.has(id)
      if (isGone) shop.putAway(id, 'been taken out')
      return `The person throws the work on ${id} away${isGone ? '' : ', which is refused'}.`
    },
  ),
  step(
    shop => shop.cardsIn('doing', 'review', 'done'),
    async (shop, { id }) => {
      await shop.computer.act({ type: 'card_revert', id })
      const isGone = !shop.office.state.worktrees.has(id)
      if (isGone) shop.putAway(id, 'been set aside')
      return `The person undoes ${id}${isGone ? '' : ', which is refused'}.`
    },
  ),
  step(
    ({ isOpen, computer }) => (isOpen ? computer.office.state.turns.filter(({ undone }) => !undone) : []),
    async (shop, { id, agentId }) => {
      await shop.computer.act({ type: 'turn_undo', turnId: id })
      const isUndone = shop.office.state.turns.some(turn => turn.id === id && turn.undone)
      if (isUndone) shop.undo(id)
      return `The person undoes a turn of ${agentId}${isUndone ? '' : ', which is refused'}.`
    },
  ),
  step(
    ({ isOpen }) => [isOpen].filter(Boolean),
    async ({ computer, office }) => {
      const isolation = office.settings.isolation === 'shared' ? 'worktree' : 'shared'
      computer.set({ isolation })
      await computer.settle()
      const how = isolation === 'shared' ? 'everyone edits the same files' : 'each card gets a branch'
      return `From now on, ${how}.`
    },
  ),
  step(
    ({ isOpen }) => (isOpen ? (['off', 'agent+human', 'agent'] as const) : []),
    async ({ computer }, reviewMode) => {
      computer.set({ reviewMode })
      await computer.settle()
      return `From now on, work is reviewed by ${REVIEWS[reviewMode]}.`
    },
  ),
  step(
    shop => (shop.isOpen && shop.depth(`refs/heads/${WORK}`) > 0 ? [shop] : []),
    async ({ office, folder, computer }) => {
      const { checks, ...settings } = office.settings
      const unchecked = { ...settings, checks: { ...checks, command: '' } }
      const said = await promote(folder, unchecked, office.board.list, async () => '', 'merge').then(
        () => '',
        (error: unknown) => `, which fails: ${String(error)}`,
      )
      await computer.settle()
      return `The person promotes ${WORK}${said}.`
    },
  ),
  step(
    shop => (shop.isOpen && shop.isApart ? [shop] : []),
    async shop => {
      let said = ''
      const sync = (): Promise<unknown> =>
        gitSync(shop.folder).catch((error: unknown) => {
          said = `, which fails: ${String(error)}`
        })
      await shop.byHand('person', 'Sync', sync)
      await shop.settle()
      return `The person presses Sync${said}.`
    },
  ),
  step(
    ({ isOpen }) => (isOpen ? ENDS : []),
    ({ computer }, how) => endApp(computer, how),
  ),
  startsApp(),
]
