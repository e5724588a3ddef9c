import { outOfReachText } from '../../shared/server/noServer'
import type { OfficeState } from '../app/state/officeState'
import { useView } from '../app/view'
import { Banner } from '../ui/Banner'
import { useKnownTeam } from './useTeam'

/** Says where a shared project's work is started that the team server is out of reach, and what that means there. */
export const ServerAway = ({
  office: { myReviews },
}: {
  readonly office: Pick<OfficeState, 'myReviews'>
}) => {
  const team = useKnownTeam()
  const view = useView()
  if (!team?.isAway || !myReviews || myReviews.alone) return null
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
