/** Which key press is which shortcut, and which combinations are in force. */
import { type Combo, comboText, forPlatform, KEY_ACTIONS, type KeyAction } from '../../shared/app/keyActions'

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
const keyName = ({ code }: Pick<KeyboardEvent, 'code'>): string | undefined =>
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

/**
 * Whether a press leads to another pane or tab. What takes nearly every key for itself, such as a web page, leaves
 * these to the window, or nobody could leave it by the keyboard.
 */
export const leadsAway = (press: KeyPress, own?: Readonly<Record<string, string>>): boolean => {
  const combo = comboOf(press)
  const inForce = bindings(own)
  return KEY_ACTIONS.some(
    ({ id, group }) =>
      (group === 'Panels' || id === 'nextTab' || id === 'prevTab') && inForce.get(id) === combo,
  )
}

/** Whether a combination may be bound: never one that types. */
export const usable = (combo: Combo): boolean => /^(?:(?:Mod|Ctrl|Alt)\+|F\d)/.test(combo)

/** A tooltip with its shortcut, such as "Board (⌘⇧B)". */
export const withCombo = (label: string, combo?: Combo, mac = IS_MAC): string =>
  combo ? `${label} (${comboText(combo, mac)})` : label
