/** A teammate who works in a copy of their own, and pushes. */
import { step, type Step } from '../../core/walk'
import type { Workshop } from '../workshop'

/**
 * `-C` moves the local branch to origin's newest, so a commit that an earlier push didn't get
 * through is left behind. If the first switch fails, the branch starts from main.
 */
const goTo = (branch: string): string =>
  `git fetch -q; git switch -q --no-track -C ${branch} origin/${branch} || git switch -q -C ${branch} origin/main`

export const TEAMMATE_STEPS: readonly Step<Workshop>[] = [
  step(
    () => ['dev', 'dev', 'main'],
    async (shop, branch) => {
      const { teammate } = shop
      await shop.run(teammate, goTo(branch), 'teammate')
      const word = shop.write(teammate, 'teammate')
      // `-a` is enough, as `write` only changes pages that git knows.
      const line = `git commit -qam Theirs; git push -q origin ${branch}`
      const isDone = await shop.run(teammate, line, 'teammate')
      await shop.settle()
      return `A teammate ${isDone ? 'pushes' : "can't push"} ${word} to ${branch}.`
    },
    2,
  ),
]
