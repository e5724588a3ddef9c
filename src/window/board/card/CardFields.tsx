/** Who and what a card is. A list shows only what the engine has stored. */
import type { Difficulty } from '../../../shared/accounts/ladder'
import { nameInId } from '../../../shared/agents/hires'
import { BOARD_COLUMNS } from '../../../shared/board/board'
import { isPerson, personCalled, personName } from '../../../shared/board/people'
import { isUnderWay } from '../../../shared/tasks/taskStates'
import { visibleText } from '../../markdown/visibleText'
import { AmountField } from '../../ui/fields/AmountField'
import { Banner } from '../../ui/Banner'
import { Button } from '../../ui/buttons/Button'
import type { Option } from '../../ui/fields/option'
import { Select } from '../../ui/fields/Select'
import { othersOf, ownerChoices, peopleOf, showsReview, workerChoices } from '../cardChoices'
import { agentPatch, cardAgent, cardOwner, ownerPatch } from '../cardPeople'
import { minutes } from '../sprintFormats'
import { spentOn } from '../status/figures'
import type { CardScene } from './cardScene'

/**
 * Most pickers write part of the card through `save`, while the column goes through `act` as its
 * own `card_move` action. An empty string stands for "not set" in the reviewer and sprint pickers,
 * and becomes undefined on saving, so no empty id is stored there.
 */
export const PeopleFields = ({
  card,
  task,
  office: { board, agents, sprints },
  settings,
  act,
  save,
}: CardScene) => {
  // `me` is whoever the settings list but `othersOf` leaves out. The check goes by object
  // identity, so it holds only while both helpers hand back the same person objects. With nobody
  // left over, the reviewer entry for "Me" falls back to the plain value `me`.
  const others = othersOf(settings)
  const me = peopleOf(settings).find(person => !others.includes(person))
  // Takes the Review column out of the choices when it is false. The other columns are always
  // offered.
  const withReview = showsReview(settings, board)
  const owner = cardOwner(card) ?? ''
  const reviewers = [
    { value: '', label: 'Project default' },
    { value: 'agent', label: 'Reviewer agent' },
    // A team knows the person by their name.
    { value: me ? personCalled(me.name) : 'me', label: 'Me' },
    ...others.map(({ name, role }) => ({
      value: personCalled(name),
      label: role ? `${name} (${role})` : name,
    })),
  ]
  /** Someone who has left, or whom only an agent could choose, still shows by name. */
  const including = (options: readonly Option<string>[], value = '') => {
    // A person's value is turned into a name first, then `agent:` plus the id of a known agent
    // gives that agent's name, and what is left goes to `nameInId`. The label matters only when
    // the value isn't among the options: it is then added last, since a picker can't show a value
    // it has no option for.
    const label = isPerson(value)
      ? personName(value)
      : (agents.find(({ id }) => `agent:${id}` === value)?.name ?? nameInId(value))
    return {
      value,
      options: options.some(option => option.value === value) ? options : [...options, { value, label }],
    }
  }
  // Stays undefined when the card's sprint id matches none, and the picker then shows "None". The
  // options drop closed sprints except this one, so a card in a closed sprint still shows where it
  // belongs.
  const sprint = sprints.find(({ id }) => id === card.sprintId)
  // Work that has begun stays with whoever began it.
  const isAtWork = task?.turnsUsed !== undefined && isUnderWay(task) && task.agentId !== cardAgent(card)
  // Set only when the running task belongs to another agent than the card now names. If the card
  // was given to B while A's task is under way, the hint reads "A finishes it first". An agent who
  // is no longer in the list gives no hint.
  const worker = isAtWork ? agents.find(({ id }) => id === task.agentId)?.name : undefined
  return (
    <div className="card-fields">
      <Select
        acts
        label="Column"
        value={card.column}
        options={BOARD_COLUMNS.filter(({ id }) => withReview || id !== 'review').map(({ id, title }) => ({
          value: id,
          label: title,
        }))}
        onChange={column => act({ type: 'card_move', id: card.id, column })}
      />
      <Select
        acts
        label="Owner"
        data-tip="The person responsible for it"
        hint={
          owner !== 'me' && (
            <Button kind="link" onClick={() => save(ownerPatch(card, 'me'))}>
              Assign to me
            </Button>
          )
        }
        {...including(ownerChoices(others), owner)}
        onChange={value => save(ownerPatch(card, value))}
      />
      <Select
        acts
        label="Agent"
        data-tip="Who does the work. Leave it to the lead and it picks someone when the card starts."
        hint={
          worker && (
            <span data-tip="Your choice counts when the card runs again">{`${worker} finishes it first`}</span>
          )
        }
        {...including(workerChoices(agents), cardAgent(card))}
        onChange={value => save(agentPatch(card, value))}
      />
      <Select
        acts
        label="Reviewer"
        data-tip="Who checks it in Review. A person gets a message on the team server when it gets there."
        {...including(reviewers, card.reviewer)}
        onChange={value => save({ reviewer: value || undefined })}
      />
      <Select
        acts
        label="Sprint"
        data-tip={sprint?.goal ?? 'None'}
        value={sprint?.id ?? ''}
        options={[
          { value: '', label: 'None' },
          ...sprints
            .filter(each => each === sprint || each.status !== 'closed')
            .map(({ id, goal }) => ({ value: id, label: goal })),
        ]}
        onChange={value => save({ sprintId: value || undefined })}
      />
    </div>
  )
}

/**
 * An empty or missing reason renders nothing. Clearing also puts `reviewCycles` back to 0 in the
 * same save, so the card doesn't carry its old count on.
 */
export const BlockedBanner = ({ card: { blocked }, save }: CardScene) =>
  blocked && (
    <Banner
      tone="danger"
      actions={
        <Button size="small" onClick={() => save({ blocked: undefined, reviewCycles: 0 })}>
          Clear
        </Button>
      }
    >
      {`Blocked: ${visibleText(blocked)}`}
    </Banner>
  )

/**
 * The type checks each value but not that the list is complete: a difficulty added to `Difficulty`
 * has to be added here by hand.
 */
const DIFFICULTIES: readonly Option<Difficulty>[] = [
  { value: 'light', label: 'Light' },
  { value: 'standard', label: 'Standard' },
  { value: 'hard', label: 'Hard' },
]

/**
 * A card without a difficulty shows as standard, and nothing is stored until someone picks one.
 * The two estimates are bound to `edits` instead of calling `save` here. Minutes join the spent
 * amount only when there are some, so 0 or none leaves the amount alone, without a comma.
 */
export const CostFields = ({ card: { difficulty = 'standard', actual }, save, edits }: CardScene) => (
  <div className="card-fields">
    <Select
      acts
      label="Difficulty"
      data-tip="Picks the model it starts on: light → Sonnet medium, standard → Sonnet high, hard → Opus medium. What it touches can move it."
      value={difficulty}
      options={DIFFICULTIES}
      onChange={value => save({ difficulty: value })}
    />
    <AmountField label="Estimate ($)" step={0.1} {...edits.bind('usd')} />
    <AmountField label="Estimate (minutes)" {...edits.bind('minutes')} />
    <div className="field">
      <span className="field-label">So far</span>
      <p className="card-so-far num">{`${spentOn(actual)}${actual?.minutes ? `, ${minutes(actual.minutes)}` : ''}`}</p>
    </div>
  </div>
)
