/** What the account's form gives way to, and how a request fails that needs the team server. */
export const NO_SERVER = 'No team server is set up. The README says how to add one, under Teams.'

/** How everything reads that needs the team server while it doesn't answer. */
export const outOfReachText = (address: string): string => `Can't reach the team server at ${address}.`

/** How a shared project reads to someone who has left its team. */
export const notInTeamText = (teamName: string): string =>
  `You aren't in ${teamName}, so the board and notes don't sync. What was here stays.`
