/** What the person decides on a draft, as the card sends it to the engine. */
import { useState } from 'react'
import type { BoardCard } from '../../../shared/board/board'
import { findSimilarCard } from '../../../shared/board/similarity'
import type { OfficeAction } from '../../../shared/channels/actions'
import type { Task } from '../../../shared/tasks/tasks'
import { useTaskChoice } from '../../board/cardMemory'
import { openCard } from '../../board/cardOpen'
import type { DraftChoice } from '../../board/DraftActions'

type Column = Exclude<DraftChoice, 'run'>

export type DraftDecision = {
  readonly choose: (choice: DraftChoice) => void
  readonly dismiss: () => void
  /** A card on the board that looks like the same work. It is up to the person then. */
  readonly similar?: Pick<BoardCard, 'id' | 'title'>
  readonly mergeInto: () => void
  readonly keepBoth: () => void

  readonly editing: boolean
  readonly setEditing: (editing: boolean) => void
  /** The brief as it is being typed. */
  readonly setTyped: (brief: string) => void
  readonly joinSprint: boolean
  readonly setJoinSprint: (join: boolean) => void
}

type Draft = {
  readonly task: Task
  readonly linked: BoardCard | undefined
  readonly board: readonly BoardCard[]
  readonly act: (action: OfficeAction) => void
}

export const useDraftDecision = ({ task, linked, board, act }: Draft): DraftDecision => {
  const [editing, setEditing] = useState(false)
  const [typed, setTyped] = useState<string>()
  const [similar, setSimilar] = useState<Pick<BoardCard, 'id' | 'title'> & { readonly column: Column }>()
  const [joinSprint, setJoinSprint, readJoinSprint] = useTaskChoice(`${task.id}:joinSprint`, true)
  const taskId = task.id
  const brief = typed?.trim() ? { brief: typed } : {}

  const decided = (): void => {
    setSimilar(undefined)
    setTyped(undefined)
    setEditing(false)
  }
  const decide = (approve: boolean): void => {
    act({ type: 'task_decision', taskId, approve, ...brief, joinSprint: readJoinSprint() })
    decided()
  }
  const putOnBoard = (column: Column): void => {
    act({ type: 'task_card', taskId, column, ...brief, joinSprint: readJoinSprint() })
    decided()
  }
  return {
    choose: choice => {
      if (choice === 'run') return decide(true)
      const same = findSimilarCard(task, board, linked?.id)
      if (same) setSimilar({ id: same.id, title: same.title, column: choice })
      else putOnBoard(choice)
    },
    dismiss: () => decide(false),
    similar,
    mergeInto: () => {
      if (!similar) return
      const description = typed ?? task.brief
      act({ type: 'card_merge', targetId: similar.id, title: task.title, description, taskId })
      setSimilar(undefined)
      openCard(similar.id)
    },
    keepBoth: () => similar && putOnBoard(similar.column),
    editing,
    setEditing: on => {
      setEditing(on)
      // What was typed is saved by now, and the lead may change it from here on.
      if (!on) setTyped(undefined)
    },
    setTyped,
    joinSprint,
    setJoinSprint,
  }
}
