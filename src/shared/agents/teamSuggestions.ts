/** The roles that a team could still add. */
import { sameName } from '../basics/words'
import type { AgentFile } from '../channels/agents'
import type { NewAgent } from '../channels/team'
import { EXTRAS, type ProjectExtra, type ProjectPart, type Starter } from './projectParts'
import { rosterFor } from './projectProfile'
import { isReviewer, REVIEWER_ID } from './reviewer'

export type RoleSuggestion = {
  readonly starter: Starter
  /** Of the four roles that suit any project. */
  readonly extra?: ProjectExtra | undefined
  readonly onTeam: boolean
  /** Someone who reviews already, while there is no Reviewer. */
  readonly usesInstead?: AgentFile | undefined
}

export const teamSuggestions = (
  parts: readonly ProjectPart[],
  files: readonly AgentFile[],
): readonly RoleSuggestion[] => {
  // Without this, an orchestrator with a fitting name or a role that speaks of reviews would fill
  // a role.
  const specialists = files.filter(({ orchestrator }) => !orchestrator)
  const extras = EXTRAS.flatMap(({ id, roster }) =>
    roster.map((starter: Starter) => ({ starter, extra: id })),
  )
  // A role in both lists is kept as the extra, so that it shows once and the reviewer check below
  // still knows it.
  const others = rosterFor({ parts, extras: [] })
    .filter(({ name }) => !extras.some(({ starter }) => starter.name === name))
    .map(starter => ({ starter, extra: undefined }))
  return [...extras, ...others].map(({ starter, extra }) => {
    // The id counts for the reviewer, so one with another name still fills the role.
    const onTeam = specialists.some(
      ({ id, name }) => sameName(name, starter.name) || (extra === 'reviewer' && id === REVIEWER_ID),
    )
    const usesInstead = extra === 'reviewer' && !onTeam ? specialists.find(isReviewer) : undefined
    return { starter, extra, onTeam, usesInstead }
  })
}

/** Someone new for a role. */
export const starterAgent = ({ name, role, instructions }: Starter): NewAgent => ({
  name,
  role,
  instructions:
    instructions ??
    `You're the team's ${name.toLowerCase()}. Your focus: ${role.charAt(0).toLowerCase()}${role.slice(1)}.`,
})
