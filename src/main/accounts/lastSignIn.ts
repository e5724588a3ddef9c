/** When the person last connected, as far as the app has seen since it started. What was refused before may work now. */
import type { Timestamp } from '../../shared/basics/timestamp'

let at: Timestamp | undefined

export const lastSignIn = (): Timestamp | undefined => at

export const noteSignIn = (): void => {
  at = Date.now()
}
