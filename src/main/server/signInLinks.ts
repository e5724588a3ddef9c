/** Links of the form halvo://auth/…, by which a confirmation mail finishes a sign-in to the team server. */
import { PRODUCT_ID } from '../../shared/app/brand'
import { messageOf } from '../../shared/basics/messageOf'
import { send } from '../app/send'
import { app } from '../app/state'
import { showWindow } from '../app/window'
import { handleAuthLink } from './signIn'

const PREFIX = `${PRODUCT_ID}://auth/`

export const signInLinkOf = (commandLine: readonly string[]): string | undefined =>
  commandLine.find(word => word.startsWith(PREFIX))

/** Finishes the sign-in and tells the window how it went. */
export const onAuthLink = async (link: string): Promise<void> => {
  showWindow()
  try {
    send('team:changed', await handleAuthLink(link))
  } catch (error) {
    app.authLinkError = messageOf(error)
    send('team:authError', app.authLinkError)
  }
}
