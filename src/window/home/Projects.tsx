import type { ReactNode } from 'react'
import { useState } from 'react'
import { DATA_FOLDER } from '../../shared/app/brand'
import type { Project } from '../../shared/app/projects'
import { SYSTEM } from '../../shared/app/systemWords'
import { atFirstUse } from '../app/atFirstUse'
import { recall, remember, storageKey } from '../app/local'
import type { AppState } from '../app/officeState'
import { useView } from '../app/view'
import { Button } from '../ui/Button'
import { Icon } from '../ui/Icon'
import { SegmentedControl } from '../ui/SegmentedControl'
import { ProjectCard } from './ProjectCard'
import { summarize } from './summary'
import './Projects.css'

const StandupView = atFirstUse(async () => (await import('./StandupView')).StandupView)

const LAYOUT_KEY = storageKey('homeLayout')

const LAYOUTS = [
  { value: 'grid', label: 'Grid', icon: 'grid', tip: 'Grid' },
  { value: 'list', label: 'List', icon: 'list', tip: 'List' },
  {
    value: 'standup',
    label: 'Standup',
    tip: "Standup: what got done, what's in progress and what's blocked, across projects",
  },
] as const

type Layout = (typeof LAYOUTS)[number]['value']

type ProjectsProps = {
  /** In the order in which they show. */
  readonly projects: readonly Project[]
  readonly offices: AppState['offices']
  readonly onOpen: (projectId: string) => void
  readonly onNew: () => void
  readonly onSample: () => void
  readonly isMakingSample: boolean
  readonly onPin: (projectId: string, pinned: boolean) => void
  readonly onSettings: (project: Project) => void
  /** Beside the title. */
  readonly corner: ReactNode
}

/** The Advanced view's home, and in both views how it begins. */
export const Projects = (props: ProjectsProps) => {
  const { projects, onOpen, onNew, onSample, isMakingSample } = props
  const focused = useView() === 'simple'
  const [layout, setLayout] = useState<Layout>(
    () => LAYOUTS.find(({ value }) => value === recall(LAYOUT_KEY))?.value ?? 'grid',
  )
  const choose = (chosen: Layout): void => {
    setLayout(chosen)
    remember(LAYOUT_KEY, chosen)
  }
  const isEmpty = !projects.length
  return (
    <>
      <header className="projects-head">
        <h1>{focused ? 'Your businesses' : 'Projects'}</h1>
        {props.corner}
        <div className="projects-tools">
          {!focused && (
            <>
              <SegmentedControl edged label="Layout" value={layout} options={LAYOUTS} onChange={choose} />
              <Button
                kind="quiet"
                busy={isMakingSample}
                tip="A small project with a team and a sprint already planned, to see how it all works"
                onClick={onSample}
              >
                Try a sample
              </Button>
            </>
          )}
          <Button kind={isEmpty ? 'secondary' : 'primary'} icon="plus" onClick={onNew}>
            {focused ? 'New business' : 'New project'}
          </Button>
        </div>
      </header>
      {isEmpty ? (
        <First {...props} />
      ) : layout === 'standup' ? (
        <StandupView projects={projects} onOpen={onOpen} />
      ) : (
        <Cards {...props} layout={layout} />
      )}
    </>
  )
}

const First = ({ onNew, onSample, isMakingSample }: ProjectsProps) =>
  useView() === 'simple' ? (
    <section className="projects-first">
      <p>Each business is a folder on your {SYSTEM.computer} with its own manager and team.</p>
      <Button kind="primary" size="large" onClick={onNew}>
        New business
      </Button>
    </section>
  ) : (
    <section className="projects-first">
      <p>
        Each project is a folder on your {SYSTEM.computer} with its own team of agents. The team is saved in
        the folder under <code>{DATA_FOLDER}/agents</code>.
      </p>
      <Button kind="primary" size="large" onClick={onNew}>
        Choose a project folder
      </Button>
      <Button kind="quiet" size="large" busy={isMakingSample} onClick={onSample}>
        Or try a sample project
      </Button>
    </section>
  )

type CardsProps = ProjectsProps & { readonly layout: 'grid' | 'list' }

const Cards = ({ projects, offices, onOpen, onNew, onPin, onSettings, layout }: CardsProps) => (
  <div className={`projects-${layout}`}>
    {projects.map(project => (
      <ProjectCard
        key={project.id}
        summary={summarize(offices[project.id])}
        {...{ project, onOpen, onPin, onSettings }}
      />
    ))}
    <button type="button" className="projects-new" onClick={onNew}>
      <Icon name="plus" />
      New project
    </button>
  </div>
)
