/*
 * Lists the shortcuts by group and records a new combination for one of them at a time. A click
 * puts an action into recording, its button then sends key presses to record, and an accepted one
 * goes on to bind, which hands the complete new set to onChange. The set belongs to the parent,
 * and what is shown follows from the keys passed in; only the action being recorded and the note
 * are held here.
 */
import type { KeyboardEvent } from 'react'
import { useState } from 'react'
import type { Combo, KeyAction } from '../../../shared/app/keyActions'
import { actionLabel, comboText, KEY_ACTIONS, KEY_GROUPS, keyCaps } from '../../../shared/app/keyActions'
import { quoted } from '../../../shared/basics/words'
import { useView } from '../../app/view'
import { Button } from '../../ui/buttons/Button'
import { Chip } from '../../ui/signs/Chip'
import { Kbd } from '../../ui/signs/Kbd'
import { PrefGroup } from '../../ui/fields/PrefGroup'
import { ADVANCED_KEYS, bindings, comboOf, IS_MAC, usable } from '../keys'
import type { OwnKeys } from './rebind'
import { rebind } from './rebind'
import './KeyboardSettings.css'

type KeyboardSettingsProps = {
  readonly keys: OwnKeys
  readonly onChange: (keys: OwnKeys) => void
}

const TYPES = `Include ${IS_MAC ? '⌘, ⌃ or ⌥' : 'Ctrl or Alt'} so it doesn't get in the way of typing.`
/**
 * Reads "⌘1–9" on a Mac and "Ctrl+1–9" elsewhere.
 */
const TAKEN = `${comboText('Mod+1')}–9 are taken by tabs.`

/** Every shortcut. A click on one waits for the keys that it gets. */
export const KeyboardSettings = ({ keys, onChange }: KeyboardSettingsProps) => {
  const view = useView()
  const advanced = view === 'developer'
  // One value serves the whole list, so starting on another action ends the recording of the
  // first.
  const [recording, setRecording] = useState<KeyAction>()
  const [note, setNote] = useState<string>()
  const inForce = bindings(keys)

  // Without a combination the action gets its usual one back. A swap can change a second action's
  // entry, which is why the whole set is passed on. Where nothing was swapped, the note becomes
  // undefined and an earlier one goes.
  const bind = (action: KeyAction, combo?: Combo): void => {
    const { keys: next, swapped } = rebind(keys, action, combo)
    onChange(next)
    setNote(swapped && `Swapped with ${quoted(actionLabel(swapped, view))}.`)
    setRecording(undefined)
  }
  // The press is stopped before any check, so that even a refused one does nothing else in the
  // window. The order counts: Escape and a bare Backspace are commands here and must be caught
  // before they are read as combinations.
  const record = (press: KeyboardEvent, action: KeyAction): void => {
    press.preventDefault()
    press.stopPropagation()
    // Enter clicks a button on its way down, so while it is held its repeats would arrive here as
    // the first presses of the recording.
    if (press.repeat) return
    if (press.key === 'Escape') return setRecording(undefined)
    // With Mod, Ctrl or Alt held, Backspace is a key like others and can be bound.
    if (press.key === 'Backspace' && !press.metaKey && !press.ctrlKey && !press.altKey) return bind(action)
    const combo = comboOf(press)
    // A modifier alone gives no combination, so recording goes on until the key that belongs to it
    // comes.
    if (!combo) return
    // A refusal leaves recording on, and the next press is another try.
    if (!usable(combo)) return setNote(TYPES)
    // Mod+0 and Mod+Shift+1 don't match and can be bound.
    if (/^Mod\+[1-9]$/.test(combo)) return setNote(TAKEN)
    bind(action, combo)
  }

  // What the other view hides still counts in bindings and swaps, so the note can name an action
  // that isn't in the list.
  return (
    <>
      {KEY_GROUPS.filter(group => advanced || group !== 'Panels').map(group => (
        <PrefGroup
          key={group}
          title={group}
          aside={
            group === 'Tabs' &&
            KEY_ACTIONS.some(({ id }) => keys[id]) && (
              <Button
                size="small"
                onClick={() => {
                  onChange({})
                  setNote(undefined)
                }}
              >
                Reset all
              </Button>
            )
          }
        >
          <ul className="shortcuts">
            {group === 'Tabs' && (
              <li className="shortcut">
                <span>Go to tab 1–9</span>
                <span className="shortcut-range">
                  <Kbd keys={keyCaps('Mod+1')} />–<Kbd keys={['9']} />
                </span>
              </li>
            )}
            {KEY_ACTIONS.filter(
              action => action.group === group && (advanced || !ADVANCED_KEYS.has(action.id)),
            ).map(action => {
              const { id } = action
              return (
                <Shortcut
                  key={id}
                  label={actionLabel(action, view)}
                  combo={inForce.get(id) ?? ''}
                  custom={Boolean(keys[id])}
                  recording={recording === id}
                  onStart={() => {
                    setRecording(id)
                    setNote(undefined)
                  }}
                  onPress={press => record(press, id)}
                  onLeave={() => setRecording(undefined)}
                />
              )
            })}
          </ul>
        </PrefGroup>
      ))}
      <output className="shortcut-note">{note}</output>
      <p className="muted">
        In the editor: {comboText('Mod+S')} saves and Tab indents. In lists: ↑ ↓ move and ↩ opens.
      </p>
    </>
  )
}

type ShortcutProps = {
  readonly label: string
  readonly combo: Combo
  /** It isn't the usual combination. */
  readonly custom: boolean
  readonly recording: boolean
  readonly onStart: () => void
  readonly onPress: (press: KeyboardEvent) => void
  readonly onLeave: () => void
}

/**
 * The key handler is there only during recording; at other times Enter and Space click the button
 * as usual. Losing the focus ends recording, since presses would no longer arrive here.
 */
const Shortcut = ({ label, combo, custom, recording, onStart, onPress, onLeave }: ShortcutProps) => (
  <li className="shortcut">
    <span>
      {label}
      {custom && <Chip small>Custom</Chip>}
    </span>
    <button
      type="button"
      className="shortcut-keys"
      aria-pressed={recording}
      data-tip={recording ? 'Press the new shortcut. Esc cancels, ⌫ resets.' : 'Click to change'}
      onClick={onStart}
      // On the way down: the dialog around it would move the focus on Tab before the press comes up again.
      onKeyDownCapture={recording ? onPress : undefined}
      onBlur={recording ? onLeave : undefined}
    >
      <span className="spoken">{label}: </span>
      {recording ? 'Press keys…' : <Kbd keys={keyCaps(combo)} />}
    </button>
  </li>
)
