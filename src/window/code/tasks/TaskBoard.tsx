import { useState } from 'react'
import { asItStands } from '../../../shared/standing/taskWords'
import type { SectionKey } from '../../../shared/tasks/taskSections'
import { foldKey, isFolded, readFolds, taskSections, visibleRows } from '../../../shared/tasks/taskSections'
import { useAppEvent } from '../../app/appEvents'
import { recall, remember } from '../../app/state/local'
import { standingsOf } from '../../app/state/standings'
import { useStable } from '../../app/state/stable'
import { CARD_SHOWN_EVENT, openCard } from '../../board/cardOpen'
import { Button } from '../../ui/buttons/Button'
import { Section } from '../../ui/Section'
import { useNow } from '../../ui/useNow'
import type { PaneProps } from '../panes/bodies'
import { TaskRow } from './TaskRow'
import './TaskBoard.css'

/** All tasks of the project by where their work stands, one line each. */
export const TaskBoard = ({ project, office, act }: PaneProps) => {
  const { tasks, board, agents } = office
  const [folds, setFolds] = useState(() => readFolds(recall(foldKey(project.id))))
  const [showAll, setShowAll] = useState(false)
  const now = useNow()
  const [shownCard, setShownCard] = useState<string>()
  useAppEvent(CARD_SHOWN_EVENT, ({ cardId }) => setShownCard(cardId))

  const cards = new Map(board.map(card => [card.taskId, card]))
  const agentsById = new Map(agents.map(agent => [agent.id, agent]))
  const sections = taskSections(tasks, board).map(section => {
    const { key, tasks: all } = section
    const folded = isFolded(key, all.length, folds)
    return { ...section, folded, ...visibleRows(key, all, showAll) }
  })
  /** In the card, the arrow keys step through the rows on screen. */
  const open = useStable((cardId: string): void => {
    const onScreen = sections.flatMap(({ folded, rows }) => (folded ? [] : rows))
    openCard(
      cardId,
      project.id,
      onScreen.flatMap(({ id }) => cards.get(id)?.id ?? []),
    )
  })
  const fold = (key: SectionKey, folded: boolean): void => {
    const next = { ...folds, [key]: folded }
    setFolds(next)
    remember(foldKey(project.id), JSON.stringify(next))
  }

  return (
    <div className="task-board">
      {tasks.length === 0 && (
        <p className="task-board-empty">No tasks yet. The lead proposes them as you chat.</p>
      )}
      {sections.map(({ key, label, tasks: all, folded, rows, more }) => (
        <Section
          key={key}
          title={`${label} · ${all.length}`}
          open={!folded}
          onToggle={isOpen => fold(key, !isOpen)}
        >
          <ul>
            {rows.map(task => {
              const card = cards.get(task.id)
              return (
                <TaskRow
                  key={task.id}
                  {...{ task, card, act, now }}
                  standing={asItStands(task, card, standingsOf(office)).status}
                  agent={agentsById.get(task.agentId)}
                  selected={card !== undefined && card.id === shownCard}
                  onOpen={open}
                />
              )
            })}
          </ul>
          {more > 0 && (
            <Button kind="link" className="task-board-more" onClick={() => setShowAll(true)}>
              {`Show ${more} more`}
            </Button>
          )}
        </Section>
      ))}
    </div>
  )
}
