import { outOfReachText } from '../../shared/server/noServer'
import type { OfficeState } from '../app/state/officeState'
import { Banner } from '../ui/Banner'
import { useKnownTeam } from './useTeam'

/** Says on the board of a shared project that the team server is out of reach, and what that means there. */
export const ServerAway = ({
  office: { myReviews },
}: {
  readonly office: Pick<OfficeState, 'myReviews'>
}) => {
  const team = useKnownTeam()
  if (!team?.isAway || !myReviews || myReviews.alone) return null
  return (
    <Banner tone="warn">
      {`${outOfReachText(team.server)} Until it's back, nothing here comes from your teammates or goes to them, and what you start may run on their computers too.`}
    </Banner>
  )
}
