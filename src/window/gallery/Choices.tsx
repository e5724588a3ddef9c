/*
 * Shows the controls for choosing: checkboxes, radios, switches, a segmented control, a choice
 * with hints and toggles. They are live, but run on just four pieces of state, so controls that
 * share one move together. The disabled ones have a fixed `checked` and stay as they are while the
 * others change.
 */
import { useState } from 'react'
import type { View } from '../../shared/app/view'
import { Checkbox } from '../ui/fields/Checkbox'
import { Choice } from '../ui/fields/Choice'
import { Radio } from '../ui/fields/Radio'
import { SegmentedControl } from '../ui/fields/SegmentedControl'
import { Switch } from '../ui/fields/Switch'
import { Toggle } from '../ui/fields/Toggle'

/**
 * `as const` keeps the values as the literals `simple` and `developer`, so that they fit `View`
 * and not just `string`. The labels differ from the values: `developer` is shown as "Advanced".
 */
const VIEWS = [
  { value: 'simple', label: 'Focused' },
  { value: 'developer', label: 'Advanced' },
] as const

const STEPS = [
  { value: 'each', label: 'Show each step', hint: 'One plain line per step, live' },
  { value: 'wheel', label: 'Just a progress wheel', hint: 'Hide the steps' },
  { value: 'none', label: 'Not here', hint: 'Only in a repository', disabled: true },
] as const

export const Choices = () => {
  // Shared by two checkboxes, both radios, two switches and the "Raw steps" toggle. The radios are
  // one boolean seen from two sides, so exactly one is checked: picking "Off" makes this false and
  // clears the other controls with it.
  const [on, setOn] = useState(true)
  // Shared by "Include costs", the first switch and "Chime". The labels "Off" and "On" tell how
  // the switches begin, not how they stand after a click.
  const [off, setOff] = useState(false)
  const [view, setView] = useState<View>('developer')
  // Held as any string, not as one of the values in `STEPS`, so the compiler wouldn't notice a
  // starting value that has no option.
  const [steps, setSteps] = useState<string>('each')
  return (
    <>
      <div className="sheet-row">
        <Checkbox checked={off} onChange={setOff}>
          Include costs
        </Checkbox>
        <Checkbox checked={on} onChange={setOn}>
          This sprint
        </Checkbox>
        <Checkbox checked={on} onChange={setOn} data-state="focus-visible">
          Focus
        </Checkbox>
        <Checkbox checked disabled onChange={setOn}>
          Disabled
        </Checkbox>
        <Radio name="alarm" checked={!on} onChange={() => setOn(false)}>
          Off
        </Radio>
        <Radio name="alarm" checked={on} onChange={() => setOn(true)}>
          On
        </Radio>
        <Switch label="Off" checked={off} onChange={setOff} />
        <Switch label="On" checked={on} onChange={setOn} />
        <Switch label="Focus" checked={on} onChange={setOn} data-state="focus-visible" />
        <Switch label="Disabled" checked={false} disabled onChange={setOn} />
        <SegmentedControl label="View" value={view} options={VIEWS} onChange={setView} />
      </div>
      <Choice
        name="steps"
        label="Tool activity"
        min={200}
        value={steps}
        options={STEPS}
        onChange={setSteps}
      />
      <div className="sheet-narrow">
        <Toggle
          label="Raw steps"
          hint="Each step opens to the raw command, and its output."
          checked={on}
          onChange={setOn}
        />
        <Toggle label="Chime" hint="When an agent needs you." checked={off} onChange={setOff} />
        <Toggle label="Badge" hint="This system shows none." checked={false} disabled onChange={setOff} />
      </div>
    </>
  )
}
