import type { Combo, KeyAction } from '../../../shared/app/keyActions'
import { KEY_ACTIONS } from '../../../shared/app/keyActions'
import { bindings } from '../keys'

/** The combinations that the person chose, by action. */
export type OwnKeys = Readonly<Record<string, Combo>>

type Rebound = {
  readonly keys: OwnKeys
  /** The action that had the combination, and now has this one's. */
  readonly swapped?: (typeof KEY_ACTIONS)[number]
}

/** Gives an action another combination, or its usual one back. Two actions never end up with the same. */
export const rebind = (own: OwnKeys, action: KeyAction, combo?: Combo): Rebound => {
  const [now, usual] = [bindings(own), bindings()]
  const [before, next] = [now.get(action), combo ?? usual.get(action)]
  const { [action]: _, ...others } = own
  const keys = combo ? { ...own, [action]: combo } : others
  const swapped =
    before === next ? undefined : KEY_ACTIONS.find(({ id }) => id !== action && now.get(id) === next)
  if (!swapped || !before) return { keys }
  if (combo || usual.get(swapped.id) !== before) return { keys: { ...keys, [swapped.id]: before }, swapped }
  const { [swapped.id]: __, ...rest } = keys
  return { keys: rest, swapped }
}
