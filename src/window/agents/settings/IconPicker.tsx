/*
 * Previews an agent's icon and colour and offers choices for both. It keeps no choice of its own:
 * each pick goes to the dialog's draft through onEdit and comes back in `file`. The one state held
 * here is the text of the emoji field, since that can differ from the icon in use.
 */
import { useState } from 'react'
import type { AgentFile } from '../../../shared/channels/agents'
import { AvatarShape } from '../../ui/signs/AvatarShape'
import { firstLetter } from '../../ui/signs/firstLetter'
import { AGENT_ICONS, AgentIcon, AVATAR_COLORS } from '../agentIcons'
import type { AgentEdit } from './AgentSettingsDialog'

type IconPickerProps = { readonly file: AgentFile; readonly onEdit: AgentEdit }

/**
 * A swatch carries no text, so these names serve as its tooltip and its spoken label.
 */
const COLOR_NAMES: Readonly<Record<(typeof AVATAR_COLORS)[number], string>> = {
  '#7c6cf0': 'Violet',
  '#e05d8f': 'Pink',
  '#3f9f6e': 'Green',
  '#4f8cf0': 'Blue',
  '#c9a227': 'Gold',
  '#c2557a': 'Raspberry',
  '#2fa3a3': 'Teal',
  '#8a6d5a': 'Brown',
  '#6b7280': 'Gray',
}

/**
 * Only fills the preview while the file has no colour. It is not written to the file, and no
 * swatch is checked then.
 */
const NO_COLOR = '#888888'
/**
 * Tells a built-in picture from an emoji, as both are stored in the same `icon` string.
 */
const PRESET = 'preset:'
/**
 * The input's limit counts UTF-16 units, not visible signs: one emoji of three people is 2 + 1 + 2
 * + 1 + 2 = 8 with its joiners.
 */
const LONGEST_EMOJI = 8

/** The agent's look: a picture, an emoji or the first letter of its name, on a colour. */
export const IconPicker = ({ file, onEdit }: IconPickerProps) => {
  const { name, icon, color } = file
  // Read once at mounting. Picking a picture later leaves the typed emoji in its field, where
  // data-chosen turns false.
  const [emoji, setEmoji] = useState(icon && !icon.startsWith(PRESET) ? icon : '')
  const letter = firstLetter(name).toUpperCase()
  // The first letter is stored as no icon at all, so its value is undefined and its radio is
  // checked when the file has none.
  const choices = [
    { label: 'First letter', value: undefined, face: letter },
    ...AGENT_ICONS.map(({ id, label }) => {
      const value = `${PRESET}${id}`
      return { label, value, face: <AgentIcon icon={value} size={28} /> }
    }),
  ]
  // Blank text changes the field but not the icon, so the old icon stays while the person replaces
  // one emoji with another. Going back to none is done with the first choice.
  const type = (text: string): void => {
    setEmoji(text)
    if (text.trim()) onEdit({ icon: text.trim() })
  }
  return (
    <div className="icon-picker">
      <AvatarShape size={52} color={color ?? NO_COLOR} ink="#fff">
        {icon ? <AgentIcon icon={icon} size={52} /> : letter}
      </AvatarShape>
      <div>
        <div className="icon-choices" role="radiogroup" aria-label="Icon">
          {choices.map(({ label, value, face }) => (
            <label key={label} className="icon-choice" data-tip={label}>
              <input
                type="radio"
                name="agent-icon"
                className="spoken"
                aria-label={label}
                checked={icon === value}
                onChange={() => onEdit({ icon: value })}
              />
              {face}
            </label>
          ))}
          <input
            className="text-field icon-emoji"
            aria-label="Emoji"
            data-tip="Or type an emoji"
            data-chosen={Boolean(icon) && icon === emoji.trim()}
            placeholder="😀"
            maxLength={LONGEST_EMOJI}
            value={emoji}
            onChange={event => type(event.target.value)}
          />
        </div>
        <div className="icon-choices" role="radiogroup" aria-label="Color">
          {AVATAR_COLORS.map(choice => (
            <label
              key={choice}
              className="color-choice"
              style={{ background: choice }}
              data-tip={COLOR_NAMES[choice]}
            >
              <input
                type="radio"
                name="agent-color"
                className="spoken"
                aria-label={COLOR_NAMES[choice]}
                checked={choice === color}
                onChange={() => onEdit({ color: choice })}
              />
            </label>
          ))}
        </div>
      </div>
    </div>
  )
}
