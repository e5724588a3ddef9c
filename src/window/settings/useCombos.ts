import type { Combo, KeyAction } from '../../shared/app/keyActions'
import { bindings } from './keys'
import { useSettings } from './useSettings'

/** The shortcuts in force, by what they do: those the person chose, and the usual ones. */
export const useCombos = (): ReadonlyMap<KeyAction, Combo> => bindings(useSettings()?.keys)
