import type { Project } from '../../../shared/app/projects'

/** A place in a team's chat. Whatever is absent is any. */
export type TeamChatRequest = {
  readonly teamId?: string
  readonly channelId?: string
  readonly messageId?: string
}

/** The project in which a team's chat is shown: the open one if it can be, or else the first that can. */
export const teamChatProject = (
  { teamId }: TeamChatRequest,
  open: Project | undefined,
  projects: readonly Project[],
): Project | undefined => {
  const shared = projects.filter(({ share }) => share)
  const ofTeam = ({ share }: Project): boolean => share?.teamId === teamId
  if (open?.share && (!teamId || ofTeam(open))) return open
  return (teamId ? shared.find(ofTeam) : undefined) ?? shared[0]
}
