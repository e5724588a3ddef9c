/** The keyboard shortcuts: what they do, and how a combination is written down and read. */
import { ON_MAC } from './systemWords'
import { term, type View } from './view'

/**
 * "Mod" is Command on a Mac and Control elsewhere; "Ctrl" is a Mac's own Control key. Modifiers come in the order
 * Mod, Ctrl, Alt, Shift, and then one key by its place on the keyboard.
 */
export type Combo = string

export const KEY_GROUPS = ['Tabs', 'Project', 'Panels'] as const

type KeyActionRow = {
  readonly id: string
  readonly label: string
  readonly group: (typeof KEY_GROUPS)[number]
  readonly combo: Combo
}

/** In the order in which they are shown, and in which a key press is looked up. */
export const KEY_ACTIONS = [
  { id: 'newTab', label: 'New tab', group: 'Tabs', combo: 'Mod+T' },
  { id: 'closeTab', label: 'Close tab (or the open file)', group: 'Tabs', combo: 'Mod+W' },
  { id: 'nextTab', label: 'Next tab', group: 'Tabs', combo: 'Ctrl+Tab' },
  { id: 'prevTab', label: 'Previous tab', group: 'Tabs', combo: 'Ctrl+Shift+Tab' },
  { id: 'home', label: 'All businesses', group: 'Tabs', combo: 'Mod+0' },
  { id: 'toggleSidebar', label: 'Show or hide the sidebar', group: 'Project', combo: 'Mod+B' },
  { id: 'quickOpen', label: 'Open a file…', group: 'Project', combo: 'Mod+P' },
  { id: 'searchFiles', label: 'Search in files…', group: 'Project', combo: 'Mod+Shift+F' },
  { id: 'commandLog', label: 'Command log', group: 'Project', combo: 'Mod+Shift+L' },
  { id: 'focusComposer', label: 'Jump to the message box', group: 'Project', combo: 'Mod+L' },
  { id: 'viewChat', label: 'Lead chat', group: 'Project', combo: 'Mod+Shift+C' },
  { id: 'viewBoard', label: 'Board', group: 'Project', combo: 'Mod+Shift+B' },
  { id: 'viewNotes', label: 'Scratchpads', group: 'Project', combo: 'Mod+Shift+N' },
  { id: 'viewTeam', label: 'Team chat', group: 'Project', combo: 'Mod+Shift+M' },
  { id: 'viewAutopilot', label: 'Autopilot', group: 'Project', combo: 'Mod+Shift+A' },
  { id: 'viewAgents', label: 'Agents', group: 'Project', combo: 'Mod+Shift+G' },
  { id: 'viewDocs', label: 'Documents', group: 'Project', combo: 'Mod+Shift+D' },
  { id: 'viewChangelog', label: 'Changelog', group: 'Project', combo: 'Mod+Shift+H' },
  { id: 'settings', label: 'Settings', group: 'Project', combo: 'Mod+,' },
  { id: 'paneOverview', label: 'Overview', group: 'Panels', combo: 'Mod+Alt+1' },
  { id: 'paneTasks', label: 'Tasks', group: 'Panels', combo: 'Mod+Alt+2' },
  { id: 'paneChanges', label: 'Changes', group: 'Panels', combo: 'Mod+Alt+3' },
  { id: 'paneEditor', label: 'Editor', group: 'Panels', combo: 'Mod+Alt+4' },
  { id: 'paneBrowser', label: 'Browser', group: 'Panels', combo: 'Mod+Alt+5' },
  { id: 'paneTerminal', label: 'Terminal', group: 'Panels', combo: 'Mod+Alt+6' },
] as const satisfies readonly KeyActionRow[]

export type KeyAction = (typeof KEY_ACTIONS)[number]['id']

/** What an action is called in a view. */
export const actionLabel = ({ id, label }: (typeof KEY_ACTIONS)[number], view: View): string =>
  id === 'home' ? term(view, 'allProjects') : label

/** A combination as this system's keyboard gives it. */
export const forPlatform = (combo: Combo, mac = ON_MAC): Combo =>
  mac ? combo : combo.replace(/^Ctrl\+/, 'Mod+').replace(/^Mod\+Mod\+/, 'Mod+')

const GLYPHS: ReadonlyMap<string, string> = new Map([
  ['Mod', '⌘'],
  ['Ctrl', '⌃'],
  ['Alt', '⌥'],
  ['Shift', '⇧'],
  ['Tab', '⇥'],
  ['Enter', '↩'],
  ['Backspace', '⌫'],
  ['Up', '↑'],
  ['Down', '↓'],
  ['Left', '←'],
  ['Right', '→'],
])

/** How modifiers read where they aren't a Mac's. */
const WORDS: ReadonlyMap<string, string> = new Map([
  ['Mod', 'Ctrl'],
  ['Ctrl', 'Ctrl'],
  ['Alt', 'Alt'],
  ['Shift', 'Shift'],
])

/** What stands on each key of a combination. */
export const keyCaps = (combo: Combo, mac = ON_MAC): readonly string[] =>
  combo.split('+').map(part => (mac ? undefined : WORDS.get(part)) ?? GLYPHS.get(part) ?? part)

/** A combination in a line of text. */
export const comboText = (combo: Combo, mac = ON_MAC): string => keyCaps(combo, mac).join(mac ? '' : '+')

/** How an action's usual combination reads on this system's keyboard. */
export const usualKeys = (action: KeyAction): string =>
  comboText(forPlatform(KEY_ACTIONS.find(({ id }) => id === action)?.combo ?? ''))
