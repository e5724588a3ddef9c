import { useEffect, useMemo, useState } from 'react'
import type { OfficeAction } from '../../shared/actions'
import { viewOf } from '../../shared/view'
import { Chat } from '../chat/Chat'
import { Home } from '../home/Home'
import { useSettings } from '../settings/useSettings'
import { Sidebar } from '../team/Sidebar'
import { Tooltips } from '../ui/Tooltip'
import { api } from './api'
import { FolderDialogs } from './FolderDialog'
import { recall, remember, storageKey } from './local'
import { OfficeContext } from './officeContext'
import { useApp } from './useApp'
import './App.css'

const LAST_PROJECT = storageKey('lastProject')

const INTRO_FADE_MS = 900

/** The window's root: the project that is open, or the list of them. */
export const App = () => {
  const { state, act } = useApp()
  const settings = useSettings()
  const ready = state.loaded && settings !== undefined
  const [projectId, setProjectId] = useState(() => recall(LAST_PROJECT))
  const [agentOf, setAgentOf] = useState<Readonly<Record<string, string>>>({})
  const [drafts] = useState(() => new Map<string, string>())

  useEffect(() => (ready ? endIntro() : undefined), [ready])
  useEffect(() => {
    document.documentElement.classList.toggle('hv-focused', viewOf(settings) === 'simple')
  }, [settings])

  const project = state.projects.find(({ id }) => id === projectId)
  const office = project && state.offices[project.id]
  const agent =
    office?.agents.find(({ id }) => id === agentOf[project?.id ?? '']) ??
    office?.agents.find(({ orchestrator }) => orchestrator)

  const openProject = (id: string | null): void => {
    setProjectId(id)
    remember(LAST_PROJECT, id)
  }

  const open = useMemo(() => {
    if (!project) return {}
    const here = (action: OfficeAction): void => act(project.id, action)
    return { projectId: project.id, folder: project.folder, office, act: here }
  }, [project, office, act])

  useEffect(() => api.reportOnScreen(project?.id ?? null, agent?.id ?? null), [project?.id, agent?.id])

  if (!ready) return <div className="boot" />
  return (
    <OfficeContext value={open}>
      <div className="app">
        <FolderDialogs />
        <Tooltips />
        {project && office ? (
          <>
            <Sidebar
              project={project}
              office={office}
              settings={settings}
              current={agent?.id}
              onSelectAgent={id => setAgentOf({ ...agentOf, [project.id]: id })}
              onHome={() => openProject(null)}
            />
            {agent && (
              <Chat
                key={`${project.id}:${agent.id}`}
                agent={agent}
                office={office}
                act={action => act(project.id, action)}
                chatKey={`${project.id}:${agent.id}`}
                drafts={drafts}
              />
            )}
          </>
        ) : (
          <Home projects={state.projects} settings={settings} onOpen={openProject} />
        )}
      </div>
    </OfficeContext>
  )
}

/** Fades the page's intro out and takes it away. */
const endIntro = (): (() => void) => {
  const intro = document.getElementById('intro')
  intro?.classList.add('out')
  const timer = setTimeout(() => intro?.remove(), INTRO_FADE_MS)
  return () => clearTimeout(timer)
}
