/**
 * Proof that the bridge has a member for every channel of the contract, and that the window has no other way
 * to the engine. It is all types; the type checker names a channel that was forgotten.
 */
import type { Bridge } from '.'
import type { EventName, OneWayName, RequestName } from '../shared/channels'
import type { Serves } from './socket'

type Served<Kind> = {
  [Member in keyof Bridge]: Bridge[Member] extends Serves<Kind, infer Name> ? Name : never
}[keyof Bridge]

type Difference<Left, Right> = Exclude<Left, Right> | Exclude<Right, Left>

type None<Channels extends never> = Channels

export type Unmatched = [
  None<Difference<RequestName, Served<'request'>>>,
  None<Difference<OneWayName, Served<'one-way'>>>,
  None<Difference<EventName, Served<'event'>>>,
]
