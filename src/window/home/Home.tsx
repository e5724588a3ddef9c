import type { ReactNode } from 'react'
import type { ConnectionStatus } from '../../shared/accounts/connection'
import type { Project } from '../../shared/app/projects'
import { SYSTEM } from '../../shared/app/systemWords'
import type { AppState } from '../app/officeState'
import { useView } from '../app/view'
import { ProjectBadge } from '../projects/ProjectBadge'
import { WorkingMark } from '../projects/WorkingMark'
import { ConnectionChip } from '../settings/connection/ConnectionChip'
import { ViewSwitch } from '../settings/ViewSwitch'
import { Button } from '../ui/Button'
import { tildify } from '../ui/format'
import './Home.css'

type HomeProps = {
  readonly projects: readonly Project[]
  readonly offices: AppState['offices']
  readonly onOpen: (projectId: string) => void
  readonly onNew: () => void
  /** Makes a project to look around in. */
  readonly onSample: () => void
  readonly connection: ConnectionStatus | undefined
  readonly onConnection: () => void
  /** The person's menu. */
  readonly profile: ReactNode
}

/** All projects, and the way to a new one. */
export const Home = (props: HomeProps) => {
  const { projects, offices, onOpen, onNew } = props
  const focused = useView() === 'simple'
  const newOne = focused ? 'New business' : 'New project'
  return (
    <main className="home">
      <div className="home-column">
        <header className="home-head">
          <h1>{focused ? 'Your businesses' : 'Projects'}</h1>
          <ConnectionChip connection={props.connection} onClick={props.onConnection} />
          <ViewSwitch />
          {projects.length > 0 && (
            <Button kind="primary" icon="plus" onClick={onNew}>
              {newOne}
            </Button>
          )}
        </header>
        {projects.length > 0 ? (
          <ul className="home-projects">
            {projects.map(({ id, name, folder }) => (
              <li key={id}>
                <button type="button" className="card home-project" onClick={() => onOpen(id)}>
                  <ProjectBadge name={name} size={28} />
                  <span className="home-project-words">
                    <strong className="clip">{name}</strong>
                    <span className="clip">{tildify(folder)}</span>
                  </span>
                  <WorkingMark office={offices[id]} />
                </button>
              </li>
            ))}
          </ul>
        ) : (
          <section className="home-first">
            <h2>{focused ? 'Start with your first business' : 'Start with your first project'}</h2>
            <p>
              {focused
                ? `Each business is a folder on your ${SYSTEM.computer} with its own manager and team.`
                : `Each project is a folder on your ${SYSTEM.computer} with its own team of agents.`}
            </p>
            <p>Choose its folder, then write what you need to {focused ? 'the manager' : 'the lead'}.</p>
            <Button kind="primary" size="large" onClick={onNew}>
              {focused ? newOne : 'Choose a project folder'}
            </Button>
            {!focused && (
              <Button kind="quiet" size="large" onClick={props.onSample}>
                Or try a sample project
              </Button>
            )}
          </section>
        )}
      </div>
      <footer className="home-foot">{props.profile}</footer>
    </main>
  )
}
