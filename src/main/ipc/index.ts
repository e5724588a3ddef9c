/** Registers every request channel, once, before the window opens. */
import { registerWindow } from '../app/window'
import { registerAgentFiles } from './agentFiles'
import { registerApp } from './app'
import { registerBoard } from './board'
import { registerBrowser } from './browser'
import { registerBranches } from './branches'
import { registerCodrive } from './codrive'
import { registerConnection } from './connection'
import { registerDetection } from './detection'
import { registerDev } from './dev'
import { registerDocuments } from './documents'
import { registerEditor } from './editor'
import { registerExports } from './exports'
import { registerFiles } from './files'
import { registerFolder } from './folder'
import { registerGit } from './git'
import { registerGithub } from './github'
import { registerLibrary } from './library'
import { registerPreviews } from './previews'
import { registerProjects } from './projects'
import { registerRuntimes } from './runtimes'
import { registerServices } from './services'
import { registerSettings } from './settings'
import { registerTeam } from './team'
import { registerTeamChat } from './teamChat'
import { registerTeamPacks } from './teamPacks'
import { registerTerminals } from './terminals'
import { registerUpdates } from './updates'
import { registerWorkspace } from './workspace'

/**
 * Fills the shared channel maps by calling the register function of each area in turn. The
 * handlers look up projects and offices when a request comes in, so registering needs none of them
 * to be open. A new area needs both its import and its call here; without the call, its requests
 * fail as unknown channels. Run this once only: a second run throws at the first name that is
 * already taken.
 */
export const registerIpc = (): void => {
  // A name that two areas both claim throws in the later call, and the calls below that one are
  // then not made.
  registerApp()
  registerProjects()
  registerAgentFiles()
  registerTeam()
  registerTeamChat()
  registerWorkspace()
  registerCodrive()
  registerLibrary()
  registerTeamPacks()
  registerDetection()
  registerBoard()
  registerSettings()
  registerConnection()
  registerServices()
  registerRuntimes()
  registerBrowser()
  registerDev()
  registerExports()
  registerDocuments()
  registerEditor()
  registerFiles()
  registerFolder()
  registerGit()
  registerBranches()
  registerGithub()
  registerPreviews()
  registerTerminals()
  registerUpdates()
  registerWindow()
}
