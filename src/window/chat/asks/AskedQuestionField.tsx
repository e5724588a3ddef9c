import type { KeyboardEvent } from 'react'
import { useId } from 'react'
import type { AskedQuestion, AskPick } from '../../../shared/chat/askUser'
import { visibleText } from '../../markdown/visibleText'
import { Chip } from '../../ui/signs/Chip'
import { classes } from '../../ui/classes'
import { Icon } from '../../ui/signs/Icon'
import { TextField } from '../../ui/fields/TextField'

type AskedQuestionFieldProps = {
  readonly asked: AskedQuestion
  readonly pick: AskPick | undefined
  /** The label of the option that the manager would pick. */
  readonly suggested: string | undefined
  readonly managerName: string
  /** Picking an option sends it. */
  readonly oneClick: boolean
  readonly compact: boolean
  readonly onPick: (pick: AskPick) => void
  /** Enter, in the box for one's own words. */
  readonly onEnter: () => void
}

/** One question: its options, the suggested one first, and a box for the person's own words. */
export const AskedQuestionField = ({
  asked,
  pick = NO_PICK,
  suggested,
  managerName,
  oneClick,
  compact,
  onPick,
  onEnter,
}: AskedQuestionFieldProps) => {
  const { question, header, options, multiSelect } = asked
  const { picked, other } = pick
  const id = useId()
  // What only marks a radio would send here, so these say that they are buttons.
  const look = {
    role: oneClick ? undefined : multiSelect ? 'checkbox' : 'radio',
    ticks: !oneClick,
    compact,
  } as const
  return (
    <div className="asked-question">
      <p className="asked-text">
        {header && <Chip small>{visibleText(header)}</Chip>}
        <span id={id}>{visibleText(question)}</span>
      </p>
      {multiSelect && <p className="muted">Pick as many as you like.</p>}
      <div
        role={look.role === 'radio' ? 'radiogroup' : 'group'}
        className="asked-options"
        aria-labelledby={id}
      >
        {suggestedFirst(options, suggested).map(({ label, description }, at) => (
          <Option
            key={at}
            {...look}
            label={visibleText(label)}
            checked={picked.includes(label)}
            mark={label === suggested && `${managerName} suggests`}
            about={description && visibleText(description)}
            onClick={() => onPick(withOption(asked, pick, label))}
          />
        ))}
        <Option
          {...look}
          label="Something else"
          checked={other !== undefined}
          opens
          onClick={() => onPick(withOwnWords(asked, pick))}
        />
      </div>
      {other !== undefined && (
        <TextField
          // oxlint-disable-next-line jsx-a11y/no-autofocus -- the person has just asked to write here
          autoFocus
          aria-label={`Your answer: ${question}`}
          placeholder="In your words"
          value={other}
          onChange={text => onPick({ picked, other: text })}
          onKeyDown={press => {
            if (press.key === 'Enter' && !press.nativeEvent.isComposing) onEnter()
          }}
        />
      )}
    </div>
  )
}

const NO_PICK: AskPick = { picked: [] }

const suggestedFirst = (options: AskedQuestion['options'], suggested: string | undefined) =>
  options.toSorted((a, b) => Number(b.label === suggested) - Number(a.label === suggested))

/** One of several options is added or taken back; the only one takes the place of all else. */
const withOption = ({ multiSelect }: AskedQuestion, pick: AskPick, label: string): AskPick => {
  if (!multiSelect) return { picked: [label] }
  const others = pick.picked.filter(each => each !== label)
  return { ...pick, picked: others.length < pick.picked.length ? others : [...others, label] }
}

/** Opens the box for one's own words, or closes it and forgets them. */
const withOwnWords = ({ multiSelect }: AskedQuestion, { picked, other }: AskPick): AskPick =>
  other === undefined ? { picked: multiSelect ? picked : [], other: '' } : { picked }

type OptionProps = {
  /** None where a press is the answer. */
  readonly role: 'radio' | 'checkbox' | undefined
  readonly label: string
  readonly checked: boolean
  /** Who suggests it. */
  readonly mark?: string | false
  readonly about?: string | undefined
  /** It shows a box or a ring to tick. */
  readonly ticks: boolean
  readonly compact: boolean
  /** It opens the box for one's own words. */
  readonly opens?: boolean
  readonly onClick: () => void
}

/** A button, because the arrow keys would pick each radio they pass, and a pick may be sent at once. */
const Option = ({ role, label, checked, mark, about, ticks, compact, opens, onClick }: OptionProps) => (
  <button
    type="button"
    role={role}
    aria-checked={role && checked}
    aria-expanded={!role && opens ? checked : undefined}
    className="asked-option"
    onClick={onClick}
    onKeyDown={moveFocus}
  >
    {ticks && !compact && <span className="asked-tick">{checked && <Icon name="check" size={11} />}</span>}
    <span
      className={classes('asked-label', compact && `button button-${checked || mark ? 'soft' : 'secondary'}`)}
    >
      {compact && checked && <Icon name="check" />}
      {label}
    </span>
    {mark && <span className="asked-mark">{mark}</span>}
    {about && <span className="asked-about">{about}</span>}
  </button>
)

/** The arrow keys go from option to option. */
const moveFocus = (press: KeyboardEvent<HTMLElement>): void => {
  const step = STEPS.get(press.key)
  if (!step) return
  const options = [...(press.currentTarget.parentElement?.querySelectorAll('button') ?? [])]
  const here = options.findIndex(option => option === press.currentTarget)
  options.at((here + step) % options.length)?.focus()
  press.preventDefault()
}

const STEPS = new Map([
  ['ArrowDown', 1],
  ['ArrowRight', 1],
  ['ArrowUp', -1],
  ['ArrowLeft', -1],
])
