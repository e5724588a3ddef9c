/** Dragging rows of the team to another place among those of their group. */
import type { ComponentProps, DragEvent } from 'react'
import { useState } from 'react'
import { classes } from '../ui/classes'
import type { Drop } from './rowOrder'
import { orderAfterDrop } from './rowOrder'

type Ids = readonly string[]

type Dragging = { readonly id: string; readonly drop?: Drop | undefined }

/** Gives what makes an element a row that can be dragged: its agent, and the group as it stands now. */
export const useRowDrag = (
  order: Ids,
  setOrder: (order: Ids) => void,
): ((id: string, group: Ids) => ComponentProps<'div'>) => {
  const [dragging, setDragging] = useState<Dragging>()

  return (id, group) => {
    const isTarget = dragging?.drop?.targetId === id
    const takesPart = dragging !== undefined && group.includes(dragging.id)

    const start = (event: DragEvent<HTMLElement>): void => {
      event.stopPropagation()
      // In a row that is being renamed a drag selects text.
      if (event.currentTarget.querySelector('input')) return event.preventDefault()
      event.dataTransfer.effectAllowed = 'move'
      event.dataTransfer.setData('text/plain', id)
      setDragging({ id })
    }
    const over = (event: DragEvent<HTMLElement>): void => {
      if (!takesPart) return
      if (dragging.id === id) return dragging.drop && setDragging({ id })
      event.preventDefault()
      event.stopPropagation()
      const { top, height } = event.currentTarget.getBoundingClientRect()
      const after = event.clientY > top + height / 2
      if (!isTarget || dragging.drop?.after !== after) {
        setDragging({ id: dragging.id, drop: { targetId: id, after } })
      }
    }
    const drop = (event: DragEvent<HTMLElement>): void => {
      if (!takesPart) return
      event.preventDefault()
      event.stopPropagation()
      setDragging(undefined)
      if (dragging.drop) setOrder(orderAfterDrop(order, group, dragging.id, dragging.drop))
    }
    return {
      draggable: true,
      className: classes(
        'sidebar-drag',
        dragging?.id === id && 'sidebar-dragged',
        isTarget && (dragging.drop?.after ? 'sidebar-drop-after' : 'sidebar-drop-before'),
      ),
      onDragStart: start,
      onDragOver: over,
      onDrop: drop,
      onDragEnd: () => setDragging(undefined),
    }
  }
}
