/*
 * Sets how the work between an agent's replies is shown: step by step or as a progress wheel, with
 * a further toggle for raw steps inside DevOnly. It holds no state, so what it shows follows from
 * the settings passed in, and each edit goes out through change.
 */
import { DevOnly } from '../../app/view'
import { Choice } from '../../ui/fields/Choice'
import { PrefGroup } from '../../ui/fields/PrefGroup'
import { Toggle } from '../../ui/fields/Toggle'
import { ToolPreview } from '../appearance/previews'
import type { SettingsEdits } from './useSettingsEdits'

/**
 * Each edit passes on a full copy of chat with one field replaced, so picking "spinner" leaves
 * rawSteps as it was. rawSteps may be unset, which the toggle shows as off.
 */
export const ChatSettings = ({ settings: { chat }, change }: SettingsEdits) => (
  <PrefGroup title="Tool activity" hint="Replies always show. This is about the work in between.">
    <Choice
      name="toolDisplay"
      label="Tool activity"
      min={200}
      value={chat.toolDisplay}
      options={[
        {
          value: 'detailed',
          label: 'Show each step',
          hint: 'One plain line per step, live',
          preview: <ToolPreview mode="detailed" />,
        },
        {
          value: 'spinner',
          label: 'Just a progress wheel',
          hint: 'Hide the steps',
          preview: <ToolPreview mode="spinner" />,
        },
      ]}
      onChange={toolDisplay => change({ chat: { ...chat, toolDisplay } })}
    />
    <DevOnly feature="logs">
      <Toggle
        label="Raw steps"
        hint="Each step opens to the raw command or tool input, and its output."
        checked={Boolean(chat.rawSteps)}
        onChange={rawSteps => change({ chat: { ...chat, rawSteps } })}
      />
    </DevOnly>
  </PrefGroup>
)
