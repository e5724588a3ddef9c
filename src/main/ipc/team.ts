/** The channels of the person's account on the team server. */
import { isText } from '../../shared/basics/shapes'
import { app } from '../app/state'
import { stopCodrive } from '../server/codrive'
import { teamProjects } from '../server/sharedProjects'
import { signIn, signInProviders, signInWithGoogle, signOut, signUp } from '../server/signIn'
import { followTeam, startTeamWork } from '../server/teamChanges'
import { acceptInvite, createInvite, createTeam, teamMembers } from '../server/teams'
import { teamStateSoon } from '../server/teamState'
import { followMembers, shareProject, unshareProject } from '../server/teamSync'
import { handle } from './channels'

export const registerTeam = (): void => {
  // Comes before the handlers, so the team is followed from registration on and not from the first
  // call of a channel.
  followTeam()

  handle('team:state', teamStateSoon)
  // The fields pass through `text` while the arguments are put together, so one that isn't text
  // stops the sign-in before it begins.
  handle('team:signIn', (email, password) => signIn(text(email), text(password)))
  handle('team:signUp', (email, password, name) => signUp(text(email), text(password), text(name)))
  handle('team:google', signInWithGoogle)
  handle('team:providers', signInProviders)
  handle('team:signOut', () => {
    // Drivers hear of it while the person may still speak in their rooms.
    stopCodrive()
    return signOut()
  })
  // Hands the error over once: it is cleared as it is read, so a second call gets undefined and
  // the window doesn't show the same failure again.
  handle('team:takeAuthError', () => {
    const { authLinkError } = app
    app.authLinkError = undefined
    return authLinkError
  })

  handle('team:create', name => createTeam(text(name)))
  handle('team:invite', teamId => createInvite(text(teamId)))
  handle('team:accept', async code => {
    // An invite that is refused throws here, so neither the members nor the team's work are
    // started for a team that the person didn't join.
    const state = await acceptInvite(text(code))
    followMembers()
    startTeamWork(state)
    return state
  })
  handle('team:members', teamId => teamMembers(text(teamId)))
  handle('team:projects', teamId => teamProjects(text(teamId)))
  handle('team:share', (id, teamId, sharedProjectId) => shareProject(id, text(teamId), sharedProjectId))
  handle('team:unshare', unshareProject)
}

/**
 * Narrows a value from the window to a string or throws a sentence that the person can read. The
 * text is passed on as it is, without trimming.
 */
const text = (value: unknown): string => {
  if (!isText(value)) throw new Error('Fill in every field.')
  return value
}
