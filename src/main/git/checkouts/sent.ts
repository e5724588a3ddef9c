/** What a card's branch and its copy on GitHub had from one another last. Git keeps it with the card's checkout. */
import { git } from '../git'
import { commitOf } from '../repository'
import { CARD_SENT } from '../../../shared/landing/texts'

/** The newest commit of the copy that was sent there, or taken in. */
const SEEN = 'refs/worktree/seen'

type Sent = {
  readonly seen: string | undefined
  /** The branch's own commit up to which the copy has its work. */
  readonly sent: string | undefined
}

export const sentOf = async (top: string): Promise<Sent> => {
  const [seen, sent] = await Promise.all([commitOf(top, SEEN), commitOf(top, CARD_SENT)])
  return { seen, sent }
}

/** Both have this commit now; without one, there is no copy any more. */
export const markSent = async (top: string, commit?: string): Promise<void> => {
  for (const ref of [SEEN, CARD_SENT])
    await git(top, ['update-ref', ...(commit ? [ref, commit] : ['-d', ref])])
}

/** The copy stands there, whatever of it the branch has. */
export const markSeen = async (top: string, commit: string): Promise<void> => {
  await git(top, ['update-ref', SEEN, commit])
}

/** A rebase has given the branch's commits new names. That is nothing new to send. */
export const followSent = async (top: string, before: string): Promise<void> => {
  if ((await commitOf(top, CARD_SENT)) === before) await git(top, ['update-ref', CARD_SENT, 'HEAD'])
}
