/*
 * Shows a radio button for each sound and marks the one in the settings. The work hangs on click
 * rather than change, since a browser sends no change event for a button that is checked already.
 */
import { SOUNDS } from '../../../shared/app/settings'
import { ON_MAC } from '../../../shared/app/systemWords'
import { api } from '../../app/state/api'
import { Icon } from '../../ui/signs/Icon'
import { PrefGroup } from '../../ui/fields/PrefGroup'
import type { SettingsEdits } from '../app/useSettingsEdits'

/** The sound of a chime. A click plays it, also when it is chosen already. */
export const SoundChoice = ({ settings, change }: SettingsEdits) => (
  <PrefGroup title="Sound" hint={ON_MAC ? 'Click one to hear it.' : 'Sounds play on macOS only.'}>
    <div className="sounds" role="radiogroup" aria-label="Sound">
      {SOUNDS.map(sound => (
        <label key={sound} className="sound">
          <input
            type="radio"
            name="sound"
            className="spoken"
            checked={sound === settings.sound}
            readOnly
            onClick={() => {
              // The test names its sound itself, so it needn't wait for this edit to reach the
              // settings.
              change({ sound })
              api.testSound(sound)
            }}
          />
          <Icon name="sound" />
          {sound}
        </label>
      ))}
    </div>
  </PrefGroup>
)
