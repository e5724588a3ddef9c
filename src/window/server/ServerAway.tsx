import { use } from 'react'
import { notInTeamText, outOfReachText } from '../../shared/server/noServer'
import { OfficeContext } from '../app/officeContext'
import type { OfficeState } from '../app/state/officeState'
import { useView } from '../app/view'
import { Banner } from '../ui/Banner'
import { useKnownTeam } from './useTeam'

/**
 * Says where a shared project's work is started why it doesn't reach the team: the server is out of reach, or the person
 * has left the team.
 */
export const ServerAway = ({
  office: { myReviews },
}: {
  readonly office: Pick<OfficeState, 'myReviews'>
}) => {
  const team = useKnownTeam()
  const view = useView()
  const { teamId, teamName = '' } = use(OfficeContext)
  if (!team || !myReviews || myReviews.alone) return null
  if (!team.isAway) {
    const isOut = team.signedIn && teamId !== undefined && !team.teams.some(({ id }) => id === teamId)
    return isOut ? <Banner tone="warn">{notInTeamText(teamName)}</Banner> : null
  }
  const [away, them] =
    view === 'simple'
      ? ["There's no connection to your teammates.", 'them']
      : [outOfReachText(team.server), 'your teammates']
  return (
    <Banner tone="warn">
      {`${away} Until it's back, nothing here comes from ${them} or goes to them, and what you start may run on their computers too.`}
    </Banner>
  )
}
