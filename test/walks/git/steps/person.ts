/** What the person does in the project's folder and in a terminal. */
import { join } from 'node:path'
import { step, type Step } from '../../core/walk'
import type { Workshop } from '../workshop'

type Line = {
  readonly line: string
  readonly words: string
  readonly often?: number
  /** Where it would change something. */
  readonly when: (shop: Workshop) => boolean
}

/**
 * `when` is asked of the shop as it stands, and gives either the shop or nothing to act on. The
 * line runs as the person's, so words that it deletes count as taken out on purpose.
 */
const runs = ({ line, words, often = 1, when }: Line): Step<Workshop> =>
  step(
    shop => [shop].filter(when),
    async shop => {
      const isDone = await shop.run(shop.folder, line)
      await shop.settle()
      return `The person ${words}${isDone ? '' : ', which git refuses'}.`
    },
    often,
  )

/**
 * Goes by words, not by git's status: a word in a text file at the top of the folder that HEAD
 * lacks is an edit, even if git ignores the file. A page from which a word was only removed counts
 * as clean.
 */
const isClean = ({ hasEdits }: Workshop): boolean => !hasEdits
const isFree = ({ begun }: Workshop): boolean => !begun
/**
 * With commits A, B and C in a row, the list holds B and C, oldest first. Its first line becomes
 * `edit`, so git stops after B with C still to come, and `begun` says `rebase`.
 */
const stopsAtSecond = `GIT_SEQUENCE_EDITOR='sed -i 1s/pick/edit/' git rebase -qi HEAD~2`
/**
 * Deletes the line of B, so C goes straight onto A. If that fails, the abort puts the branch back,
 * and `false` keeps the line a failure.
 */
const dropsSecond = `GIT_SEQUENCE_EDITOR='sed -i 1d' git rebase -qi HEAD~2 || { git rebase --abort; false; }`

const LINES: readonly Line[] = [
  { line: 'git add -A; git commit -qm Mine', words: 'commits', when: ({ hasEdits }) => hasEdits, often: 3 },
  { line: 'git add -A', words: 'stages everything', when: ({ hasEdits }) => hasEdits, often: 3 },
  {
    line: 'git commit -qam Known',
    words: 'commits what git knows',
    // New files count as edits too, but `-a` leaves them out. If there is nothing else, git
    // refuses.
    when: ({ hasEdits }) => hasEdits,
  },
  {
    line: 'git commit -qa --amend --no-edit',
    words: 'amends the newest commit',
    often: 3,
    // The old tip is no longer below the new one, so on dev `byHand` takes the branch as
    // rewritten.
    when: s => s.depth() > 0,
  },
  {
    line: 'git reset -q --hard HEAD~1',
    words: 'takes out the newest commit',
    often: 3,
    // `HEAD~1` has to exist, and `depth` is 0 at the very first commit. Edits that aren't
    // committed go as well, on purpose.
    when: s => s.depth() > 0,
  },
  { line: dropsSecond, words: 'drops the commit below the newest', when: s => isClean(s) && s.depth() > 1 },
  {
    line: stopsAtSecond,
    words: 'begins a rebase, and leaves it half finished',
    // `HEAD~2` needs a depth of 2 at least, which is three commits in a row.
    when: s => isFree(s) && isClean(s) && s.depth() > 1,
  },
  {
    line: 'git rebase --continue',
    words: 'goes on with the rebase',
    // The shell's GIT_EDITOR is `true`, so git doesn't wait for anybody to edit a message.
    when: s => s.begun === 'rebase',
    often: 3,
  },
  { line: 'git rebase --abort', words: 'aborts the rebase', when: s => s.begun === 'rebase', often: 2 },
  {
    line: 'git bisect start HEAD HEAD~2',
    words: 'begins to bisect',
    // HEAD is the bad one and `HEAD~2` the good one, so in a straight history git checks out the
    // one between. The folder is then on no branch, and `isApart` is false.
    when: s => isFree(s) && s.depth() > 1,
  },
  { line: 'git bisect good', words: 'finds this one good', when: s => s.begun === 'bisect' },
  { line: 'git bisect reset', words: 'ends the bisect', when: s => s.begun === 'bisect', often: 4 },
  { line: 'git revert --no-edit HEAD', words: 'reverts the newest commit', when: s => s.depth() > 0 },
  { line: 'git stash -q', words: 'stashes', when: ({ hasEdits }) => hasEdits, often: 2 },
  { line: 'git stash pop -q', words: 'takes back what was stashed', when: s => s.hasStash, often: 2 },
  { line: 'git clean -fdq', words: 'has git clean up', when: ({ hasEdits }) => hasEdits },
  {
    line: `git ls-files -zoi --exclude-standard -- '*.own.txt' | xargs -0 rm -f`,
    words: 'deletes the files that git ignores',
    // The pattern spares node_modules, which git ignores as well and in which the tool is
    // installed.
    when: ({ hasIgnored }) => hasIgnored,
    often: 2,
  },
  { line: 'git switch -q dev', words: 'switches to dev', when: s => s.branch !== 'dev', often: 4 },
  { line: 'git switch -q main', words: 'switches to main', when: s => s.branch !== 'main' },
  { line: 'git switch -q --detach HEAD~1', words: 'looks at an older commit', when: s => s.depth() > 0 },
  { line: 'git pull -q --no-rebase --no-edit', words: 'pulls', when: s => s.isApart },
  { line: 'git pull -q --rebase', words: 'pulls by a rebase', when: s => s.isApart && isClean(s) },
  { line: 'git push -q origin HEAD', words: 'pushes', when: s => s.isApart },
  {
    line: 'git push -q --force-with-lease origin HEAD',
    words: 'pushes over what is on origin',
    // Git still refuses if origin has moved since the person last fetched, as after a teammate's
    // push.
    when: s => s.isApart,
  },
]

export const PERSON_STEPS: readonly Step<Workshop>[] = [
  step(
    ({ folder }) => [folder],
    async (shop, folder) => {
      const word = shop.write(folder, 'person')
      await shop.settle()
      return `The person writes ${word}.`
    },
    3,
  ),
  step(
    ({ folder }) => [folder],
    async (shop, folder) => {
      const word = shop.writeFile(folder, 'person')
      await shop.settle()
      return `The person writes ${word} in a new file.`
    },
  ),
  step(
    ({ ignoredOfCards }) => ignoredOfCards,
    async (shop, name) => {
      // The name is that of a card's file, but the word is new: w5.own.txt may hold w9 here and w5
      // in the checkout. So the two differ if the card's file lands.
      const word = shop.writeFile(shop.folder, 'person', undefined, join(shop.folder, name))
      await shop.settle()
      return `The person writes ${word} in ${name}, which git ignores.`
    },
    2,
  ),
  step(
    shop => [shop].filter(({ begun }) => !begun),
    async shop => {
      // Not a plain `run`, since what is staged can be older than the files: `commitStaged` also
      // compares the commit's words with those on disk.
      const isDone = await shop.commitStaged()
      await shop.settle()
      return `The person commits what is staged${isDone ? '' : ', which is nothing'}.`
    },
    2,
  ),
  ...LINES.map(runs),
]
