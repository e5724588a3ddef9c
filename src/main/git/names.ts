/** Names come from settings, boards and the window. Here they are made to mean only themselves on a command line. */
import { DATA_FOLDER, PRODUCT_ID } from '../../shared/app/brand'
import { baseName } from '../../shared/landing/onGitHub'

/** A branch, base or ref as an argument. One that a program would read as an option is refused. */
export const plainName = (name: string): string => {
  if (!name || name.startsWith('-')) throw new Error(`“${name}” isn't a valid branch name.`)
  return name
}

/** A local branch, where a tag of the same name could be meant. */
export const localRef = (branch: string): string => `refs/heads/${plainName(branch)}`

/** Origin's copy of a branch. */
export const originRef = (branch: string): string => `refs/remotes/origin/${plainName(branch)}`

/** The commit up to which the work branch has reached a base, where git's history there doesn't show it. */
export const promotedRef = (base: string): string => `refs/${PRODUCT_ID}/promoted/${plainName(base)}`

/** What a card's branch stands on: its base as it is here, or as a remote has it to which the work is offered. */
export const baseRef = ({
  base,
  remote,
}: {
  readonly base: string
  readonly remote?: string | undefined
}): string => (remote ? `refs/remotes/${plainName(baseName({ base, remote }))}` : localRef(base))

/** A path that is no pattern. The option that says so for all paths would reach hooks too. */
export const literal = (path: string): string => {
  // To git an empty path is every path.
  if (!path) throw new Error('No file was named.')
  return `:(literal)${path}`
}

/** Leaves out the data folder of the project in whose folder git runs. */
const NOT_APP_DATA = `:(exclude)${DATA_FOLDER}`

/** The whole repository but that folder, also when the project lies below the repository's top. */
export const ALL_BUT_APP_DATA: readonly string[] = [':/', NOT_APP_DATA]
