/** The channels of the person's account on the team server. */
import { isText } from '../../shared/basics/shapes'
import { app } from '../app/state'
import { signIn, signInProviders, signInWithGoogle, signOut, signUp } from '../server/signIn'
import { followTeam } from '../server/teamChanges'
import { teamState } from '../server/teamState'
import { handle } from './channels'

export const registerTeam = (): void => {
  followTeam()

  handle('team:state', teamState)
  handle('team:signIn', (email, password) => signIn(text(email), text(password)))
  handle('team:signUp', (email, password, name) => signUp(text(email), text(password), text(name)))
  handle('team:google', signInWithGoogle)
  handle('team:providers', signInProviders)
  handle('team:signOut', signOut)
  handle('team:takeAuthError', () => {
    const { authLinkError } = app
    app.authLinkError = undefined
    return authLinkError
  })
}

const text = (value: unknown): string => {
  if (!isText(value)) throw new Error('Fill in every field.')
  return value
}
