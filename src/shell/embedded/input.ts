/** Passes what the person does over a page's picture on to the page. */
import type { Protocol } from 'devtools-protocol'
import type { Session } from '../devtools'
import type { HeldKeys, PageInput } from '../../shared/channels/embeddedPages'

/**
 * Turns each input into one DevTools command and waits for the browser's reply to it. Nothing is
 * remembered between calls, so held keys and pressed buttons come with each mouse, wheel and key
 * input, and the order is the caller's. A paste is excluded because the hidden browser's clipboard
 * must be filled first: `EmbeddedPage` does that, then sends the presses of `PASTE` through here
 * like typed keys.
 */
export type DirectInput = Exclude<PageInput, { readonly type: 'paste' }>

/** `scale` is how much larger the picture is than the page: places count on the picture. */
export const sendInput = async (session: Session, input: DirectInput, scale: number): Promise<void> => {
  switch (input.type) {
    case 'mouse': {
      const { action, x, y, button, buttons, clicks, held } = input
      // A move reports a button that is held, so that a drag stays a drag: `buttons` 2 gives
      // 'right'. A press or release looks up `button` instead, and a number outside the list gives
      // 'none'. At scale 1.5, x 100 becomes 150.
      await session.send('Input.dispatchMouseEvent', {
        type: MOUSE_ACTIONS[action],
        x: x * scale,
        y: y * scale,
        button: action === 'move' ? firstPressed(buttons) : (BUTTONS[button] ?? 'none'),
        buttons,
        clickCount: clicks,
        modifiers: bitsOf(held),
      })
      return
    }
    case 'wheel': {
      const { x, y, deltaX, deltaY, held } = input
      // Only the place is scaled; the deltas go on as they came.
      await session.send('Input.dispatchMouseEvent', {
        type: 'mouseWheel',
        x: x * scale,
        y: y * scale,
        deltaX,
        deltaY,
        modifiers: bitsOf(held),
      })
      return
    }
    case 'key': {
      const { down, key, code, keyCode, location, repeat, text, held } = input
      // Only a press with text is a 'keyDown', which also types; an arrow key has none and goes as
      // 'rawKeyDown'. Editing commands go with the press alone, or the release would edit a second
      // time.
      await session.send('Input.dispatchKeyEvent', {
        type: down ? (text ? 'keyDown' : 'rawKeyDown') : 'keyUp',
        key,
        code,
        windowsVirtualKeyCode: keyCode,
        location,
        isKeypad: location === 3,
        autoRepeat: repeat,
        ...(text && { text }),
        modifiers: bitsOf(held),
        commands: down ? editingCommands(input) : [],
      })
      return
    }
    case 'compose': {
      const { text } = input
      // An equal start and end put the caret behind the composed text.
      await session.send('Input.imeSetComposition', {
        text,
        selectionStart: text.length,
        selectionEnd: text.length,
      })
      return
    }
    case 'insert':
      await session.send('Input.insertText', { text: input.text })
  }
}

/**
 * Must stand above `PASTE`, which reads it while the module loads.
 */
const IS_MAC = process.platform === 'darwin'

/** The keys that paste, pressed and released. */
export const PASTE: readonly DirectInput[] = [true, false].map(down => ({
  type: 'key',
  down,
  key: 'v',
  code: 'KeyV',
  keyCode: 86,
  location: 0,
  repeat: false,
  held: { alt: false, ctrl: !IS_MAC, meta: IS_MAC, shift: false },
}))

const MOUSE_ACTIONS = { press: 'mousePressed', release: 'mouseReleased', move: 'mouseMoved' } as const

const BUTTONS: readonly Protocol.Input.MouseButton[] = ['left', 'middle', 'right', 'back', 'forward']

/** The bits of the buttons that are down stand in another order than the buttons' numbers. */
const firstPressed = (buttons: number): Protocol.Input.MouseButton =>
  buttons & 1 ? 'left' : buttons & 2 ? 'right' : buttons & 4 ? 'middle' : 'none'

/**
 * Ctrl with Shift gives 2 + 8 = 10.
 */
const bitsOf = ({ alt, ctrl, meta, shift }: HeldKeys): number =>
  Number(alt) + Number(ctrl) * 2 + Number(meta) * 4 + Number(shift) * 8

/**
 * On macOS the system, not the page's engine, turns keys into editing, and keys that are sent this way don't pass
 * the system. Elsewhere there is nothing to add.
 */
const editingCommands = ({ key, held }: Extract<PageInput, { type: 'key' }>): string[] => {
  if (!IS_MAC || held.ctrl) return []
  // Shift is left out here and applied below: Alt+Shift+ArrowLeft finds 'alt+arrowleft' and
  // becomes 'moveWordLeftAndModifySelection', while Shift+Backspace stays 'deleteBackward'. Lower
  // case lets Cmd+Shift+Z find 'meta+z', which turns into 'redo'.
  const press = [held.alt && 'alt', held.meta && 'meta', key.toLowerCase()].filter(Boolean).join('+')
  const command = MAC_COMMANDS[press]
  if (!command) return []
  if (!held.shift) return [command]
  if (command === 'undo') return ['redo']
  return [command.startsWith('move') ? `${command}AndModifySelection` : command]
}

/**
 * Keys must be lower case with 'alt' before 'meta', as `editingCommands` builds them. Any command
 * that starts with 'move' needs a selecting twin, since Shift adds the ending.
 */
const MAC_COMMANDS: Readonly<Record<string, string>> = {
  arrowleft: 'moveLeft',
  arrowright: 'moveRight',
  arrowup: 'moveUp',
  arrowdown: 'moveDown',
  backspace: 'deleteBackward',
  delete: 'deleteForward',
  home: 'scrollToBeginningOfDocument',
  end: 'scrollToEndOfDocument',
  pageup: 'scrollPageUp',
  pagedown: 'scrollPageDown',
  'alt+arrowleft': 'moveWordLeft',
  'alt+arrowright': 'moveWordRight',
  'alt+arrowup': 'moveToBeginningOfParagraph',
  'alt+arrowdown': 'moveToEndOfParagraph',
  'alt+backspace': 'deleteWordBackward',
  'alt+delete': 'deleteWordForward',
  'meta+arrowleft': 'moveToLeftEndOfLine',
  'meta+arrowright': 'moveToRightEndOfLine',
  'meta+arrowup': 'moveToBeginningOfDocument',
  'meta+arrowdown': 'moveToEndOfDocument',
  'meta+backspace': 'deleteToBeginningOfLine',
  'meta+a': 'selectAll',
  'meta+c': 'copy',
  'meta+x': 'cut',
  'meta+v': 'paste',
  'meta+z': 'undo',
}
