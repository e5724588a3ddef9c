/** What follows when the person signs in to the team server or out of it, or when their teams change. */
import type { TeamState } from '../../shared/server/teamServer'
import { send } from '../app/send'
import { app } from '../app/state'
import { forgetInbox, startInbox } from './chatInbox'
import { forgetChat } from './chatWatch'
import { isSignInKept } from './client'
import { startCodrive, stopCodrive } from './codrive'
import { forgetNames } from './names'
import { endNoteRooms } from './noteRooms'
import { dropRules } from './projectRules'
import { endProjectSyncs, followMembers, startProjectSync } from './teamSync'
import { onTeamChange, onTeammatesChange } from './teamState'
import { syncView } from './viewSync'

export const followTeam = (): void => {
  onTeamChange(state => void takeTeamState(state))
  onTeammatesChange(state => {
    send('team:changed', state)
    followMembers()
    // Whoever is back in a team has heard of nothing that was said there meanwhile.
    startTeamWork(state)
  })
}

/** Who was signed in last. */
let person: string | undefined

/** One sign-in comes here several times, so every step may be repeated. */
const takeTeamState = async (state: TeamState): Promise<void> => {
  send('team:changed', state)
  // What runs goes on, and comes back by itself.
  if (state.isAway) return
  syncView(state)
  app.signedIn = state.signedIn
  if (state.signedIn) {
    // A sign-out that was overtaken never came here.
    if (person && person !== state.userId) forgetPerson()
    person = state.userId
    for (const project of app.projects) void startProjectSync(project)
    return startTeamWork(state)
  }
  stopCodrive()
  app.stopInbox?.()
  app.stopInbox = undefined
  // The server may have failed only once. Projects go on following their copies and the team's rules.
  if ((await isSignInKept()) || app.signedIn) return
  forgetPerson()
}

const forgetPerson = (): void => {
  endProjectSyncs()
  dropRules()
  endNoteRooms()
  forgetNames()
  forgetChat()
  forgetInbox()
}

export const startTeamWork = ({ userId }: TeamState): void => {
  startCodrive()
  startInbox(userId)
}
