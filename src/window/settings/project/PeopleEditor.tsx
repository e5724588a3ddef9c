/*
 * Edits the draft's list of people, with a row for each and buttons that add a blank row or a
 * teammate. Each edit builds a new people list from the draft and passes it to edit, so nothing is
 * kept here. The resolved people only serve to find teammates and to mark rows; they are never
 * written back.
 */
import type { Person } from '../../../shared/board/people'
import { sameName } from '../../../shared/basics/words'
import { Button } from '../../ui/buttons/Button'
import { Chip } from '../../ui/signs/Chip'
import { TextField } from '../../ui/fields/TextField'
import type { SectionProps } from './section'

/** The people who take and review cards, beside the agents. */
export const PeopleEditor = ({ draft, edit }: Pick<SectionProps, 'draft' | 'edit'>) => {
  const { people, peopleResolved = [] } = draft
  // Only those with a user id count as teammates.
  const teammates = peopleResolved.filter(({ userId }) => userId !== undefined)
  // A teammate is left out when a row has their id or a matching name. With Ann and Ben on the
  // team and a row typed as Ann without an id, only Ben is offered.
  const unlisted = teammates.filter(
    mate => !people.some(({ name, userId }) => userId === mate.userId || sameName(name, mate.name)),
  )
  // Rows are found by place, since names can be blank or the same while they are typed. The other
  // people stay the same objects.
  const change = (at: number, patch: Partial<Person>): void =>
    edit({ people: people.map((person, place) => (place === at ? { ...person, ...patch } : person)) })
  // Appends at the end, so the places of the rows above don't move. The blank row comes from an
  // empty name.
  const add = (person: Person): void => edit({ people: [...people, person] })
  return (
    <div className="settings-part">
      <h4>People who can take and review cards</h4>
      {people.map(({ name, role = '', userId }, at) => (
        // oxlint-disable-next-line react/no-array-index-key -- while names are typed, a row has only its place
        <div key={at} className="settings-person">
          <TextField
            aria-label="Name"
            placeholder="Name"
            value={name}
            onChange={text => change(at, { name: text })}
          />
          <TextField
            aria-label="Role"
            placeholder="Role, like Designer or Backend"
            value={role}
            onChange={text => change(at, { role: text || undefined })}
          />
          {(userId ?? teammates.find(mate => mate.name === name)) && (
            <Chip data-tip="On the team server: gets a message when a card is ready for their review">
              Team
            </Chip>
          )}
          <Button
            icon="close"
            label={name ? `Remove ${name}` : 'Remove'}
            tip="Remove"
            onClick={() => edit({ people: people.filter((_, place) => place !== at) })}
          />
        </div>
      ))}
      <div className="settings-inline">
        <Button size="small" onClick={() => add({ name: '' })}>
          + Add person
        </Button>
        {unlisted.map(({ name, userId }) => (
          <Button
            key={userId}
            size="small"
            tip="From the team this project is shared with"
            onClick={() => add({ name, userId })}
          >
            + {name}
          </Button>
        ))}
      </div>
    </div>
  )
}
