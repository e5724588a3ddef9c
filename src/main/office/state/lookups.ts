/** Finding a project's records. These run at every tool call and event, so none looks through a whole list. */
import type { BoardCard } from '../../../shared/board/board'
import type { ChangelogEntry } from '../../../shared/board/changelog'
import type { Task } from '../../../shared/tasks/tasks'
import type { LiveAgent } from '../agents/liveAgent'
import type { Office } from '../office'

export const lookupMethods = {
  taskById(this: Office, id: string | undefined): Task | undefined {
    return this.state.tasks.get(id)
  },

  /** The card that points at a task; of several, the first. */
  cardForTask(this: Office, taskId: string | undefined): BoardCard | undefined {
    return this.board.forTask(taskId)
  },

  /** A card by its own id or by its task's: agents use both. */
  cardByAnyId(this: Office, id: string): BoardCard | undefined {
    return this.board.get(id) ?? this.cardForTask(id)
  },

  /** The task that an agent's turn works on, with its card; nothing in a chat or a review. */
  turnWork(this: Office, { turn }: LiveAgent): { readonly task: Task; readonly card: BoardCard } | undefined {
    const task = this.taskById(turn?.taskId)
    const card = this.cardForTask(task?.id)
    return task && card && { task, card }
  },

  /** The id of the card that an agent's turn works on or reviews. */
  cardInTurn(this: Office, { turn }: LiveAgent): string | undefined {
    return turn?.cardId ?? this.cardForTask(turn?.taskId)?.id
  },

  /** What the changelog says of a card, oldest first. */
  changelogFor(this: Office, cardId: string): readonly ChangelogEntry[] {
    const { byCard } = this.changelogIndex
    for (const entry of this.changelog.slice(this.changelogIndex.entries)) {
      if (entry.cardId === undefined) continue
      const known = byCard.get(entry.cardId)
      if (known) known.push(entry)
      else byCard.set(entry.cardId, [entry])
    }
    this.changelogIndex.entries = this.changelog.length
    return byCard.get(cardId) ?? []
  },
}
