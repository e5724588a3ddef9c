/** What agents do in their turns. */
import { basename } from 'node:path'
import { cardOf, TURN_ENDS, whose } from '../../core/cardSteps'
import type { HeldTurn } from '../../core/model'
import { step, type Step } from '../../core/walk'
import type { Workshop } from '../workshop'

/** In the project's folder it would be the person's work as well, and they would be asked. */
const inCheckouts = ({ cardTurns, folder }: Workshop): readonly HeldTurn[] =>
  cardTurns.filter(({ options }) => options.cwd !== folder)

/**
 * Tells two failures apart: a refusal that `use` gives back, and a line that did run but didn't go
 * through. `isDone` starts as false, so a callback that isn't called can't pass for success.
 */
const runs = (line: string, words: string, often = 1): Step<Workshop> =>
  step(
    inCheckouts,
    async (shop, turn) => {
      const { cwd = '' } = turn.options
      let isDone = false
      const refusal = await turn.use('Bash', { command: line }, async () => {
        // The card goes along as the doer: if another's word vanishes by this line, `byHand` files
        // a breach of KEPT. A `git merge` that goes through also marks the work branch's words as
        // merged by an agent.
        isDone = await shop.run(cwd, line, cardOf(turn))
      })
      await shop.settle()
      const end = refusal !== undefined ? ', and is refused' : isDone ? '' : ', which git refuses'
      return `${whose(turn)} ${words}${end}.`
    },
    often,
  )

const writes = (how: 'write' | 'writeFile', often: number): Step<Workshop> =>
  step(
    ({ cardTurns }) => cardTurns,
    async (shop, turn) => {
      const { cwd = '' } = turn.options
      const file_path = how === 'write' ? shop.nextPage(cwd) : shop.nextFile(cwd)
      let word = 'nothing'
      // The engine keeps a copy of the file that the step names.
      await turn.use('Write', { file_path, content: '' }, () => {
        // The turn's id is kept with the word, as `undo` finds by it what to mark as taken out.
        word = shop[how](cwd, cardOf(turn), shop.turnId(turn))
      })
      await shop.settle()
      return `${whose(turn)} writes ${word}${how === 'write' ? '' : ' in a new file'}.`
    },
    often,
  )

/**
 * The rebase and the merge abort when they fail and then end in `false`. Without the abort the
 * checkout would stay half merged, and without `false` the abort's success would count as the
 * line's.
 */
export const AGENT_STEPS: readonly Step<Workshop>[] = [
  step(
    ({ cardTurns }) => cardTurns,
    async (shop, turn) => {
      const { cwd = '' } = turn.options
      await turn.use('Bash', { command: 'git add -A' }, () => shop.run(cwd, 'git add -A', cardOf(turn)))
      await shop.settle()
      return `${whose(turn)} stages everything.`
    },
  ),
  writes('write', 5),
  writes('writeFile', 1),
  step(inCheckouts, async (shop, turn) => {
    const { cwd = '' } = turn.options
    // Asked for once and handed on, since `writeFile` would otherwise choose a name that git
    // doesn't ignore.
    const file = shop.nextIgnored(cwd)
    let word = 'nothing'
    await turn.use('Write', { file_path: file, content: '' }, () => {
      word = shop.writeFile(cwd, cardOf(turn), shop.turnId(turn), file)
    })
    // Needs `-f`, because .gitignore lists `*.own.txt` and git refuses such a file without it.
    await turn.use('Bash', { command: `git add -f ${basename(file)}` }, () =>
      shop.run(cwd, `git add -f ${basename(file)}`, cardOf(turn)),
    )
    await shop.settle()
    return `${whose(turn)} writes ${word} in a new file that git ignores, and adds it.`
  }),
  runs('git add -A; git commit -qm Progress', 'commits', 3),
  runs('git stash -q', 'puts its changes aside', 2),
  runs('git stash pop -q', 'takes back what was put aside', 2),
  runs('git checkout -q -- .', 'takes back what it has not committed'),
  runs('git rebase -q --autostash dev || { git rebase --abort; false; }', 'rebases on dev'),
  runs('git merge -q --no-edit dev || { git merge --abort; false; }', 'merges dev'),
  step(
    inCheckouts,
    async (shop, turn) => {
      const { cwd = '' } = turn.options
      let version = 'nothing'
      await turn.use('Bash', { command: 'npm install tool' }, async () => {
        // No package manager runs: `install` replaces the tool's folder by hand and remembers the
        // version for this folder, where `rest` looks for it.
        version = await shop.install(cwd)
      })
      await shop.settle()
      return `${whose(turn)} installs ${version} of a tool.`
    },
    2,
  ),
  TURN_ENDS,
  step(inCheckouts, async (shop, turn) => {
    // The reply has to come inside the callback. The hook that makes the person's commit is in
    // place only while that runs, and the second that passes gives the landing time to set it off.
    // If it doesn't, there is no word.
    const word = await shop.commitMeanwhile(cardOf(turn), async () => {
      turn.reply('Done.')
      await shop.computer.pass(1000)
    })
    const meanwhile = word ? ` While that lands, the person commits ${word} in its checkout.` : ''
    return `${whose(turn)} is done.${meanwhile}`
  }),
]
