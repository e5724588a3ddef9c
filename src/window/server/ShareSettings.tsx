/*
 * Lets the person share a project with one of their teams, or stop sharing it. The outer component
 * goes through the states in order: already shared, server away, signed out, no team; only when
 * none applies does it draw the form. The form works out a team and a shared project from what was
 * picked, falling back on the project's former share, and hands both ids up. One busy state and
 * one note serve whichever of the two actions is on screen.
 */
import { useState } from 'react'
import type { Project, ProjectShare } from '../../shared/app/projects'
import { clock } from '../../shared/basics/clock'
import { sameName } from '../../shared/basics/words'
import { NO_SERVER, notInTeamText, outOfReachText } from '../../shared/server/noServer'
import type { SharedProject, Team, TeamState } from '../../shared/server/teamServer'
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
  // Nothing is drawn until the team state is known, since each answer below depends on it.
  if (!team) return null
  // Comes before the checks for server and sign-in, so that a shared project offers "Stop sharing"
  // even while the server is away or nobody is signed in.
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
  // Has to precede the sign-in check: while the server is away, asking the person to sign in would
  // be the wrong advice.
  if (team.isAway) return <p className="muted">{outOfReachText(team.server)}</p>
  if (!team.signedIn)
    return (
      <p className="muted">
        {team.server ? 'Sign in under Settings → Account to share this project.' : NO_SERVER}
      </p>
    )
  if (!team.teams.length)
    return <p className="muted">Create or join a team under Settings → Account first.</p>
  // An empty `sharedId` means a new shared project, and then the third argument is left out
  // altogether instead of being passed as "".
  const share = (teamId: string, sharedId: string): Promise<void> =>
    run(
      () => api.shareProject(project.id, teamId, ...(sharedId ? [sharedId] : [])),
      'Shared. Board and notes now sync with the team.',
    )
  return (
    <div className="share">
      <ShareForm project={project} teams={team.teams} busy={busy} onShare={share} />
      {note}
    </div>
  )
}

/** Where a shared project stands. While the server is out of reach, the sign-in and the teams are as they were. */
const sharingWords = ({ teamId, teamName }: ProjectShare, { signedIn, isAway, teams }: TeamState): string => {
  // Signed out counts only while the server answers. When it is away and nobody is signed in,
  // neither this case nor the next applies, and the plain words at the end are used.
  if (!signedIn && !isAway)
    return `Shared with ${teamName}. To sync the board and notes again, sign in under Settings → Account.`
  if (signedIn && !teams.some(({ id }) => id === teamId)) return notInTeamText(teamName)
  return `Shared with ${teamName}. The board and notes sync live; agents still run on each person's own machine.`
}

type ShareFormProps = {
  readonly project: Project
  readonly teams: readonly Team[]
  readonly busy: boolean
  /** With the id of the shared project to link to, or "" for a new one. */
  readonly onShare: (teamId: string, sharedId: string) => Promise<void>
}

const ShareForm = ({ project: { name, formerShare }, teams, busy, onShare }: ShareFormProps) => {
  // Starts at the team that the project was shared with before, if there was one.
  const [picked, setPicked] = useState(formerShare?.teamId)
  // Undefined means that nothing was picked yet, while "" is a real pick: a new shared project.
  const [pickedId, setPickedId] = useState<string>()
  // A picked team that is no longer in the list gives way to the first one. With no teams it is
  // "", which disables the button.
  const teamId = (teams.find(({ id }) => id === picked) ?? teams[0])?.id ?? ''
  // Undefined while there is no answer, which the lines below tell apart from an empty list.
  const shared = useAnswer(api.teamProjects, teamId).value
  // A new one would leave the teammates behind on the copy that this project had.
  const isThere = formerShare?.teamId === teamId && (shared ?? [{ id: formerShare.remoteId }])
  // Until the list is known, the former copy is taken to be there still. Say it was p9 in team t1:
  // with t1 picked this is p9 at first, and turns into "" if the list arrives without p9, or if
  // another team is picked.
  const former = isThere && isThere.some(({ id }) => id === formerShare.remoteId) ? formerShare.remoteId : ''
  // Needs `??` and not `||`: with `||`, picking the new project, which is "", would jump back to
  // the former one.
  const sharedId = pickedId ?? former
  return (
    <>
      <Select
        ref={takeLostFocus}
        label="Team"
        value={teamId}
        options={teams.map(team => ({ value: team.id, label: team.name }))}
        onChange={id => {
          setPicked(id)
          // The picked project belongs to the team before, so its id must not go along to the new
          // one.
          setPickedId(undefined)
        }}
      />
      <Select
        label="Shared project"
        value={sharedId}
        options={[
          ...(former ? [{ value: former, label: `Link to “${name}” again, as before` }] : []),
          { value: '', label: `New shared project “${name}”` },
          ...(shared ?? [])
            .filter(({ id }) => id !== former)
            .map(project => ({ value: project.id, label: linkWords(project, shared ?? []) })),
        ]}
        onChange={setPickedId}
      />
      <ActButton busy={busy} disabled={!teamId} doing="Sharing…" onAct={() => onShare(teamId, sharedId)}>
        Share
      </ActButton>
    </>
  )
}

/** Of several with one name, each also says who shared it, and when. */
const linkWords = (project: SharedProject, all: readonly SharedProject[]): string => {
  const { name, sharedAt, sharedBy } = project
  // The list contains the project itself, so one match means that the name is unique. A lone
  // “Site” from a teammate reads "a teammate shared it"; with a second “Site” the sharer and the
  // time take its place. The person's own, without `sharedBy`, says "you" in both cases.
  const isOnlyOne = all.filter(other => sameName(other.name, name)).length === 1
  const who = sharedBy === undefined ? 'you' : isOnlyOne ? 'a teammate' : sharedBy
  return `Link to “${name}” (${who} shared it${isOnlyOne ? '' : `, ${clock(sharedAt)}`})`
}
