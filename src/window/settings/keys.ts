/** The keyboard shortcuts: what they do, how a combination is written down, and which key press is which. */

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

/** Those that lead to what only the Advanced view has, beside the whole group of panels. */
export const ADVANCED_KEYS: ReadonlySet<KeyAction> = new Set<KeyAction>([
  'quickOpen',
  'searchFiles',
  'commandLog',
  'viewNotes',
  'viewAutopilot',
  'viewAgents',
  'viewDocs',
  'viewChangelog',
])

const onMac = (): boolean => {
  const { navigator } = globalThis
  return !navigator || (navigator.platform || navigator.userAgent).includes('Mac')
}

export const IS_MAC = onMac()

/** A key press as a combination; nothing for a modifier alone and for keys that can't be bound. */
export const comboOf = (press: KeyPress, mac = IS_MAC): Combo | undefined => {
  const key = keyName(press)
  if (key === undefined) return undefined
  const { metaKey, ctrlKey, altKey, shiftKey } = press
  const held = [
    (mac ? metaKey : ctrlKey) && 'Mod',
    mac && ctrlKey && 'Ctrl',
    altKey && 'Alt',
    shiftKey && 'Shift',
  ]
  return [...held.filter(Boolean), key].join('+')
}

type KeyPress = Pick<KeyboardEvent, 'code' | 'metaKey' | 'ctrlKey' | 'altKey' | 'shiftKey'>

/** The key by its place on the keyboard, whatever Shift or Option make of it. */
export const keyName = ({ code }: Pick<KeyboardEvent, 'code'>): string | undefined =>
  /^(?:Key([A-Z])|Digit(\d)|(F\d{1,2}))$/.exec(code)?.slice(1).find(Boolean) ?? NAMED_KEYS.get(code)

const NAMED_KEYS: ReadonlyMap<string, string> = new Map([
  ['BracketLeft', '['],
  ['BracketRight', ']'],
  ['Comma', ','],
  ['Period', '.'],
  ['Slash', '/'],
  ['Backslash', '\\'],
  ['Semicolon', ';'],
  ['Quote', "'"],
  ['Backquote', '`'],
  ['Minus', '-'],
  ['Equal', '='],
  ['Tab', 'Tab'],
  ['Enter', 'Enter'],
  ['Space', 'Space'],
  ['Backspace', 'Backspace'],
  ['ArrowUp', 'Up'],
  ['ArrowDown', 'Down'],
  ['ArrowLeft', 'Left'],
  ['ArrowRight', 'Right'],
])

/** A combination as this system's keyboard gives it. */
export const forPlatform = (combo: Combo, mac = IS_MAC): Combo =>
  mac ? combo : combo.replace(/^Ctrl\+/, 'Mod+').replace(/^Mod\+Mod\+/, 'Mod+')

/** The combination in force for each action: the person's own, or else the usual one. */
export const bindings = (
  own: Readonly<Record<string, string>> = {},
  mac = IS_MAC,
): ReadonlyMap<KeyAction, Combo> =>
  new Map(
    KEY_ACTIONS.map(({ id, combo }) => {
      const chosen = Object.hasOwn(own, id) ? own[id] : undefined
      return [id, forPlatform(chosen || combo, mac)]
    }),
  )

/** Whether a combination may be bound: never one that types. */
export const usable = (combo: Combo): boolean => /^(?:(?:Mod|Ctrl|Alt)\+|F\d)/.test(combo)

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
export const keyCaps = (combo: Combo, mac = IS_MAC): readonly string[] =>
  combo.split('+').map(part => (mac ? undefined : WORDS.get(part)) ?? GLYPHS.get(part) ?? part)

/** A combination in a line of text. */
export const comboText = (combo: Combo, mac = IS_MAC): string => keyCaps(combo, mac).join(mac ? '' : '+')

/** A tooltip with its shortcut, such as "Board (⌘⇧B)". */
export const withCombo = (label: string, combo?: Combo, mac = IS_MAC): string =>
  combo ? `${label} (${comboText(combo, mac)})` : label
