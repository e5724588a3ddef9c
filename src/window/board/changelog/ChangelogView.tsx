/*
 * Draws the changelog page. The entries from useChangelog are narrowed to one agent, grouped by
 * sprint and cut to the number shown, and each group then hands its entries to Entry. The chosen
 * agent and the number shown are the page's own state; the rest is derived from them and the
 * office. Group adds what an entry doesn't hold itself, such as whether its card is still on the
 * board and the commit of a finished run.
 */
import { useMemo, useState } from 'react'
import { sum } from '../../../shared/basics/lists'
import { cardsById } from '../../../shared/board/cardIndex'
import { agentName } from '../../agents/agentName'
import { everyone } from '../../agents/everyone'
import type { OfficeState } from '../../app/state/officeState'
import { useTerm } from '../../app/view'
import { visibleText } from '../../markdown/visibleText'
import { Button } from '../../ui/buttons/Button'
import { Count } from '../../ui/signs/Count'
import { commitOfRun, isBranchGone } from '../../code/review/cardChanges'
import { Select } from '../../ui/fields/Select'
import type { ChangelogGroup } from './changelogGroups'
import { changelogAgents, changelogGroups, firstEntries } from './changelogGroups'
import { Entry } from './Entry'
import { useChangelog } from './useChangelog'
import './changelog.css'

/** How many entries show at first, and how many more each time. */
const PAGE = 200

/** All that the agents finished, failed at, reviewed and noted. It outlives cards, sprints and agents. */
export const ChangelogView = ({ office }: { readonly office: OfficeState }) => {
  const { sprints } = office
  const agents = everyone(office)
  const entries = useChangelog(office)
  // Empty stands for everyone, as changelogGroups filters only by an id that isn't empty.
  const [agentId, setAgentId] = useState('')
  const [shown, setShown] = useState(PAGE)
  // Taken from all entries and not from the filtered ones, so choosing one agent leaves the others
  // in the list.
  const writers = useMemo(() => changelogAgents(entries), [entries])
  const groups = useMemo(() => changelogGroups(entries, sprints, agentId), [entries, sprints, agentId])
  // Counts what passes the filter, not what is drawn. With 450 entries and 200 shown the button
  // offers 250 older; a click shows 400 and leaves 50.
  const count = sum(groups.map(group => group.entries.length))
  return (
    <main className="changelog">
      <header>
        <h1>Changelog</h1>
        <Count>{count}</Count>
        <Select
          quiet
          className="changelog-filter"
          aria-label="Filter by agent"
          value={agentId}
          options={[
            { value: '', label: 'Everyone' },
            ...writers.map(id => ({ value: id, label: agentName(agents, id) })),
          ]}
          onChange={id => {
            setAgentId(id)
            // Another choice begins at its first page again. The feed is keyed by the agent too,
            // so it mounts anew and keeps no scroll position.
            setShown(PAGE)
          }}
        />
      </header>
      {/* oxlint-disable-next-line jsx-a11y/no-noninteractive-tabindex -- the keyboard scrolls it */}
      <div key={agentId} className="changelog-feed" tabIndex={0}>
        {count === 0 && (
          <p className="muted">
            {entries.length
              ? `Nothing by ${agentName(agents, agentId)}.`
              : 'Nothing recorded yet. Every card that finishes, every review and every work note lands here for good.'}
          </p>
        )}
        {firstEntries(groups, shown).map(group => (
          <Group key={group.id} {...{ group, office }} />
        ))}
        {count > shown && (
          <Button onClick={() => setShown(shown + PAGE)}>{`Show more (${count - shown} older)`}</Button>
        )}
      </div>
    </main>
  )
}

type GroupProps = { readonly group: ChangelogGroup; readonly office: OfficeState }

const Group = ({ group: { id, goal, entries }, office }: GroupProps) => {
  const { board } = office
  const agents = everyone(office)
  const sprint = useTerm()('sprint')
  // An empty id means work outside of any sprint; an id without a goal means a sprint that is
  // gone.
  const name = visibleText(goal ?? (id ? sprint : 'Other work'))
  // Only the visible heading tells of the deletion; the section's label keeps the bare word for a
  // sprint.
  const heading = id && goal === undefined ? `A deleted ${sprint.toLowerCase()}` : name
  return (
    <section className="changelog-group" aria-label={name}>
      <header>
        <h2 className="clip" data-tip={goal}>
          {heading}
        </h2>
        <Count>{entries.length}</Count>
      </header>
      <ol>
        {entries.map(entry => (
          <Entry
            key={entry.id}
            entry={entry}
            agent={agents.find(agent => agent.id === entry.agentId)}
            name={agentName(agents, entry.agentId)}
            isOnBoard={cardsById(board).get(entry.cardId) !== undefined}
            isBranchGone={isBranchGone(entry, office)}
            commit={entry.kind === 'finished' ? commitOfRun(entry, office) : undefined}
          />
        ))}
      </ol>
    </section>
  )
}
