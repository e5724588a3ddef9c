/*
 * Shows the fields for text and for picking from a list, at rest and in fixed states such as
 * hover, focus, disabled and with a problem. Fields that share a piece of state mirror each other,
 * so typing in one shows in the next.
 */
import { useState } from 'react'
import { Select } from '../ui/fields/Select'
import { SearchField, TextArea, TextField } from '../ui/fields/TextField'
import { TitleField } from '../ui/fields/TitleField'

/**
 * The values here also make the type of the `sprint` state. The disabled option is part of that
 * type, so code may still set it.
 */
const SPRINTS = [
  { value: 'spring', label: 'Open the spring schedule' },
  { value: 'summer', label: 'Plan the summer retreat' },
  { value: 'autumn', label: 'Autumn prices', disabled: true },
] as const

const PEOPLE = [
  { value: 'all', label: 'Everyone' },
  { value: 'me', label: 'Me' },
] as const

export const Fields = () => {
  // Read by "Title", "Focus" and the `TitleField`. The fields with a fixed `value` have the same
  // setter, so a change reported by "Hover" goes to those three, and its own `value` stays empty.
  const [title, setTitle] = useState('Waitlist for full classes')
  // Starts empty, so that the placeholder can be seen.
  const [search, setSearch] = useState('')
  // Indexing the tuple's type with `number` gives the union of its values. Three selects read
  // this, the disabled one too: pick `summer` in the first and all three get it.
  const [sprint, setSprint] = useState<(typeof SPRINTS)[number]['value']>('spring')
  const [person, setPerson] = useState<(typeof PEOPLE)[number]['value']>('all')
  const [text, setText] = useState(
    'People join a waitlist when a class is full, and hear within a minute when a place opens.',
  )
  return (
    <div className="sheet-columns">
      <TextField label="Title" value={title} onChange={setTitle} hint="As it stands on the board." />
      <TextField
        label="Hover"
        value=""
        placeholder="What needs doing?"
        onChange={setTitle}
        data-state="hover"
      />
      <TextField label="Focus" value={title} onChange={setTitle} data-state="focus-visible" />
      <TextField label="Disabled" value="Set by your team" onChange={setTitle} disabled />
      <TextField
        label="With a problem"
        value="0"
        onChange={setTitle}
        problem="Use a number above 0, or leave it empty."
      />
      <SearchField label="Search" value={search} placeholder="Search projects" onChange={setSearch} />
      <Select label="Sprint" value={sprint} options={SPRINTS} onChange={setSprint} />
      <Select
        label="Focus"
        value={sprint}
        options={SPRINTS}
        onChange={setSprint}
        data-state="focus-visible"
      />
      <Select label="Disabled" value={sprint} options={SPRINTS} onChange={setSprint} disabled />
      <TextArea label="Description" value={text} onChange={setText} />
      <TitleField value={title} onChange={setTitle} />
      <Select quiet aria-label="Who" value={person} options={PEOPLE} onChange={setPerson} />
    </div>
  )
}
