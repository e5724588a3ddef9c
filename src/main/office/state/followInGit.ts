/** Has git follow an undo, and the person hear where it can't yet. */
import { relative } from 'node:path'
import { unique } from '../../../shared/basics/lists'
import { andList } from '../../../shared/basics/words'
import { ClosedToGit } from '../../git/git'
import { type UndoneFile, unstageUndone } from '../../git/undoneStaging'
import type { Office } from '../office'

/** What was undone on disk may be staged, and the next commit would bring it after all. */
export const followInGit = async (
  office: Office,
  agentId: string,
  files: readonly UndoneFile[],
): Promise<void> => {
  const tell = (textOf: (names: string) => string, all: readonly UndoneFile[]): void => {
    if (office.disposed) return
    const text = textOf(andList(all.map(({ path }) => relative(office.folder, path))))
    // Undo stands beside the turn and on its card, whose outcome the lead tells.
    const chats = unique([office.agents.has(agentId) ? agentId : office.leadId, office.leadId])
    for (const chat of chats) office.addMessage(chat, { kind: 'note', tone: 'error', text })
  }
  try {
    await unstageUndone(files, waiting => tell(inOpenCommit, waiting))
  } catch (error) {
    // Nothing is known of what is staged there.
    if (!(error instanceof ClosedToGit)) tell(maybeStaged, files)
    throw error
  }
}

const inOpenCommit = (names: string): string =>
  `The files are back, but another program is using git. If a commit is open there, cancel it: it may still bring what you undid in ${names}. Commits that you begin after that won't.`

const maybeStaged = (names: string): string =>
  `The files are back, but git couldn't follow: what you undid in ${names} may still be staged. Unstage it before you commit.`
