/** Where a branch has stood. Git remembers it for some months, and forgets it with the branch. */
import { tryGit } from './git'

type FormerTip = {
  readonly commit: string
  /** How it came to stand there: "commit: Add soup", "merge dev: Fast-forward". */
  readonly how: string
}

/** The newest first. `ref` is the branch's full name. */
export const formerTips = async (folder: string, ref: string): Promise<readonly FormerTip[]> => {
  const said = await tryGit(folder, ['log', '-g', '--no-show-signature', '--format=%H %gs', ref, '--'])
  return Array.from(said.matchAll(/^([\da-f]+) (.*)$/gm), ([, commit = '', how = '']) => ({ commit, how }))
}

/** Whether a branch took a commit over from elsewhere, rather than that it was made there. */
export const isTakenOver = ({ commit, how }: FormerTip): boolean =>
  /^(?:branch: |reset: )|fast-forward/i.test(how) || how.endsWith(` onto ${commit}`)
