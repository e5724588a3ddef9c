/** Files that a card needs beyond those it named. Where another running card has one, it waits for that card. */
import { basename } from 'node:path'
import { isAre } from '../../../shared/basics/words'
import type { BoardCard } from '../../../shared/board/board'
import { holderOf } from '../../../shared/board/touches'
import { isActiveTask } from '../../../shared/tasks/tasks'
import { refusal, type ToolReply } from '../../tools/toolReply'
import type { LiveAgent } from '../agents/liveAgent'
import type { Office } from '../office'

type Held = { readonly path: string; readonly holder: BoardCard }

export const claimsMethods = {
  /** Whether a card keeps others from its files: while an agent works on it, or is about to. */
  holdsFiles(this: Office, card: BoardCard): boolean {
    if (card.column !== 'doing' || !this.isAgentCard(card)) return false
    const task = this.taskById((this.board.get(card.bundledWith) ?? card).taskId)
    return task !== undefined && isActiveTask(task.status)
  },

  /** An agent claims files for its card. Gives what it is to do. */
  claimFilesFor(this: Office, agent: LiveAgent, asked: readonly string[]): ToolReply {
    const card = this.turnWork(agent)?.card
    if (!card) return refusal('claim_files is for a task on a card.')
    const paths = [...new Set(asked.map(path => path.trim()).filter(Boolean))]
    if (!paths.length) return refusal('Name the files you need to edit.')
    const holding = this.board.list.filter(other => other.id === card.id || this.holdsFiles(other))
    const held = paths.flatMap(path => {
      const holder = holderOf(path, holding, card.id, this.settings.hotFiles)
      return holder ? { path, holder } : []
    })
    const ownBranch = this.state.worktrees.has(card.parentId ?? card.id)
    const granted = ownBranch ? paths : paths.filter(path => !held.some(each => each.path === path))
    this.saveCard({ id: card.id, claims: [...new Set([...(card.claims ?? []), ...granted])] })
    const claimed = granted.length ? `Claimed ${granted.join(', ')}. ` : ''
    if (!held.length) return { text: `${claimed}Carry on.` }
    if (ownBranch) return { text: claimed + editedElsewhere(held) }

    const holders = holdersOf(held)
    const names = held.map(({ path }) => basename(path)).join(', ')
    const claimWait = {
      on: [...new Set([...(card.claimWait?.on ?? []), ...holders.map(({ id }) => id)])],
      label: `Waiting for ${names}, which ${titlesOf(holders)} ${isAre(holders)} editing`,
    }
    this.saveCard({ id: card.id, claimWait })
    return { text: claimed + waitForHolders(held) }
  },

  /** At the end of its turn, parks a task that was told to wait for files; gives whether it did. */
  claimPark(this: Office, taskId: string): boolean {
    const task = this.taskById(taskId)
    const card = this.cardForTask(taskId)
    if (!task || !card?.claimWait) return false
    const { on, label } = card.claimWait
    this.saveCard({ id: card.id, claimWait: undefined })
    const holders = this.unfinished(on)
    if (!holders.length) return false
    this.updateTask(task, { endedDone: undefined })
    this.park(card, task, holders, { reason: label, kind: 'parked', label })
    return true
  },
}

const holdersOf = (held: readonly Held[]): readonly BoardCard[] => [
  ...new Set(held.map(({ holder }) => holder)),
]

const titlesOf = (cards: readonly BoardCard[]): string => cards.map(({ title }) => `“${title}”`).join(' and ')

const editedElsewhere = (held: readonly Held[]): string => {
  const holders = holdersOf(held)
  const [edit, their] = holders.length > 1 ? ['edit', 'their'] : ['edits', 'its']
  const paths = held.map(({ path }) => path).join(', ')
  return `${titlesOf(holders)} also ${edit} ${paths} on ${their} own branch; edit your copy as needed. Whichever lands second is rebased on the first.`
}

const waitForHolders = (held: readonly Held[]): string => {
  const lines = held.map(({ path, holder }) => `${path} is being edited by “${holder.title}”`)
  const them = held.length > 1 ? 'them' : 'it'
  const thoseAre = holdersOf(held).length > 1 ? 'those cards are' : 'that card is'
  return `${lines.join('; ')}. Don't edit ${them}, and don't ask the other card to make your change. Finish everything else you can without ${them}, then end your turn: this card waits and picks up by itself once ${thoseAre} done.`
}
