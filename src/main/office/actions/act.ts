/** What the window asks of an office: each action's type names what carries it out. */
import { ADVANCED_ONLY_NOTICE } from '../../../shared/app/view'
import { isRecord } from '../../../shared/basics/shapes'
import type { ActionOf, ActionType, OfficeAction } from '../../../shared/channels/actions'
import type { Office } from '../office'
import { AUTOPILOT_ACTIONS } from './autopilot'
import { CHAT_ACTIONS } from './chat'
import type { Handlers } from './handlers'
import { NOTE_ACTIONS } from './notes'
import { TEAM_ACTIONS } from './team'
import { CARD_ACTIONS, SPRINT_ACTIONS, TASK_ACTIONS } from './work'

const HANDLERS: Handlers<OfficeAction> = {
  ...CHAT_ACTIONS,
  ...TASK_ACTIONS,
  ...CARD_ACTIONS,
  ...SPRINT_ACTIONS,
  ...AUTOPILOT_ACTIONS,
  ...TEAM_ACTIONS,
  ...NOTE_ACTIONS,
}

export const actionsMethods = {
  /**
   * Carries out one action of the window. Its effects reach the window as events; work that it starts goes on in the
   * background. An action of an unknown type does nothing.
   */
  act(this: Office, action: OfficeAction): void {
    if (!Object.hasOwn(HANDLERS, action.type)) return
    // Also from the home of all businesses. A teammate who drives along isn't the owner.
    if (!('viaDrive' in action)) this.noteSeen()
    const work = carryOut(this, action)
    if (work instanceof Promise) work.catch((error: unknown) => logFailedAction(action, error))
  },

  /** Says in the lead's chat that only the Advanced view may make a change. */
  refuseInFocused(this: Office): void {
    this.addMessage(this.leadId, { kind: 'note', tone: 'info', text: ADVANCED_ONLY_NOTICE })
  },
}

const carryOut = <Type extends ActionType>(office: Office, action: ActionOf<Type>): unknown => {
  const handler = HANDLERS[action.type]
  return handler(office, action)
}

/** Logs an action that failed by its type and ids. What people wrote and the files they sent stay out of the log. */
export const logFailedAction = (action: OfficeAction, error: unknown): void =>
  console.error('Action failed', action.type, idsIn(action), error)

const idsIn = (fields: object): Readonly<Record<string, unknown>> =>
  Object.fromEntries(
    Object.entries(fields).flatMap(([name, value]: [string, unknown]) => {
      if (/^id$|Ids?$/.test(name)) return [[name, value]]
      return isRecord(value) && 'id' in value ? [[name, value.id]] : []
    }),
  )
