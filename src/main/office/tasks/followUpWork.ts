/** What earlier work means for new work: the files it changed, and whether the new one follows up on it. */
import { relative } from 'node:path'
import type { BoardCard } from '../../../shared/board/board'
import { findFollowUp, type Work, workOf } from '../../../shared/tasks/followUps'
import type { Task } from '../../../shared/tasks/tasks'
import type { Office } from '../office'

/** Open work, as new work is compared with it. */
type OpenWork = Work & { readonly task?: Task | undefined; readonly card?: BoardCard }

export const followUpWorkMethods = {
  /** The files that a task's turns changed and nobody put back, relative to where it works; nothing when none. */
  changedBy(this: Office, taskId: string): readonly string[] | undefined {
    const folder = this.state.worktrees.get(this.worktreeCardFor(taskId) ?? '')?.path ?? this.folder
    const turns = this.state.turns.filter(turn => turn.taskId === taskId && !turn.undone)
    const paths = turns.flatMap(({ files, landed }) =>
      files.map(({ path }) => relative(landed ? this.folder : folder, path) || path),
    )
    return paths.length ? [...new Set(paths)] : undefined
  },

  /** What a lead hears that proposes work which belongs to work that is open already; nothing when it is new. */
  routeFollowUp(this: Office, incoming: Work): string | undefined {
    const found = findFollowUp(incoming, this.openWork())
    if (!found) return undefined
    const { task, card } = found
    const separate = "If it's separate work, call propose_task again with newTask: true."
    if (!card) {
      return `Not proposed: this follows up on draft task ${task?.id} “${task?.title}”, which is still waiting for the user's choice. Add to it instead: message_task with taskId "${task?.id}". ${separate}`
    }
    const state = task ? `(task ${task.id}, ${task.status})` : '(in To do)'
    const what = `card ${card.id} “${card.title}” ${state}`
    return task?.status === 'running'
      ? `Not proposed: this follows up on ${what}, which is running now. Send it to its agent with message_task (taskId "${task.id}"); it reaches the running turn and is added to the card's brief. ${separate}`
      : `Not proposed: this follows up on ${what}, which hasn't started. Revise it instead: show_card with id "${card.id}" and \`changes\`. ${separate}`
  },

  /** The cards and drafts that can still take more work. */
  openWork(this: Office): readonly OpenWork[] {
    const cards = this.board.list.flatMap((card): readonly OpenWork[] => {
      const task = this.taskById(card.taskId)
      const isOpen = task && ['proposed', 'queued', 'running'].includes(task.status)
      const isTodo = card.column === 'todo' && (!task || task.status === 'waiting')
      return isOpen || isTodo ? [{ ...workOf(card), task, card }] : []
    })
    const drafts = this.state.tasks.list.flatMap((task): readonly OpenWork[] =>
      task.status === 'proposed' && !this.cardForTask(task.id)
        ? [{ ...workOf({ ...task, description: task.brief }), task }]
        : [],
    )
    return [...cards, ...drafts]
  },
}
