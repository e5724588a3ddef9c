/**
 * Neutral stand-ins for screens and widgets that others show already and nobody has built yet, each under its true
 * name and type. Whoever builds the real one deletes the entry here. Where nothing can be done yet, the entry is
 * undefined and its callers offer nothing.
 */
import type { FunctionComponent } from 'react'
import type { Project } from '../shared/app/projects'

// People and teams

/** A section of the app's settings: what a team shares. */
export const WorkspaceSettings: FunctionComponent<{ readonly projects: readonly Project[] }> | undefined =
  undefined

// The settings of a project

/** Says which rules of the team's workspace the project's settings have to keep to. */
export const WorkspaceRulesNote: FunctionComponent<{ readonly projectId: string }> | undefined = undefined
