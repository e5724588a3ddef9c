/*
 * Draws three radio buttons for the pop-up's mode and, beside the third, a number field for its
 * seconds. Mode and seconds come from the settings and go back through change, while the text
 * being typed lives here until the field loses focus. A click in the field or Enter picks the fade
 * mode, and leaving the field stores the seconds.
 */
import { useId, useState } from 'react'
import type { Settings } from '../../../shared/app/settings'
import { POPUP_SECONDS } from '../../../shared/app/settings'
import type { SettingsEdits } from '../app/useSettingsEdits'

const NAME = 'Pop-up when an agent needs you'

/** Whether the note about an agent that needs the person shows, and for how long. */
export const PopupChoice = ({ settings, change }: SettingsEdits) => {
  const { attentionPopup = 'stay', attentionPopupSeconds: stored = POPUP_SECONDS.default } = settings
  const fade = useId()
  // Kept as text, so that an empty or half-typed field can stand until it is left.
  const [typed, setTyped] = useState(String(stored))
  const pick = (mode: NonNullable<Settings['attentionPopup']>) => ({
    type: 'radio',
    name: 'attentionPopup',
    className: 'spoken',
    checked: mode === attentionPopup,
    onChange: () => change({ attentionPopup: mode }),
  })
  // Sends nothing when fade is picked already, so further clicks in the field cause no edits.
  const chooseFade = (): void => {
    if (attentionPopup !== 'fade') change({ attentionPopup: 'fade' })
  }
  const storeSeconds = (): void => {
    if (typed === String(stored)) return // the keyboard only passed through the field
    // Text that gives no usable number falls back to the stored seconds, and the next line puts
    // them back in the field.
    const seconds = secondsOf(typed) ?? stored
    setTyped(String(seconds))
    change({ attentionPopup: 'fade', attentionPopupSeconds: seconds })
  }
  return (
    <div className="segments" role="radiogroup" aria-label={NAME}>
      <label className="segment">
        <input {...pick('off')} />
        No pop-up
      </label>
      <label className="segment">
        <input {...pick('stay')} />
        Stay on your screen
      </label>
      {/* The field stands beside the radio button: it couldn't be reached within it. */}
      <span className="segment popup-fade">
        <label>
          <input {...pick('fade')} id={fade} />
          Fade after
        </label>
        <input
          type="number"
          className="text-field num"
          aria-label="Seconds before the pop-up fades"
          min={POPUP_SECONDS.min}
          max={POPUP_SECONDS.max}
          value={typed}
          onChange={event => setTyped(event.target.value)}
          onClick={chooseFade}
          onBlur={storeSeconds}
          onKeyDown={press => {
            if (press.key !== 'Enter') return
            // Enter on an unchanged number has to pick the mode here, because storeSeconds returns
            // early then. The blur after it stores a changed number.
            chooseFade()
            press.currentTarget.blur()
          }}
        />
        <label htmlFor={fade}>s</label>
      </span>
    </div>
  )
}

/** Whole seconds within the bounds; nothing for what is no such number. */
const secondsOf = (typed: string): number | undefined => {
  // Rounds first: 2.6 becomes 3 before the bounds apply, while 0.4 becomes 0 and is refused. An
  // empty field also gives 0, and letters give NaN, which fails the comparison below.
  const seconds = Math.round(Number(typed))
  return seconds > 0 ? Math.min(Math.max(seconds, POPUP_SECONDS.min), POPUP_SECONDS.max) : undefined
}
