/** The channels of pull requests, and of the issues on GitHub and Linear. */
import { Linear } from '../accounts/linear'
import { folderOf, settingsOf } from '../app/projects/projects'
import { offices } from '../app/state'
import { lockWorktree } from '../git/checkouts/lock'
import { generatePr } from '../git/describe'
import { currentPr, listPrs, prFeedback, prSummary } from '../git/github/feedback'
import { githubIssues } from '../git/github/issues'
import { mergePr } from '../git/github/merging'
import { createPr, markPrReady } from '../git/github/pullRequests'
import { handle } from './channels'
import { pushing } from './git'

/**
 * Answers for pull requests and for issues on GitHub and Linear, mostly by handing the project's
 * folder to the git modules. An open office is optional here: it adds a side question to the
 * generated text and looks at its pull requests when feedback is read.
 */
export const registerGithub = (): void => {
  handle('pr:current', id => currentPr(folderOf(id)))
  handle('pr:generate', (id, base) => generatePr(folderOf(id), base, offices.get(id)?.sideQuestion()))
  // Goes through pushing, so the office looks at the origin after this as it does after a plain
  // push.
  handle('pr:create', (id, pr) => pushing(id, folder => createPr(folder, pr)))
  handle('pr:ready', (id, number) => markPrReady(folderOf(id), number))
  handle('pr:feedback', (id, ref) => {
    // Whoever looks at a card's pull request sees how that stands, and so does the card.
    void offices.get(id)?.lookAtPullRequests()
    // The office's look isn't awaited, so the feedback neither waits for it nor depends on it.
    return prFeedback(folderOf(id), ref)
  })
  handle('pr:merge', (id, method, number) =>
    lockWorktree(folderOf(id), folder => mergePr(folder, method, number, settingsOf(id).workBranch)),
  )

  handle('gh:issues', (id, most) => githubIssues(folderOf(id), most))
  handle('gh:prs', id => listPrs(folderOf(id)))
  handle('gh:pr', (id, ref) => prSummary(folderOf(id), ref))

  // One instance serves all three channels, so a key that is set here reaches the same object that
  // fetches the issues.
  const linear = new Linear()
  handle('linear:status', () => linear.linearStatus())
  handle('linear:setKey', key => linear.setLinearKey(key))
  handle('linear:issues', most => linear.linearIssues(most))
}
