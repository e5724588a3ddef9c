/**
 * The contract between the window and the engine. A channel is declared once, in its feature's file:
 * name, arguments and answer. The engine's handler and the window's member are both typed from it.
 */
import type { AgentsRequests } from './agents'
import type { AppEvents, AppOneWays, AppRequests } from './app'
import type { BoardOneWays, BoardRequests } from './board'
import type { BranchesRequests } from './branches'
import type { ConnectionEvents, ConnectionOneWays, ConnectionRequests } from './connection'
import type { DevRequests } from './dev'
import type { DocumentsEvents, DocumentsRequests } from './documents'
import type { EditorEvents, EditorRequests } from './editor'
import type { ExportsRequests } from './exports'
import type { FilesEvents, FilesOneWays, FilesRequests } from './files'
import type { GitRequests } from './git'
import type { GithubEvents, GithubRequests } from './github'
import type { LibraryRequests } from './library'
import type { PreviewRequests } from './preview'
import type { ProjectsEvents, ProjectsRequests } from './projects'
import type { SetupEvents, SetupRequests } from './setup'
import type { TeamEvents, TeamRequests } from './team'
import type { UpdatesEvents, UpdatesRequests } from './updates'

/** Window to engine, answered. */
export type Requests = AppRequests &
  ProjectsRequests &
  TeamRequests &
  LibraryRequests &
  AgentsRequests &
  GitRequests &
  EditorRequests &
  UpdatesRequests &
  DevRequests &
  ExportsRequests &
  BoardRequests &
  BranchesRequests &
  GithubRequests &
  FilesRequests &
  ConnectionRequests &
  DocumentsRequests &
  PreviewRequests &
  SetupRequests

/** Window to engine, without an answer. */
export type OneWays = AppOneWays & BoardOneWays & FilesOneWays & ConnectionOneWays

/** Engine to window. */
export type Events = AppEvents &
  ProjectsEvents &
  TeamEvents &
  EditorEvents &
  UpdatesEvents &
  GithubEvents &
  FilesEvents &
  ConnectionEvents &
  DocumentsEvents &
  SetupEvents

export type RequestName = keyof Requests
export type OneWayName = keyof OneWays
export type EventName = keyof Events
