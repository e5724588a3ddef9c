/** What the screens of the first run do: they keep the answers, make the business and brief its manager. */
import { useState } from 'react'
import type { Project } from '../../shared/app/projects'
import type { FirstRunState, Settings } from '../../shared/app/settings'
import { viewOf } from '../../shared/app/view'
import type { Timestamp } from '../../shared/basics/timestamp'
import { firstBrief, MANAGER, managerNameOf } from '../../shared/focused/firstRun'
import { api } from '../app/state/api'
import type { AppState, OfficeState } from '../app/state/officeState'
import type { FirstRunProps } from './FirstRun'
import { briefedAt, leadOf } from './talk/talk'

/** Where a run may end: in the manager's chat, or on the business's home. */
export type Ending = 'chat' | 'home'

export type Run = {
  readonly saved: FirstRunState
  /** The business of this run, as soon as the window knows it. */
  readonly project: Project | undefined
  readonly office: OfficeState | undefined
  /** It was made a moment ago, and the window hasn't heard of it yet. */
  readonly isNew: boolean
  /** Keeps answers. What shows follows the saved step. */
  readonly save: (answers: FirstRunState, others?: (settings: Settings) => Partial<Settings>) => Promise<void>
  readonly makeBusiness: (name: string) => Promise<Project>
  /** Sends the manager the owner's first message, in a new business if there is none yet. */
  readonly brief: (need: string) => Promise<void>
  /** When the manager's chat got it, although the app was ended before that was saved. */
  readonly briefedAt: Timestamp | undefined
  readonly end: (ending: Ending) => Promise<void>
  readonly leave: () => Promise<void>
}

export const useRun = ({ settings, state, act, onDone, onLeave }: FirstRunProps): Run => {
  const saved = settings.firstRun ?? {}
  const [made, setMade] = useState<Project>()
  const { project, office } = businessOf(state, saved.projectId)
  const sentAt = briefedAt(office)

  const save: Run['save'] = async (answers, others) => {
    const now = await api.getSettings()
    await api.setSettings({ ...now, ...others?.(now), firstRun: { ...now.firstRun, ...answers } })
  }

  const makeBusiness = async (name: string): Promise<Project> => {
    // A second try after a failure goes on with what the first one made.
    if (made && made.name === name) return made
    // Whoever has no other business yet made this one just before the app was ended.
    const before = saved.another ? undefined : state.projects.find(project => project.name === name)
    const createIn = await api.defaultWorkspaceRoot()
    const created = before ?? (await api.createProject({ name, createIn }))
    if (!created) throw new Error("The business couldn't be made.")
    setMade(created)
    const manager = { name: managerNameOf(saved.managerName), role: MANAGER.role }
    await api.updateAgent(created.id, LEAD, manager).catch(() => undefined) // It keeps its first name.
    return created
  }

  const goOn = async (projectId: string, briefAt: Timestamp): Promise<void> => {
    if (viewOf(settings) === 'simple') return save({ projectId, briefAt })
    onDone(projectId, 'chat')
    return save({ projectId, done: true })
  }

  return {
    saved,
    project,
    office,
    isNew: made !== undefined && made.id === saved.projectId && !office,
    save,
    makeBusiness,
    briefedAt: sentAt,
    brief: async need => {
      if (project && sentAt) return goOn(project.id, sentAt)
      const business = project && office ? project : await makeBusiness(saved.name?.trim() ?? '')
      // From here on, a restart comes back to this business instead of making another.
      if (business.id !== saved.projectId) await save({ projectId: business.id, briefAt: undefined })
      const { about, kind, another } = saved
      const text = firstBrief({
        business: business.name,
        about,
        kind,
        another,
        others: state.projects.flatMap(({ id, name }) => (id === business.id ? [] : name)),
        need,
      })
      act(business.id, { type: 'send', agentId: leadOf(office)?.id ?? LEAD, text })
      await goOn(business.id, Date.now())
    },
    end: async ending => {
      if (!project) return
      // The business opens beneath, so that nothing else flashes up once the run is over.
      onDone(project.id, ending)
      await save({ done: true })
    },
    leave: async () => {
      onLeave()
      await save({ done: true })
    },
  }
}

/** Every new project has this agent. */
const LEAD = 'lead'

const businessOf = (
  { projects, offices }: AppState,
  id: string | undefined,
): { readonly project?: Project | undefined; readonly office?: OfficeState | undefined } => {
  const project = projects.find(listed => listed.id === id)
  return { project, office: project && offices[project.id] }
}
