/*
 * Lists the projects that match what is typed and lets one be picked by keyboard or pointer. Focus
 * stays in the search field, so the lit row is only a number in state: arrow keys and pointer
 * movement both change it, and aria-activedescendant tells screen readers which row it means. That
 * number counts within the filtered list, which is why typing sets it back. Picking a project or
 * asking for a new one is only reported, and the caller closes the menu.
 */
import type { KeyboardEvent, RefObject } from 'react'
import { useEffect, useId, useRef, useState } from 'react'
import type { Project } from '../../shared/app/projects'
import type { AppState } from '../app/state/officeState'
import { Button } from '../ui/buttons/Button'
import { classes } from '../ui/classes'
import { tildify } from '../ui/format'
import { Popover } from '../ui/overlays/Popover'
import { SearchField } from '../ui/fields/TextField'
import { ProjectBadge } from './ProjectBadge'
import { WorkingMark } from './WorkingMark'
import './NewTabMenu.css'

type NewTabMenuProps = {
  readonly anchor: RefObject<HTMLElement | null>
  readonly projects: readonly Project[]
  /**
   * Looked up by project id, to show beside a project whether work goes on in it.
   */
  readonly offices: AppState['offices']
  readonly onClose: () => void
  readonly onPick: (project: Project) => void
  readonly onNewProject: () => void
}

/** All projects, found by name or folder. The search field keeps the keyboard. */
export const NewTabMenu = ({ anchor, projects, offices, onClose, onPick, onNewProject }: NewTabMenuProps) => {
  const listId = useId()
  // Its children must be the options and nothing else, in the order of the found projects, because
  // the lit row is looked up by its place among them. The line for no matches therefore stands
  // outside.
  const list = useRef<HTMLDivElement>(null)
  const [query, setQuery] = useState('')
  const [lit, setLit] = useState(0)
  const found = projects.filter(project => matches(project, query))
  // Builds the id that a row carries and that the search field points to, so the two can't drift
  // apart. The prefix keeps it unique on the page.
  const optionId = (place: number): string => `${listId}-${place}`
  // The browser scrolls by itself only for real focus, which the rows never get from the arrow
  // keys. With "nearest", a row that is already in sight doesn't move the list.
  useEffect(() => {
    list.current?.children[lit]?.scrollIntoView({ block: 'nearest' })
  }, [lit])

  const pressKey = (press: KeyboardEvent): void => {
    // Undefined when nothing matches; Enter then falls through to the plain return and picks
    // nothing.
    const picked = found[lit]
    // While an input method composes a character, Enter and the arrows belong to it, so that
    // confirming a word doesn't open a project.
    if (press.nativeEvent.isComposing) return
    if (press.key === 'ArrowDown') setLit(Math.min(lit + 1, found.length - 1))
    else if (press.key === 'ArrowUp') setLit(Math.max(lit - 1, 0))
    else if (press.key === 'Enter' && picked) onPick(picked)
    else return
    // Reached only for keys that were used here. It keeps the arrows from moving the text cursor
    // in the field; other keys have returned before and type as usual.
    press.preventDefault()
  }
  // oxlint-disable jsx-a11y/prefer-tag-over-role -- a select would take the focus from the field
  return (
    <Popover anchor={anchor} className="new-tab" role="dialog" aria-label="Open a project" onClose={onClose}>
      <SearchField
        value={query}
        placeholder="Search projects"
        aria-label="Search projects"
        role="combobox"
        aria-expanded
        aria-controls={listId}
        aria-activedescendant={found.length ? optionId(lit) : undefined}
        data-autofocus
        onChange={text => {
          setQuery(text)
          // Another query gives another list, in which the old place may be a different project or
          // none at all. The first match is lit, so typing and pressing Enter opens it.
          setLit(0)
        }}
        onKeyDown={pressKey}
      />
      <div ref={list} id={listId} className="new-tab-list" role="listbox" aria-label="Projects">
        {found.map((project, place) => (
          <button
            key={project.id}
            type="button"
            id={optionId(place)}
            className={classes('new-tab-project', place === lit && 'new-tab-lit')}
            role="option"
            aria-selected={place === lit}
            tabIndex={-1}
            onPointerMove={() => setLit(place)}
            onClick={() => onPick(project)}
          >
            <ProjectBadge name={project.name} size={20} />
            <span className="new-tab-words">
              <span className="clip">{project.name}</span>
              <span className="clip muted small">{tildify(project.folder)}</span>
            </span>
            <WorkingMark office={offices[project.id]} />
            {project.pinned && <span className="muted small">open</span>}
          </button>
        ))}
      </div>
      {!found.length && <p className="new-tab-none">No projects match “{query}”.</p>}
      <Button kind="quiet" icon="plus" className="new-tab-add" onClick={onNewProject}>
        New project…
      </Button>
    </Popover>
  )
}

/**
 * Looks for the query anywhere in the name or the folder, whatever the case. " Shop " is sought as
 * "shop" and finds a project in "/work/shop-site" even if its name is different.
 */
const matches = ({ name, folder }: Project, query: string): boolean => {
  // A blank query becomes an empty string, which every string includes, so the whole list shows
  // before anything is typed.
  const sought = query.trim().toLowerCase()
  return name.toLowerCase().includes(sought) || folder.toLowerCase().includes(sought)
}
