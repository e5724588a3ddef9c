/*
 * Shows one team's library, rules or usage, with a choice of team when there are several. The
 * state from useTeam is narrowed first: out of reach, signed out and without a team each end in a
 * hint, and only then are the tabs drawn. Switching team or tab goes through whenLeft, because the
 * part on screen may hold edits and is unmounted by the switch. Library and Rules are keyed by
 * team, so nothing typed for one team carries over to the next.
 */
import { useState } from 'react'
import type { Project } from '../../../shared/app/projects'
import { NO_SERVER, outOfReachText } from '../../../shared/server/noServer'
import { whenLeft } from '../../app/places/leaveGuard'
import { PrefGroup } from '../../ui/fields/PrefGroup'
import { SegmentedControl } from '../../ui/fields/SegmentedControl'
import { Select } from '../../ui/fields/Select'
import { Library } from '../library/Library'
import { useTeam } from '../useTeam'
import { Rules } from './Rules'
import { Usage } from './Usage'
import './workspace.css'

const TABS = [
  { value: 'library', label: 'Agent library' },
  { value: 'rules', label: 'Rules' },
  { value: 'usage', label: 'Usage' },
] as const

/**
 * Derived from TABS, so a tab added there widens this type too; it also needs its own line at the
 * end of WorkspaceSettings to show anything.
 */
type Tab = (typeof TABS)[number]['value']

/** What a team shares beside its projects. */
export const WorkspaceSettings = ({ projects }: { readonly projects: readonly Project[] }) => {
  const [state] = useTeam()
  // Undefined until someone picks a team, which leaves the first one showing.
  const [picked, setPicked] = useState<string>()
  const [tab, setTab] = useState<Tab>('library')
  const teams = state?.teams ?? []
  // Looked up by id on each render, so a fresh list brings fresh names and roles. If the picked
  // team is no longer in it, the first team takes its place.
  const team = teams.find(({ id }) => id === picked) ?? teams[0]
  // What is open stays, with what was edited there.
  if (state?.isAway && !team) return <PrefGroup title="Workspace" hint={outOfReachText(state.server)} />
  // Comes after the check for an unreachable server, so that someone who is merely cut off and has
  // no team listed isn't told to sign in.
  if (!state?.signedIn)
    return (
      <PrefGroup
        title="Workspace"
        hint={
          state?.server === ''
            ? NO_SERVER
            : 'Sign in and make or join a team (Settings → Account) to share agents, rules and usage.'
        }
      />
    )
  // Signed in, but the list of teams is empty. Past this line team is defined, which the tabs rely
  // on.
  if (!team) return <PrefGroup title="Workspace" hint="Make or join a team first (Settings → Account)." />
  return (
    <>
      <div className="workspace-head">
        {teams.length > 1 ? (
          <Select
            aria-label="Team"
            value={team.id}
            options={teams.map(({ id, name }) => ({ value: id, label: name }))}
            onChange={id => whenLeft(() => setPicked(id))}
          />
        ) : (
          <strong className="clip">{team.name}</strong>
        )}
        <SegmentedControl
          label="What the team shares"
          value={tab}
          options={TABS}
          onChange={next => whenLeft(() => setTab(next))}
        />
      </div>
      {tab === 'library' && <Library key={team.id} teamId={team.id} projects={projects} />}
      {tab === 'rules' && (
        <Rules key={team.id} teamId={team.id} admin={team.role === 'owner' || team.role === 'admin'} />
      )}
      {tab === 'usage' && <Usage teamId={team.id} />}
    </>
  )
}
