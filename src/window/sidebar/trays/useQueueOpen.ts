import { useState } from 'react'
import { recall, remember } from '../../app/state/local'

/** Whether an agent's tray shows the tasks that will move on by themselves. */
export const useQueueOpen = (
  projectId: string,
  agentId: string,
): readonly [boolean, (open: boolean) => void] => {
  // Unlike the other keys, it was never under the product's id.
  const key = `agentTasksOpen:${projectId}:${agentId}`
  const [chosen, setChosen] = useState<{ readonly key: string; readonly open: boolean }>()
  const choose = (open: boolean): void => {
    remember(key, open ? '1' : null)
    setChosen({ key, open })
  }
  return [chosen?.key === key ? chosen.open : recall(key) === '1', choose]
}
