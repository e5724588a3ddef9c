import type { ActionOf, OfficeAction } from '../../../shared/channels/actions'
import type { Office } from '../office'

/**
 * What carries out each of some actions. A handler gives the work that goes on after it, so that its failure is caught,
 * too.
 */
export type Handlers<Action extends OfficeAction> = {
  readonly [Type in Action['type']]: (office: Office, action: ActionOf<Type>) => unknown
}
