import { useState } from 'react'
import type { View } from '../../shared/app/view'
import { Checkbox } from '../ui/Checkbox'
import { ChoiceCard, ChoiceCards } from '../ui/ChoiceCard'
import { Radio } from '../ui/Radio'
import { SegmentedControl } from '../ui/SegmentedControl'
import { SettingRow } from '../ui/SettingRow'
import { Switch } from '../ui/Switch'

const VIEWS = [
  { value: 'simple', label: 'Focused' },
  { value: 'developer', label: 'Advanced' },
] as const

const STEPS = [
  { value: 'each', label: 'Show each step', hint: 'One plain line per step, live' },
  { value: 'wheel', label: 'Just a progress wheel', hint: 'Hide the steps' },
] as const

export const Choices = () => {
  const [on, setOn] = useState(true)
  const [off, setOff] = useState(false)
  const [view, setView] = useState<View>('developer')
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
      <ChoiceCards label="Tool activity" min={200}>
        {STEPS.map(({ value, label, hint }) => (
          <ChoiceCard
            key={value}
            name="steps"
            {...{ label, hint }}
            checked={steps === value}
            onChange={() => setSteps(value)}
          />
        ))}
        <ChoiceCard
          name="steps"
          label="Not here"
          hint="Only in a repository"
          disabled
          checked={false}
          onChange={() => {}}
        />
      </ChoiceCards>
      <div className="sheet-narrow">
        <SettingRow label="Raw steps" hint="Each step opens to the raw command, and its output.">
          <Switch checked={on} onChange={setOn} />
        </SettingRow>
        <SettingRow label="Chime" hint="When an agent needs you.">
          <Switch checked={off} onChange={setOff} />
        </SettingRow>
        <SettingRow label="Badge" hint="This system shows none.">
          <Switch checked={false} disabled onChange={setOff} />
        </SettingRow>
      </div>
    </>
  )
}
