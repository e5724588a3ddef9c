/** Which files and diffs are open in each project's editor, for as long as the window lives. */
import { windowMap } from '../../app/state/windowMap'
import { normalize } from '../files/fileRef'

export type EditorTab = {
  /** A file's path from the project's folder, or what `diffKey` gives. */
  readonly path: string
  /** The line that was asked for last. */
  readonly line?: number
  /** Where a renamed file was before, for its diff. */
  readonly from?: string
  /** A higher number each time the tab is asked for: the editor reads the file again, and goes to the line. */
  readonly nonce: number
}

type OpenTabs = {
  /** In the order in which they were first opened. */
  readonly tabs: readonly EditorTab[]
  /** The path of the tab on top. */
  readonly active?: string
}

const openIn = windowMap<OpenTabs>({ tabs: [] })
let nonces = 0

export const isOpenTab = (projectId: string, path: string): boolean =>
  openIn.get(projectId).tabs.some(tab => tab.path === path)

/** Makes a file the tab on top. One that is open already keeps its place. */
export const openInEditor = (projectId: string, file: string, line?: number): void =>
  show(projectId, { path: normalize(file), ...(line !== undefined && { line }) })

/** Makes a changed file's diff the tab on top. Git lists such files by their path from the repository's top. */
export const openDiffInEditor = (projectId: string, file: string, staged: boolean, from?: string): void =>
  show(projectId, { path: diffKey(file, staged), ...(from && { from }) })

const show = (projectId: string, asked: Omit<EditorTab, 'nonce'>): void => {
  nonces += 1
  const tab = { ...asked, nonce: nonces }
  const isOpen = isOpenTab(projectId, tab.path)
  openIn.change(projectId, ({ tabs }) => ({
    tabs: isOpen ? tabs.map(open => (open.path === tab.path ? tab : open)) : [...tabs, tab],
    active: tab.path,
  }))
}

/** Puts a tab before the others, which nobody has asked for. It shows only while there are none. */
export const addTab = (projectId: string, path: string): void => {
  if (isOpenTab(projectId, path)) return
  openIn.change(projectId, ({ tabs, active = path }) => ({ tabs: [{ path, nonce: 0 }, ...tabs], active }))
}

/** Shows a tab that is open. */
export const activate = (projectId: string, path: string): void => {
  if (isOpenTab(projectId, path)) openIn.change(projectId, ({ tabs }) => ({ tabs, active: path }))
}

/** Closes a tab. In its place shows its neighbour on the right, or else the one on the left. */
export const closeTab = (projectId: string, path: string): void => {
  if (!isOpenTab(projectId, path)) return
  openIn.change(projectId, open => {
    const at = open.tabs.findIndex(tab => tab.path === path)
    const tabs = open.tabs.filter(tab => tab.path !== path)
    const active = open.active === path ? (tabs[at] ?? tabs[at - 1])?.path : open.active
    return { tabs, ...(active !== undefined && { active }) }
  })
  for (const tell of closeWatchers) tell(projectId, path)
}

type OnClosed = (projectId: string, path: string) => void
const closeWatchers = new Set<OnClosed>()

/** Calls back on every tab that closes, for as long as the window lives: what it left behind can go. */
export const onTabClosed = (closed: OnClosed): void => void closeWatchers.add(closed)

/** The project's tabs, kept current. */
export const useTabs = (projectId: string): OpenTabs => openIn.useValue(projectId)

// Diffs

const DIFF_PREFIX = /^diff:(working|staged):/

/** The tab of a file's changes: those that aren't staged, or those that are. */
export const diffKey = (path: string, staged: boolean): string =>
  `diff:${staged ? 'staged' : 'working'}:${normalize(path)}`

/** What a diff's tab shows; nothing for a file's own tab. */
export const parseDiffKey = (
  key: string,
): { readonly path: string; readonly staged: boolean } | undefined => {
  const [prefix, side] = DIFF_PREFIX.exec(key) ?? []
  return prefix === undefined ? undefined : { path: key.slice(prefix.length), staged: side === 'staged' }
}
