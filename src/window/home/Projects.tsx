/*
 * Shows a heading with tools above one of three bodies: first steps when there are no projects,
 * the stand-up, or the cards as a grid or list. The layout starts from the remembered choice and
 * is remembered again at each change. Projects and offices are joined into cards on each render
 * and compared with the former ones by value, so that the memoized components below can skip
 * renders in which no figure changed.
 */
import type { ReactNode } from 'react'
import { memo, useState } from 'react'
import { DATA_FOLDER } from '../../shared/app/brand'
import type { Project } from '../../shared/app/projects'
import { SYSTEM } from '../../shared/app/systemWords'
import { sameValue } from '../../shared/basics/sameValue'
import { atFirstUse } from '../app/atFirstUse'
import { recall, remember, storageKey } from '../app/state/local'
import type { AppState } from '../app/state/officeState'
import { useSame } from '../app/state/stable'
import { useView } from '../app/view'
import { Button } from '../ui/buttons/Button'
import { Icon } from '../ui/signs/Icon'
import { SegmentedControl } from '../ui/fields/SegmentedControl'
import { ProjectCard } from './ProjectCard'
import type { ProjectSummary } from './summary'
import { summarize } from './summary'
import './Projects.css'

/**
 * Loaded only once someone chooses the stand-up, as the grid and the list do without it.
 */
const StandupView = atFirstUse(async () => (await import('./StandupView')).StandupView)

const LAYOUT_KEY = storageKey('homeLayout')

/**
 * The control's options and the Layout type both come from this list, which is why it is const:
 * without that, each value would be a plain string. Cards takes only grid and list, so a further
 * layout also needs a branch of its own in Projects.
 */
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
  /** Some projects are still to come. */
  readonly isPart: boolean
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
  const { projects, offices, isPart, onOpen, onNew, onSample, isMakingSample, onPin, onSettings } = props
  // In the simple view Home renders this only while there are no projects. So the focused wording
  // goes with the first steps, and the cards below can speak of projects.
  const focused = useView() === 'simple'
  // What was remembered may be missing or name no layout. Looking it up in the list checks it and
  // narrows its type at once: "list" finds its entry, while an unknown word finds none and gives
  // the grid. As an initializer it runs at mounting, not at each render.
  const [layout, setLayout] = useState<Layout>(
    () => LAYOUTS.find(({ value }) => value === recall(LAYOUT_KEY))?.value ?? 'grid',
  )
  // The state changes what shows now; the stored value counts only at the next mounting.
  const choose = (chosen: Layout): void => {
    setLayout(chosen)
    remember(LAYOUT_KEY, chosen)
  }
  // Also makes the header's button secondary, since the first steps bring a large primary one for
  // the same action.
  const isEmpty = !projects.length
  // The map makes new objects on each render, which would look like a change to Cards. The
  // comparison by value is what keeps its memo useful.
  const cards = useSame(
    projects.map(project => {
      const office = offices[project.id]
      // A known office gives figures. An unknown one gives undefined while some projects are still
      // to come, and the card shows placeholders. Once all have come, an unknown one is summarized
      // too, or its card would go on loading for good.
      return { project, summary: office || !isPart ? summarize(office) : undefined }
    }),
    sameValue,
  )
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
        <Cards {...{ cards, layout, onOpen, onNew, onPin, onSettings }} />
      )}
    </>
  )
}

/**
 * Comes before any layout, so a remembered stand-up doesn't hide the way to a first project. As in
 * the header, the sample is offered only outside the simple view.
 */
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

/**
 * The stand-up is left out of the layouts, because Projects has branched off to it before. The
 * value also ends the class name, as in projects-grid, so the style sheet has to know each one.
 */
type CardsProps = Pick<ProjectsProps, 'onOpen' | 'onNew' | 'onPin' | 'onSettings'> & {
  readonly cards: readonly { readonly project: Project; readonly summary: ProjectSummary | undefined }[]
  readonly layout: 'grid' | 'list'
}

/** Most events of an office change no figure here. */
const Cards = memo(({ cards, layout, onNew, ...card }: CardsProps) => (
  <div className={`projects-${layout}`}>
    {cards.map(({ project, summary }) => (
      <ProjectCard key={project.id} {...{ project, summary }} {...card} />
    ))}
    <button type="button" className="projects-new" onClick={onNew}>
      <Icon name="plus" />
      New project
    </button>
  </div>
))
