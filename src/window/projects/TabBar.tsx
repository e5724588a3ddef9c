/*
 * Draws the strip of projects, in a form that depends on the view. The developer view gets home, a
 * row of tabs that can be dragged, and a button with the list of all projects; the other view gets
 * the open business and a way back. Which project is open, which are pinned and their order come
 * from the props, and changes go out through callbacks. Kept here are only passing things, such as
 * a drag under way and whether the project list is open.
 */
import type { ReactNode } from 'react'
import { useEffect, useRef, useState } from 'react'
import type { Project } from '../../shared/app/projects'
import type { AppState, OfficeState } from '../app/state/officeState'
import { useTerm, useView } from '../app/view'
import { withCombo } from '../settings/keys'
import { useCombos } from '../settings/useCombos'
import { Button } from '../ui/buttons/Button'
import { classes } from '../ui/classes'
import { Tab } from '../ui/Tab'
import { NewTabMenu } from './NewTabMenu'
import { ProjectBadge } from './ProjectBadge'
import { orderTabs, tabProjects } from './tabOrder'
import { useTabDrag } from './useTabDrag'
import { WorkingMark } from './WorkingMark'
import './TabBar.css'

type TabBarProps = {
  readonly projects: readonly Project[]
  readonly offices: AppState['offices']
  /** The open project; nothing while home shows. */
  readonly currentId: string | undefined
  /** Null opens home. */
  readonly onOpen: (id: string | null) => void
  readonly onPin: (id: string) => void
  readonly onUnpin: (id: string) => void
  readonly onNewProject: () => void
  /**
   * Project ids in the order saved for the tabs; a drag under way takes its place until it ends.
   */
  readonly order: readonly string[]
  /** Without it the tabs can't be dragged. */
  readonly onReorder?: (ids: readonly string[]) => void
  /** Each change to another number than 0 opens the list of projects. */
  readonly openMenuSignal: number
  /** At the far end. */
  readonly children?: ReactNode
}

/** The strip at the top of the window. The Focused view has one business there, and the way back to all of them. */
export const TabBar = (props: TabBarProps) => {
  const view = useView()
  // Also undefined for an id that isn't among the projects.
  const open = props.projects.find(({ id }) => id === props.currentId)
  // The simple view has nothing to name without an open project, so the whole bar goes, including
  // what was passed in for its far end.
  if (view === 'simple' && !open) return null
  return (
    <nav className="tab-bar" aria-label="Projects">
      {view === 'developer' ? (
        <ProjectTabs {...props} />
      ) : (
        open && <BusinessTab project={open} office={props.offices[open.id]} onOpen={props.onOpen} />
      )}
      {props.children && <div className="tab-bar-end">{props.children}</div>}
    </nav>
  )
}

type BusinessTabProps = Pick<TabBarProps, 'onOpen'> & {
  readonly project: Project
  readonly office: OfficeState | undefined
}

/**
 * Shows a single tab that is always the current one; clicking it opens the same project again.
 */
const BusinessTab = ({ project, office, onOpen }: BusinessTabProps) => (
  <>
    <Button
      kind="quiet"
      icon="arrow-left"
      tip={withCombo('Your businesses', useCombos().get('home'))}
      className="tab-bar-back"
      onClick={() => onOpen(null)}
    >
      Your businesses
    </Button>
    <Tab current data-tip={project.name} onOpen={() => onOpen(project.id)}>
      <TabName name={project.name} office={office} />
    </Tab>
  </>
)

/**
 * The first nine tabs name a shortcut in their tip: place 0 shows Mod+1 and place 8 shows Mod+9,
 * while place 9 has the name alone. A middle click unpins, but only a pinned tab.
 */
const ProjectTabs = (props: TabBarProps) => {
  const { projects, offices, currentId, onOpen, onPin, onUnpin, order, onReorder } = props
  const term = useTerm()
  const tabs = tabProjects(projects, currentId, order)
  // Gets the ids of the tabs on show. While a tab is dragged, the hook's own order is used for
  // drawing instead of the saved one, so the row rearranges under the pointer.
  const drag = useTabDrag(
    tabs.map(({ id }) => id),
    onReorder,
  )
  const strip = useRef<HTMLDivElement>(null)
  // Keeps the current tab in sight. A ResizeObserver also reports once when it starts to observe,
  // so running this again for another currentId scrolls to the new tab without any change in size.
  useEffect(() => {
    const row = strip.current
    if (!row) return undefined
    // Also when the row gets narrower, such as by the branch that comes to stand beside it.
    const observer = new ResizeObserver(() => {
      // Compares the attribute's value instead of building a selector, so an id needs no escaping.
      const tab = [...row.children].find(
        ({ attributes }) => attributes.getNamedItem('data-tab')?.value === currentId,
      )
      // "Nearest" in both directions leaves a tab that is fully visible where it is.
      tab?.scrollIntoView({ block: 'nearest', inline: 'nearest' })
    })
    observer.observe(row)
    // Without this, the observer of the former project would go on scrolling back to its tab.
    return () => observer.disconnect()
  }, [currentId])

  return (
    <>
      <Button
        icon="grid"
        label={term('allProjects')}
        tip={withCombo(term('allProjects'), useCombos().get('home'))}
        className={classes('tab-bar-home', !currentId && 'tab-current')}
        aria-current={!currentId || undefined}
        onClick={() => onOpen(null)}
      />
      <div ref={strip} className="tab-bar-tabs" {...drag.strip}>
        {orderTabs(tabs, drag.dragged?.order ?? order).map(({ id, name, pinned }, place) => (
          <Tab
            key={id}
            data-tab={id}
            data-tip={place < 9 ? withCombo(name, `Mod+${place + 1}`) : name}
            className={classes(!pinned && 'tab-preview', id === drag.dragged?.id && 'tab-lifted')}
            current={id === currentId}
            onOpen={() => onOpen(id)}
            onAuxClick={click => click.button === 1 && pinned && onUnpin(id)}
            action={
              pinned ? (
                <Button icon="close" size="small" label="Unpin" onClick={() => onUnpin(id)} />
              ) : (
                <Button icon="pin" size="small" label="Pin this project" onClick={() => onPin(id)} />
              )
            }
          >
            <TabName name={name} office={offices[id]} />
          </Tab>
        ))}
      </div>
      <NewTab {...props} />
    </>
  )
}

/**
 * Shared by both views, so that a project looks the same in either.
 */
const TabName = ({ name, office }: { readonly name: string; readonly office: OfficeState | undefined }) => (
  <>
    <ProjectBadge name={name} />
    <span className="clip">{name}</span>
    <WorkingMark office={office} />
  </>
)

/** The way to a project without a tab, or to a new one. */
const NewTab = (props: TabBarProps) => {
  const { openMenuSignal, onPin, onOpen } = props
  const button = useRef<HTMLButtonElement>(null)
  const [open, setOpen] = useState(false)
  // Starts at the number present on mounting, so a signal from before, such as one given while the
  // other view was showing, doesn't open the list late.
  const [heard, setHeard] = useState(openMenuSignal)
  // Sets state while rendering, which React allows if the condition then turns false; setHeard
  // sees to that, and without it the rendering would loop. From 0 to 1 opens the list, from 1 to 2
  // opens it again after it was closed, and going back to 0 is only noted.
  if (heard !== openMenuSignal) {
    setHeard(openMenuSignal)
    if (openMenuSignal) setOpen(true)
  }
  // Closes the list, then pins a project that isn't pinned yet before opening it, so that it gets
  // a lasting tab. One that is pinned already is just opened.
  const pick = (project: Project): void => {
    setOpen(false)
    if (!project.pinned) onPin(project.id)
    onOpen(project.id)
  }
  return (
    <>
      <Button
        ref={button}
        icon="plus"
        label="New tab"
        tip={withCombo('New tab', useCombos().get('newTab'))}
        aria-haspopup="dialog"
        aria-expanded={open}
        onClick={() => setOpen(!open)}
      />
      {open && (
        <NewTabMenu
          anchor={button}
          projects={props.projects}
          offices={props.offices}
          onClose={() => setOpen(false)}
          onPick={pick}
          onNewProject={() => {
            // The list closes first, so it doesn't stay open behind whatever the caller shows for
            // a new project.
            setOpen(false)
            props.onNewProject()
          }}
        />
      )}
    </>
  )
}
