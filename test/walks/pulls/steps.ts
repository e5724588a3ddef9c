/** What happens to cards that land by pull requests: here, and on GitHub. */
import { MINUTE } from '../../../src/shared/basics/durations'
import { BOARD_STEPS, cardOf, TURN_ENDS, whose } from '../core/cardSteps'
import { endApp, ENDS, startsApp } from '../core/ends'
import { step, type Step } from '../core/walk'
import { BASE, type PullShop } from './pullShop'

const MERGES = ['SQUASH', 'MERGE'] as const
/**
 * The text is both the setting and the end of a sentence, as in “From now on, GitHub merges in a
 * queue.”
 */
const ANSWERS = ['at once', 'in a queue', 'refused', 'with an error afterwards'] as const
/**
 * Keyed by HTTP status codes. The words complete a sentence that starts with GitHub.
 */
const REFUSALS = { 401: 'wants a new sign-in', 403: 'has had too many requests' } as const

/**
 * These act on GitHub alone and neither settle nor let time pass, so the app may learn of several
 * of them at once later on.
 */
const onGitHub: readonly Step<PullShop>[] = [
  step(
    ({ openPulls }) => openPulls.flatMap(pull => MERGES.map(method => ({ pull, method }))),
    async ({ github }, { pull, method }) => {
      github.merge(pull.number, method)
      return `A teammate merges #${pull.number} on GitHub${method === 'SQUASH' ? ' as one commit' : ''}.`
    },
    2,
  ),
  step(
    ({ openPulls }) => openPulls,
    async (shop, pull) => {
      // The word is booked for the pull request's card, so once that card is done, the word has to
      // be on the base. A branch halvo/c3-logo belongs to c3, while a name of another form stands
      // for itself.
      const word = shop.word(shop.cardOf(pull))
      shop.github.commit(pull.headRefName, { [`${word}.txt`]: `${word}\n` })
      return `A teammate adds ${word} to #${pull.number}.`
    },
    2,
  ),
  step(
    ({ openPulls }) => openPulls,
    async ({ github }, { number }) => {
      github.update(number)
      return `A teammate brings #${number} up to date with ${BASE}.`
    },
  ),
  step(
    ({ openPulls }) =>
      openPulls.flatMap(pull => (['APPROVED', 'CHANGES_REQUESTED'] as const).map(state => ({ pull, state }))),
    async ({ github }, { pull: { number }, state }) => {
      github.review(number, state, 'As I see it.')
      return `A teammate ${state === 'APPROVED' ? 'approves' : 'asks for changes to'} #${number}.`
    },
    2,
  ),
  step(
    ({ openPulls }) => openPulls,
    async ({ github }, { number }) => {
      github.close(number)
      return `A teammate closes #${number}.`
    },
  ),
  step(
    ({ github }) => ANSWERS.filter(answer => answer !== github.merges),
    async ({ github }, answer) => {
      github.merges = answer
      return `From now on, GitHub merges ${answer}.`
    },
  ),
  step(
    ({ github }) => [github].filter(({ pulls }) => pulls.some(({ queuedOid }) => queuedOid)),
    async ({ github }) => {
      github.runQueue()
      return 'GitHub merges what waits in its queue.'
    },
    2,
  ),
  step(
    ({ github }) => (github.refuses ? [] : ([401, 403] as const)),
    async ({ github }, code) => {
      github.refuses = code
      return `GitHub ${REFUSALS[code]}.`
    },
    2,
  ),
  step(
    ({ github }) => [github].filter(({ refuses }) => refuses),
    async ({ github }) => {
      // Ends either refusal. A second one can't begin before, as the step above needs GitHub to be
      // answering.
      github.refuses = undefined
      return 'GitHub answers again.'
    },
    4,
  ),
]

export const STEPS: readonly Step<PullShop>[] = [
  ...BOARD_STEPS,
  ...onGitHub,
  TURN_ENDS,
  step(
    ({ cardTurns, folder }) => cardTurns.filter(({ options }) => options.cwd !== folder),
    async (shop, turn) => {
      // The choices leave out turns in the project's own folder, so the word is written into a
      // folder apart from it.
      const { cwd = '' } = turn.options
      const word = shop.write(cwd, cardOf(turn))
      await shop.settle()
      return `${whose(turn)} writes ${word}.`
    },
    5,
  ),
  step(
    ({ isOpen }) => [isOpen].filter(Boolean),
    async ({ computer }) => {
      // The steps on GitHub take no time themselves, so this one gives the app some in which to
      // hear of them.
      await computer.pass(5 * MINUTE)
      return 'Five minutes pass.'
    },
    4,
  ),
  step(
    ({ isOpen }) => (isOpen ? ENDS : []),
    ({ computer }, how) => endApp(computer, how),
  ),
  startsApp(),
]
