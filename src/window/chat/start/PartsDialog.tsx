import { useState } from 'react'
import { CATEGORIES, EXTRAS, PARTS } from '../../../shared/agents/projectParts'
import {
  type DetectedPart,
  evidence,
  type ProjectProfile,
  rosterFor,
} from '../../../shared/agents/projectProfile'
import { Button } from '../../ui/buttons/Button'
import { Checkbox } from '../../ui/fields/Checkbox'
import { Dialog } from '../../ui/overlays/Dialog'
import { Icon } from '../../ui/signs/Icon'
import './PartsDialog.css'
import './Starts.css'

export type PartsProps = {
  readonly profile: ProjectProfile
  readonly detected?: readonly DetectedPart[]
  readonly onChange: (profile: ProjectProfile) => void
}

/** More roles than these are a lot to begin with. */
const MANY = 6

/** The parts of a project, chosen by hand, beside the roster that follows from them. Every tick counts at once. */
export const PartsDialog = ({ onClose, ...picker }: PartsProps & { readonly onClose: () => void }) => {
  const roster = rosterFor(picker.profile)
  return (
    <Dialog
      title="What's in this project?"
      width={750}
      onClose={onClose}
      foot={
        <Button kind="primary" onClick={onClose}>
          Done
        </Button>
      }
    >
      <div className="parts-dialog">
        <PartsPicker {...picker} />
        <div className="parts-roster">
          <h3 className="num">Starting roster ({roster.length + 1})</h3>
          <ul>
            <li>Lead</li>
            {roster.map(({ name, role }) => (
              <li key={name} data-tip={role}>
                {name}
              </li>
            ))}
          </ul>
          {roster.length > MANY && (
            <p className="muted small">
              That's a lot. The lead keeps the first team small and adds the rest as the work needs them.
            </p>
          )}
          <p className="muted small">A starting point: the lead fits it to your goal.</p>
        </div>
      </div>
    </Dialog>
  )
}

const PartsPicker = (props: PartsProps) => {
  const { profile, onChange } = props
  return (
    <div className="parts-picker">
      {CATEGORIES.map(category => (
        <PartsGroup key={category.id} category={category} {...props} />
      ))}
      <h3 className="field-label">Also include</h3>
      <div className="start-lines">
        {EXTRAS.map(({ id, label }) => {
          const isIn = profile.extras.includes(id)
          return (
            <Button
              key={id}
              size="small"
              kind={isIn ? 'soft' : 'secondary'}
              icon={isIn ? 'check' : 'plus'}
              className="start-line"
              aria-pressed={isIn}
              onClick={() => onChange({ ...profile, extras: toggled(profile.extras, id) })}
            >
              {label}
            </Button>
          )
        })}
      </div>
    </div>
  )
}

const PartsGroup = ({
  category,
  profile,
  detected = [],
  onChange,
}: PartsProps & { readonly category: (typeof CATEGORIES)[number] }) => {
  const parts = PARTS.filter(part => part.category === category.id)
  const ticked = parts.filter(({ id }) => profile.parts.includes(id)).length
  const [open, setOpen] = useState(ticked > 0)
  return (
    <div className="parts-group">
      <button type="button" aria-expanded={open} onClick={() => setOpen(!open)}>
        <span>
          {category.label}
          {ticked > 0 && <span className="muted num"> · {ticked} ticked</span>}
        </span>
        <Icon name={open ? 'chevron-up' : 'chevron-down'} />
      </button>
      {open && (
        <div className="parts-choices">
          {parts.map(({ id, label }) => {
            const found = detected.find(part => part.id === id)
            return (
              <Checkbox
                key={id}
                className="parts-choice"
                checked={profile.parts.includes(id)}
                onChange={() => onChange({ ...profile, parts: toggled(profile.parts, id) })}
              >
                <span className="parts-label">
                  {label}
                  {found && <span className="clip muted small">{evidence(found)}</span>}
                </span>
              </Checkbox>
            )
          })}
        </div>
      )}
    </div>
  )
}

const toggled = <Id extends string>(ids: readonly Id[], id: Id): readonly Id[] =>
  ids.includes(id) ? ids.filter(other => other !== id) : [...ids, id]
