/** The notes in a chat that ask the person about a task's card, and how each is settled. */
import type { NoteMessage } from '../../../shared/chat/chat'
import { isParkNote, needsOutcome } from '../../../shared/tasks/needs'
import type { Task } from '../../../shared/tasks/tasks'
import type { Office } from '../office'

export const needsMethods = {
  /** Settles what a task asked of the person, with what became of it. What was said first stays. */
  resolveNeeds(this: Office, taskId: string, outcome: string): void {
    const task = this.taskById(taskId)
    let settled = false
    for (const agentId of task ? new Set([task.agentId, this.leadId]) : this.messages.keys()) {
      for (const message of this.messages.get(agentId)?.list ?? []) {
        if (message.kind !== 'note' || message.needs?.taskId !== taskId || message.needs.outcome) continue
        this.changeMessage(agentId, { ...message, needs: { taskId, outcome } })
        settled = true
      }
    }
    const card = settled && this.cardForTask(taskId)
    if (card) this.emit({ type: 'attention_resolved', key: `card:${card.id}` })
  },

  /**
   * Settles the questions whose task moved on while nobody looked: in an agent's chat, or in all that are loaded. The
   * window isn't told, since it gets these messages after that.
   */
  settleNeeds(this: Office, agentId?: string): void {
    for (const id of agentId === undefined ? this.messages.keys() : [agentId]) this.settleChat(id)
  },

  settleChat(this: Office, agentId: string): void {
    const chat = this.chatOf(agentId)
    const tasks = this.state.tasks.list
      .filter(task => task.agentId === agentId)
      .toSorted((a, b) => b.updatedAt - a.updatedAt)
    const asked = new Set<string>()
    for (const note of chat.list.toReversed()) {
      if (note.kind !== 'note' || note.needs?.outcome) continue
      const taskId = note.needs?.taskId ?? this.taskOfNote(note, tasks)?.id
      if (taskId === undefined) continue
      const task = this.taskById(taskId)
      const outcome = asked.has(taskId) ? REPLACED : needsOutcome(task, this.cardForTask(taskId))
      asked.add(taskId)
      if (note.needs && !outcome) continue
      const settled = { ...note, needs: { taskId, outcome } }
      chat.put(settled)
      this.log.update(agentId, settled)
    }
  },

  /** The task that a note from before notes named theirs asks about. */
  taskOfNote(this: Office, note: NoteMessage, tasks: readonly Task[]): Task | undefined {
    if (!note.text.includes('“')) return undefined
    return tasks.find(({ id, title }) => {
      const card = this.cardForTask(id)
      return isParkNote(note, title) || (card !== undefined && isParkNote(note, card.title))
    })
  },
}

/** What became of a question when its task asks another one. */
export const REPLACED = 'Replaced by a newer question'

/** What became of a stop that ended without the person. */
export const BY_ITSELF = 'Carried on by itself'
