/** The person at this computer, in words. */
import { dollars } from '../../shared/basics/dollars'
import { dotted } from '../../shared/basics/words'
import type { TeamAccount, TeamState } from '../../shared/server/teamServer'

/** What they are called: the name that their team knows, or else the one of their git user. */
export const ownName = (team: TeamState | undefined, me: string | undefined): string | undefined =>
  (team?.signedIn && team.name) || (me === 'me' ? undefined : me)

/** The same for a label, which always says something. */
export const nameOf = (team: TeamState | undefined, me: string | undefined): string =>
  (team?.signedIn && (team.name || team.email)) || ownName(team, me) || 'You'

/** The first letters of the first two words. An e-mail address and a login name have words, too. */
export const initials = (name: string): string => {
  const words = name.split(/[\s@._-]+/).filter(Boolean)
  const letters = words.slice(0, 2).map(word => String.fromCodePoint(word.codePointAt(0) ?? 0))
  return letters.join('').toUpperCase() || '?'
}

const PLAN_NAME: Readonly<Record<TeamAccount['plan'], string>> = {
  none: 'No plan yet',
  solo: 'Solo plan',
  team: 'Team plan',
}

export const accountLine = ({ plan, teamName, creditsUsd }: TeamAccount): string =>
  dotted(PLAN_NAME[plan], teamName, creditsText(creditsUsd))

export const creditsText = (usd: number): string => `${dollars(usd)} in credits`
