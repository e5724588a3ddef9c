import { useState } from 'react'
import type { Project, ProjectShare } from '../../shared/app/projects'
import { notInTeamText, outOfReachText } from '../../shared/server/noServer'
import type { Team, TeamState } from '../../shared/server/teamServer'
import { api } from '../app/state/api'
import { useAnswer } from '../app/state/useAnswer'
import { takeLostFocus } from '../ui/overlays/lostFocus'
import { Select } from '../ui/fields/Select'
import { ActButton } from './ActButton'
import { useBusy } from './useBusy'
import { useTeam } from './useTeam'
import './account.css'

type ShareSettingsProps = { readonly project: Project }

/** Shares a project with a team, or ends that. Both happen at once. */
export const ShareSettings = ({ project }: ShareSettingsProps) => {
  const [team] = useTeam()
  const { busy, run, note } = useBusy()
  if (!team) return null
  if (project.share)
    return (
      <div className="share">
        <p>{sharingWords(project.share, team)}</p>
        <ActButton
          ref={takeLostFocus}
          busy={busy}
          doing="Stopping…"
          onAct={() => run(() => api.unshareProject(project.id))}
        >
          Stop sharing
        </ActButton>
        {note}
      </div>
    )
  if (team.isAway) return <p className="muted">{outOfReachText(team.server)}</p>
  if (!team.signedIn) return <p className="muted">Sign in under Settings → Account to share this project.</p>
  if (!team.teams.length)
    return <p className="muted">Create or join a team under Settings → Account first.</p>
  const share = (teamId: string, sharedId: string): Promise<void> =>
    run(
      () => api.shareProject(project.id, teamId, ...(sharedId ? [sharedId] : [])),
      'Shared. Board and notes now sync with the team.',
    )
  return (
    <div className="share">
      <ShareForm name={project.name} teams={team.teams} busy={busy} onShare={share} />
      {note}
    </div>
  )
}

/** Where a shared project stands. While the server is out of reach, the sign-in and the teams are as they were. */
const sharingWords = ({ teamId, teamName }: ProjectShare, { signedIn, isAway, teams }: TeamState): string => {
  if (!signedIn && !isAway)
    return `Shared with ${teamName}. To sync the board and notes again, sign in under Settings → Account.`
  if (signedIn && !teams.some(({ id }) => id === teamId)) return notInTeamText(teamName)
  return `Shared with ${teamName}. The board and notes sync live; agents still run on each person's own machine.`
}

type ShareFormProps = {
  readonly name: string
  readonly teams: readonly Team[]
  readonly busy: boolean
  /** With the id of the shared project to link to, or "" for a new one. */
  readonly onShare: (teamId: string, sharedId: string) => Promise<void>
}

const ShareForm = ({ name, teams, busy, onShare }: ShareFormProps) => {
  const [picked, setPicked] = useState('')
  const [sharedId, setSharedId] = useState('')
  const teamId = (teams.find(({ id }) => id === picked) ?? teams[0])?.id ?? ''
  const shared = useAnswer(api.teamProjects, teamId).value ?? []
  return (
    <>
      <Select
        ref={takeLostFocus}
        label="Team"
        value={teamId}
        options={teams.map(team => ({ value: team.id, label: team.name }))}
        onChange={id => {
          setPicked(id)
          setSharedId('')
        }}
      />
      <Select
        label="Shared project"
        value={sharedId}
        options={[
          { value: '', label: `New shared project “${name}”` },
          ...shared.map(project => ({
            value: project.id,
            label: `Link to “${project.name}” (a teammate shared it)`,
          })),
        ]}
        onChange={setSharedId}
      />
      <ActButton busy={busy} disabled={!teamId} doing="Sharing…" onAct={() => onShare(teamId, sharedId)}>
        Share
      </ActButton>
    </>
  )
}
