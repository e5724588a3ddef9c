import { useState } from 'react'
import type { Project } from '../../shared/projects'
import type { Settings } from '../../shared/settings'
import { term, viewOf } from '../../shared/view'
import { api } from '../app/api'
import { ViewSwitch } from '../settings/ViewSwitch'
import { Button } from '../ui/Button'
import { Icon } from '../ui/Icon'
import { errorText, tildify } from '../ui/format'
import './Home.css'

type HomeProps = {
  readonly projects: readonly Project[]
  readonly settings: Settings
  readonly onOpen: (projectId: string) => void
}

/** All projects, and the way to a new one. */
export const Home = ({ projects, settings, onOpen }: HomeProps) => {
  const [adding, setAdding] = useState(false)
  const [problem, setProblem] = useState<string>()
  const view = viewOf(settings)

  const add = async (): Promise<void> => {
    setAdding(true)
    setProblem(undefined)
    try {
      const project = await api.createProject({})
      if (project) onOpen(project.id)
    } catch (error) {
      setProblem(errorText(error))
    }
    setAdding(false)
  }

  return (
    <main className="home">
      <header className="home-head">
        <h1>{projects.length ? term(view, 'allProjects') : 'Welcome to Halvo'}</h1>
        <ViewSwitch settings={settings} />
      </header>
      {projects.length === 0 && (
        <p className="home-intro">
          Choose a folder with your work. A lead gets to know it, and you tell the lead what you need.
        </p>
      )}
      <ul className="home-projects">
        {projects.map(project => (
          <li key={project.id}>
            <button type="button" className="home-project" onClick={() => onOpen(project.id)}>
              <Icon name="folder" size={16} />
              <strong>{project.name}</strong>
              <span>{tildify(project.folder)}</span>
            </button>
          </li>
        ))}
      </ul>
      <Button
        kind={projects.length ? 'secondary' : 'primary'}
        size={projects.length ? undefined : 'large'}
        icon="plus"
        busy={adding}
        onClick={() => void add()}
      >
        Add a project folder
      </Button>
      {problem && (
        <p className="home-problem" role="alert">
          {problem}
        </p>
      )}
    </main>
  )
}
