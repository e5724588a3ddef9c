/*
 * Asks for a team's agent turns over a chosen number of days and shows what they cost, as a total
 * and as bars by person and by project. Usage holds the period, and Spent fetches and draws.
 * Spent's key joins team and period, so changing either mounts it anew instead of showing the old
 * figures under the new choice. Both sets of bars come from the same turns, grouped by groupsOf
 * under a different name each time.
 */
import { useCallback, useState } from 'react'
import { shortDollars as money } from '../../../shared/basics/dollars'
import { sum } from '../../../shared/basics/lists'
import { MOST_USAGE_EVENTS } from '../../../shared/server/teamServer'
import { api } from '../../app/state/api'
import { useAnswer } from '../../app/state/useAnswer'
import { Awaited } from '../../settings/about/Awaited'
import { PrefGroup } from '../../ui/fields/PrefGroup'
import { Select } from '../../ui/fields/Select'
import { Bars } from './Bars'
import { groupsOf } from './usageGroups'

/**
 * Strings, since they serve as the values of the Select; Usage turns the picked one into a number
 * for Spent.
 */
const PERIODS = [
  { value: '7', label: 'Last 7 days' },
  { value: '30', label: 'Last 30 days' },
  { value: '90', label: 'Last 90 days' },
] as const

/** What a team's agents cost, by person and by project. */
export const Usage = ({ teamId }: { readonly teamId: string }) => {
  const [days, setDays] = useState<(typeof PERIODS)[number]['value']>('30')
  return (
    <PrefGroup
      title="Usage"
      hint="Agent spend in projects shared with this team, recorded as each turn finishes."
      aside={
        <Select
          aria-label="Period"
          className="workspace-period"
          value={days}
          options={PERIODS}
          onChange={setDays}
        />
      }
    >
      <Spent key={`${teamId} ${days}`} teamId={teamId} days={Number(days)} />
    </PrefGroup>
  )
}

const Spent = ({ teamId, days }: { readonly teamId: string; readonly days: number }) => {
  // Stays the same function while days does, so a mere render hands useAnswer nothing new.
  const ask = useCallback((team: string) => api.usage(team, days), [days])
  const { value: turns, error, retry } = useAnswer(ask, teamId)
  // Covers waiting and failing alike, as Awaited tells them apart by error. An empty list is
  // truthy and goes on to the next check.
  if (!turns) return <Awaited error={error} onRetry={retry} />
  if (!turns.length) return <p className="muted">No agent turns in shared projects yet.</p>
  const total = sum(turns.map(({ costUsd }) => costUsd))
  return (
    <div className="workspace-usage">
      <p>
        <strong>{money(total)}</strong> across {turns.length.toLocaleString()}{' '}
        {turns.length === 1 ? 'turn' : 'turns'}
        {turns.length >= MOST_USAGE_EVENTS && ', the latest ones. Those before them are left out.'}
      </p>
      <div>
        <p className="field-label">By person</p>
        <Bars rows={groupsOf(turns, ({ userName }) => userName)} />
      </div>
      <div>
        <p className="field-label">By project</p>
        <Bars rows={groupsOf(turns, ({ projectName }) => projectName)} />
      </div>
    </div>
  )
}
