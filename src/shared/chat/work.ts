/** What agents leave behind: changed files, commands, outputs, checkouts and token counts. */
import type { Timestamp } from '../basics/timestamp'
import type { PrStanding } from '../landing/onGitHub'
import type { LandingRoute } from '../landing/rules'

/** A finished turn that changed files. What it edited can be undone. */
export type TurnChanges = {
  readonly id: string
  readonly agentId: string
  readonly taskId?: string
  /** When it began: other turns may have come and gone meanwhile. */
  readonly startedAt?: Timestamp
  readonly at: Timestamp
  /** The commit that its folder was on when it began. */
  readonly head?: string | undefined
  readonly files: readonly {
    /** Absolute. */
    readonly path: string
    /** Whether it was there before the turn. */
    readonly existed: boolean
  }[]
  /** It also ran commands, most of whose effects can't be undone. */
  readonly ranCommands?: true
  /** The files that these wrote besides, as whole paths, and how many more there were. */
  readonly byCommands?: readonly string[]
  readonly moreByCommands?: number
  readonly undone?: true
  /** Its work was on a card's branch that has landed since, mostly as one commit. It can't be undone any more. */
  readonly landed?: { readonly commit?: string | undefined; readonly at?: Timestamp }
}

/** Of older turns it is only known when they ended. */
export const beganAt = ({ startedAt, at }: TurnChanges): Timestamp => startedAt ?? at

/** What the person hears before any undo that puts copies back, */
export const LATER_EDITS = 'Any later edits to them are lost too.'
/** and where the work had a shell: only what its commands themselves name has copies. */
export const COMMANDS_STAY = 'It also ran commands; anything else they changed stays.'

/** All files that a turn changed, as whole paths: edited ones first. */
export const pathsOf = ({
  files,
  byCommands = [],
}: Pick<TurnChanges, 'files' | 'byCommands'>): readonly string[] => [
  ...files.map(({ path }) => path),
  ...byCommands,
]

/** What a turn is said to have changed, and how many files more. What commands wrote stays when it is undone. */
export const saidChanges = (
  turn: TurnChanges,
): { readonly paths: readonly string[]; readonly more: number } =>
  turn.undone
    ? { paths: pathsOf({ files: turn.files }), more: 0 }
    : { paths: pathsOf(turn), more: turn.moreByCommands ?? 0 }

/**
 * Whether a file lies where people keep theirs, below their home folder: in no hidden folder, which are for programs. An
 * agent may work on such files outside its project once the person allows it.
 */
export const isInSight = (path: string, home: string): boolean =>
  home !== '' && path.startsWith(home) && /^(?:[/\\][^./\\][^/\\]*)+$/.test(path.slice(home.length))

/** A turn whose files have other paths by now. */
export const withPaths = (turn: TurnChanges, pathNow: (path: string) => string): TurnChanges => ({
  ...turn,
  files: turn.files.map(file => ({ ...file, path: pathNow(file.path) })),
  ...(turn.byCommands && { byCommands: turn.byCommands.map(pathNow) }),
})

/** A shell command that an agent ran. */
export type CommandEntry = {
  readonly id: string
  readonly at: Timestamp
  readonly agentId: string
  readonly taskId?: string
  readonly command: string
  readonly cwd: string
  /** Absent until it ended. */
  readonly ok?: boolean
}

/** A file that an agent wrote. */
export type OutputEntry = {
  /** Absolute. */
  readonly path: string
  readonly agentId: string
  /** The tool that wrote it. */
  readonly tool: string
  readonly at: Timestamp
  /** Set when the file is a document. */
  readonly docId?: string
}

/** A card's own checkout. */
export type WorktreeRecord = {
  /** Where the card works, as an absolute path: the project's folder within the checkout. */
  readonly path: string
  /** The checkout's own folder, for a project that lies below its repository's top. */
  readonly top?: string | undefined
  readonly branch: string
  /** The branch it was cut from and lands on. */
  readonly base: string
  /**
   * The remote to which its work is offered as a pull request. Its branch stands on the base as that has it, without what
   * the person hasn't pushed.
   */
  readonly remote?: string | undefined
  /** How its pull request stood when GitHub was last asked. */
  readonly pr?: PrStanding | undefined
  /** A person has approved it as it is, also over those who ask for changes on GitHub. */
  readonly approved?: true | undefined
  /** The agent session to resume here, by agent. */
  readonly sessions: Readonly<Record<string, string>>
  /** How it was set up, in a line. */
  readonly setup: string
  /** Its work isn't to land by itself without a review: a conflict came between, or it is a job for the checker. */
  readonly unreviewed?: true | undefined
  /** The commit with which a teammate has landed the same card, and whether the person wants this to land over it. */
  readonly theirs?: { readonly sha: string; readonly isOver?: true } | undefined
  /** Since when it is to land, */
  readonly landAsked?: Timestamp | undefined
  /** the commit that its landing has made, */
  readonly landedAs?: string | undefined
  /** and how it has, while the checkout is still to be removed. */
  readonly merged?: LandingRoute
  /** Why the person's last wish for it came to nothing. */
  readonly refusal?: string | undefined
}

/** The tokens used in one day. */
export type DayTokens = {
  readonly input: number
  readonly output: number
  readonly cacheRead: number
  readonly cacheWrite: number
  /** How many of all these have no known price. */
  readonly unpriced?: number
}
