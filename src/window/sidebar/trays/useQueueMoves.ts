/** Moving a queued task within its agent's tray, by pointer or keys. */
import type { ComponentProps, DragEvent, KeyboardEvent } from 'react'
import { useState } from 'react'
import type { OfficeAction } from '../../../shared/channels/actions'
import type { TrayRow } from '../../../shared/tasks/trayRows'

const DRAG_TYPE = 'application/x-queued-task'

type Drop = { readonly taskId: string; readonly where: 'before' | 'after' | 'onto' }

export type RowMoves = {
  readonly movable: boolean
  /** It is being dragged, or is where the dragged one would land. */
  readonly mark?: 'dragged' | Drop['where']
  readonly drag?: ComponentProps<'li'>
  readonly onKeyDown?: (press: KeyboardEvent) => void
}

export const useQueueMoves = (
  rows: readonly TrayRow[],
  act: ((action: OfficeAction) => void) | undefined,
): ((row: TrayRow) => RowMoves) => {
  const [held, setHeld] = useState<{ readonly taskId: string; readonly drop?: Drop }>()
  // Ids of queued tasks only, in tray order. Positions below are counted in this list, not in the
  // rows.
  const queue = rows.flatMap(({ state, task }) => (state === 'queued' && task ? task.id : []))
  // A task that starts or goes while it is held is let go: its row may never tell of the drag's end.
  if (held && !queue.includes(held.taskId)) setHeld(undefined)

  return ({ state, task }) => {
    if (!act || !task) return { movable: false }
    const movable = state === 'queued'
    // A running row takes a drop too, but only as 'onto', which promotes the held task. No row is
    // a target for itself.
    const isTarget = held !== undefined && held.taskId !== task.id && (movable || state === 'running')
    const reorder = (taskId: string, beforeTaskId: string | undefined): void =>
      act({ type: 'task_reorder', taskId, ...(beforeTaskId && { beforeTaskId }) })

    const whereOf = ({ currentTarget, clientY }: DragEvent): Drop['where'] => {
      const { top, height } = currentTarget.getBoundingClientRect()
      // With top 100 and height 40, a pointer at 119 gives 'before' and one at 120 gives 'after'.
      return movable ? (clientY < top + height / 2 ? 'before' : 'after') : 'onto'
    }
    const start = (event: DragEvent): void => {
      event.stopPropagation() // or the agent's own row would be dragged
      event.dataTransfer.effectAllowed = 'move'
      event.dataTransfer.setData(DRAG_TYPE, task.id)
      setHeld({ taskId: task.id })
    }
    const over = (event: DragEvent): void => {
      if (!isTarget) return
      // Browsers refuse a drop unless the enter and over events are cancelled.
      event.preventDefault()
      const where = whereOf(event)
      // The over event repeats even while the pointer rests, so state is set only when the row or
      // the half changes.
      if (held.drop?.taskId !== task.id || held.drop.where !== where) {
        setHeld({ taskId: held.taskId, drop: { taskId: task.id, where } })
      }
    }
    const leave = ({ currentTarget, relatedTarget }: DragEvent): void => {
      // Moving onto a child of the row fires this event too, and the mark must stay then.
      if (relatedTarget instanceof Node && currentTarget.contains(relatedTarget)) return
      // The next row's enter event comes before this leave, so the mark is cleared only if it
      // still belongs to this row.
      setHeld(now => (now?.drop?.taskId === task.id ? { taskId: now.taskId } : now))
    }
    const drop = (event: DragEvent): void => {
      if (!isTarget) return
      event.preventDefault()
      setHeld(undefined)
      const where = whereOf(event)
      if (where === 'onto') return act({ type: 'task_promote', taskId: held.taskId })
      // Without the held task, positions match the list it lands in. In a, b, c, dropping a after
      // b finds c at index 1 of b, c. After c the index runs past the end, and beforeTaskId is
      // left out.
      const others = queue.filter(id => id !== held.taskId)
      reorder(held.taskId, others[others.indexOf(task.id) + (where === 'after' ? 1 : 0)])
    }
    const onKeyDown = (press: KeyboardEvent): void => {
      if (!movable || !press.altKey || (press.key !== 'ArrowUp' && press.key !== 'ArrowDown')) return
      press.preventDefault()
      const at = queue.indexOf(task.id)
      if (press.key === 'ArrowUp' && at > 0) reorder(task.id, queue[at - 1])
      // Two ahead, because the task itself still stands in the queue: in a, b, c, moving a down
      // puts it before c. For b this gives undefined, which stands for the end.
      if (press.key === 'ArrowDown' && at < queue.length - 1) reorder(task.id, queue[at + 2])
    }
    return {
      movable,
      mark:
        held?.taskId === task.id ? 'dragged' : held?.drop?.taskId === task.id ? held.drop.where : undefined,
      drag: {
        ...(movable && { draggable: true, onDragStart: start, onDragEnd: () => setHeld(undefined) }),
        onDragEnter: over,
        onDragOver: over,
        onDragLeave: leave,
        onDrop: drop,
      },
      onKeyDown,
    }
  }
}
