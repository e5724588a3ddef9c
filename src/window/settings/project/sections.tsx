/** Every section of a project's settings, with its heading. */
import type { ReactNode } from 'react'
import type { ProjectSetting } from '../../../shared/app/view'
import { AgentSetup, DevServer, Runner } from './developerSections'
import { Defaults, Instructions, PermissionRules, Spending, WebAccess } from './limitSections'
import type { SectionProps } from './section'
import { Agents, Documents, Roster, Sharing } from './teamSections'
import { Checks, ParallelWork, Sprints, Struggling, Tasks } from './workSections'

/**
 * Render Body as an element rather than calling it: several sections, such as Agents and Roster,
 * hold hooks, which would otherwise belong to the caller.
 */
type Section = { readonly title: string; readonly Body: (props: SectionProps) => ReactNode }

/**
 * The record type demands an entry for each ProjectSetting, so a new setting won't compile until
 * it has a section here. Keys and headings don't always match: `roster` is headed "Team", `team`
 * is headed "Sharing" and `goals` is headed "Sprints". Look sections up by key, and change a title
 * freely without touching the key.
 */
export const SECTIONS: Readonly<Record<ProjectSetting, Section>> = {
  roster: { title: 'Team', Body: Roster },
  agents: { title: 'Agents', Body: Agents },
  team: { title: 'Sharing', Body: Sharing },
  documents: { title: 'Documents', Body: Documents },
  tasks: { title: 'Tasks', Body: Tasks },
  goals: { title: 'Sprints', Body: Sprints },
  parallel: { title: 'Parallel work', Body: ParallelWork },
  checks: { title: 'Checks', Body: Checks },
  struggling: { title: 'Struggling cards', Body: Struggling },
  instructions: { title: 'Project instructions', Body: Instructions },
  defaults: { title: 'Defaults', Body: Defaults },
  budget: { title: 'Spending', Body: Spending },
  web: { title: 'Web access', Body: WebAccess },
  permissionRules: { title: 'Permission rules', Body: PermissionRules },
  devServer: { title: 'Dev server', Body: DevServer },
  agentSetup: { title: 'Existing agent setup', Body: AgentSetup },
  runner: { title: 'Where agents run', Body: Runner },
}
