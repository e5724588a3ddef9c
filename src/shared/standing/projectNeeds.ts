/** How many things in a project wait for the person, each counted once, and what it waits for that ends by itself. */
import type { Snapshot } from '../channels/officeEvents'
import type { AutopilotRun } from '../planning/autopilot'
import { endsByItself, parkText, runBlockers } from '../planning/runWords'
import type { Tasks } from '../tasks/taskStates'
import { type Limits, needOfCard, type Standings, waitsByItself } from './cardNeeds'

type Office = Omit<Standings, 'tasks'> & Pick<Snapshot, 'board' | 'tasks' | 'permissions'>

/** `tasks` are the office's own, for a caller that has them by id. */
export const countOfficeNeeds = (office: Office, tasks: Tasks = office.tasks): number => {
  const { board, permissions, autopilot } = office
  const standings = { ...office, tasks }
  const cards = board.filter(card => {
    const need = needOfCard(card, standings)
    // What an agent asks in its chat counts as that question.
    return need !== undefined && need.kind !== 'chat'
  })
  const others = runBlockers(autopilot).filter(blocker => !blocker.cardId && !endsByItself(blocker))
  const drafts = office.tasks.filter(({ status }) => status === 'proposed')
  return permissions.length + drafts.length + cards.length + others.length + Number(isUpToYou(autopilot))
}

/** Whether an Autopilot run waits for the person's word: on its plan, or on the phase that it has done. */
export const isUpToYou = ({ status, runWhenPlanned }: AutopilotRun): boolean =>
  status === 'checkpoint' || (status === 'awaiting' && !runWhenPlanned)

/** Such as a plan's limit. Nobody has to do anything about it. */
export const officeWaitsFor = (office: Limits & Pick<Office, 'board' | 'tasks'>): string | undefined => {
  const { board, tasks } = office
  const queued = tasks.find(({ status, waitsFor }) => status === 'queued' && waitsFor)
  if (queued) return queued.waitsFor
  const limited = board.find(({ needsInput }) => needsInput && waitsByItself(needsInput, office) === 'limit')
  return limited?.needsInput && parkText(limited.needsInput)
}
