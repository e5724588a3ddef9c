/** The window's keyboard shortcuts. */
import { useEffect, useEffectEvent } from 'react'
import { flushSync } from 'react-dom'
import type { KeyAction } from '../../shared/app/keyActions'
import { assertNever } from '../../shared/basics/assertNever'
import { tabAfterClosing, tabOn, tabProjects } from '../projects/tabOrder'
import { bindings, comboOf } from '../settings/keys'
import { useSettings } from '../settings/useSettings'
import { api } from './state/api'
import { raise } from './appEvents'
import { whenLeft } from './places/leaveGuard'
import type { PaneId } from './places/panes'
import type { Place } from './places/places'
import { hasScreen } from './places/screens'
import type { Frame } from './useFrame'
import { focusComposer, focusPage } from './places/useOpeners'

/**
 * What the hook is handed by the window: the current frame, the tab order and two callbacks for
 * things the frame doesn't do itself.
 */
type KeysOf = {
  readonly frame: Frame
  /** The order of the project tabs. */
  readonly order: readonly string[]
  readonly onNewTab: () => void
  readonly onToggleSidebar: () => void
}

export const useKeyActions = ({ frame, order, onNewTab, onToggleSidebar }: KeysOf): void => {
  const { project, view, state, openProject, openDialogs } = frame
  const settings = useSettings()
  // Closing, stepping and Mod+digit all read this one list, so they agree on which tab comes next.
  const tabs = tabProjects(state.projects, project?.id, order)

  // Tries the innermost thing first: an editor that holds the focus, then an open modal dialog,
  // which swallows the press, then the project's tab. With none of them it gives false, and the
  // press is left to the browser.
  const closeTab = (): boolean => {
    if (document.activeElement?.closest('.ed')) raise('app:editor-close')
    else if (isDialogOpen()) return true
    else if (project) {
      // The unpinning and the move belong together in the callback: neither happens until whenLeft
      // runs it. The press counts as used either way.
      whenLeft(() => {
        void api.setPinned(project.id, false)
        frame.noteMove()
        // The neighbour is worked out from the list as it was with this project still in it.
        // Without a neighbour, null is followed.
        frame.followTo(tabAfterClosing(tabs, project.id)?.id ?? null)
      })
    } else return false
    return true
  }
  const step = (steps: 1 | -1): void => {
    // With no tab to step to, nothing opens, yet run still reports the press as used.
    const next = tabOn(tabs, project?.id, steps)
    if (next) openProject(next.id)
  }
  // A dialog goes with the place or pane that it was opened from, and the keyboard goes along to the place.
  const showPlace = (place: Place, then: () => void = focusPage): boolean => {
    // The team place also needs a team chat. A refusal returns false before anything moves, so the
    // browser keeps the key.
    if (!project || !hasScreen(view, place) || (place === 'team' && !frame.hasTeamChat)) return false
    whenLeft(() => {
      // React has to put the new place into the page before then() runs, or the focus would be
      // looked for in the old one.
      flushSync(() => frame.openPlace(place))
      then()
    })
    return true
  }
  const togglePane = (pane: PaneId): boolean => {
    if (!project) return false
    whenLeft(() => frame.setPane(pane, !frame.open.includes(pane)))
    return true
  }
  /** Opens a dialog on the open project. */
  const openOnProject = (dialog: 'quickOpen' | 'search' | 'commandLog'): boolean => {
    if (!project) return false
    openDialogs({ [dialog]: true })
    return true
  }

  /** Gives whether the press was used. */
  const run = (action: KeyAction): boolean => {
    switch (action) {
      case 'newTab':
        // Outside an open dialog nothing can be pressed, and the list would be there.
        if (!isDialogOpen()) onNewTab()
        return true
      case 'closeTab':
        return closeTab()
      case 'nextTab':
        step(1)
        return true
      case 'prevTab':
        step(-1)
        return true
      case 'home':
        openProject(null)
        return true
      case 'toggleSidebar':
        onToggleSidebar()
        return true
      case 'settings':
        // A dialog under it would wait for edits that are out of sight.
        if (!frame.dialogs.settings) whenLeft(() => frame.openSettings())
        return true
      case 'quickOpen':
        return openOnProject('quickOpen')
      case 'searchFiles':
        return openOnProject('search')
      case 'commandLog':
        return openOnProject('commandLog')
      case 'focusComposer':
        // The timeout moves the focus to a later task, after this key press has been dealt with.
        return showPlace('chat', () => setTimeout(focusComposer))
      case 'viewChat':
        return showPlace('chat', () => frame.talkToLead())
      case 'viewBoard':
        return showPlace('board')
      case 'viewNotes':
        return showPlace('notes')
      case 'viewTeam':
        return showPlace('team')
      case 'viewAutopilot':
        return showPlace('autopilot')
      case 'viewAgents':
        // Outside the developer view this gives false without asking showPlace, so the key isn't
        // taken.
        return view === 'developer' && showPlace('agents')
      case 'viewDocs':
        return view === 'developer' && showPlace('docs')
      case 'viewChangelog':
        return view === 'developer' && showPlace('changelog')
      case 'paneOverview':
        return togglePane('overview')
      case 'paneTasks':
        return togglePane('tasks')
      case 'paneChanges':
        return togglePane('changes')
      case 'paneEditor':
        return togglePane('editor')
      case 'paneBrowser':
        return togglePane('browser')
      case 'paneTerminal':
        return togglePane('terminal')
      default:
        return assertNever(action)
    }
  }

  // An effect event reads the tabs, settings and frame of the latest render, although the listener
  // below is added only once.
  const press = useEffectEvent((event: KeyboardEvent) => {
    // A press that another handler has already prevented is ignored.
    const combo = event.defaultPrevented ? undefined : comboOf(event)
    if (!combo) return
    // Mod+3 gives place '3' and opens tabs[2]. Digits 1 to 9 end here even where no such tab
    // exists, so a binding on them is not looked up; Mod+0 doesn't match and goes on to the
    // bindings.
    const [, place] = /^Mod\+([1-9])$/.exec(combo) ?? []
    if (place) {
      const tab = tabs[Number(place) - 1]
      if (tab) openProject(tab.id)
      if (tab) event.preventDefault()
      return
    }
    // The first action bound to the combination wins, and an unbound one leaves action undefined.
    const [action] = [...bindings(settings?.keys)].find(([, bound]) => bound === combo) ?? []
    // The browser needs this one as well: nothing else sets its zoom back.
    if (action && run(action) && combo !== 'Mod+0') event.preventDefault()
  })
  useEffect(() => {
    const heard = (event: KeyboardEvent): void => press(event)
    window.addEventListener('keydown', heard)
    return () => window.removeEventListener('keydown', heard)
  }, [])
}

/** What is behind a dialog can't be seen to change. */
const isDialogOpen = (): boolean => document.querySelector('dialog:modal') !== null
