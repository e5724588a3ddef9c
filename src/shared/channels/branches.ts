/**
 * The channels of branches and of what a project's folder holds: switching, the work branch and promoting
 * it, both sides of a changed file, the kind of project, Claude Code's configuration, and text search.
 */
import type { DetectedPart } from '../agents/projectProfile'
import type { Timestamp } from '../basics/timestamp'
import type { FileChange } from './git'

/** What opening a pull request needs to know. */
export type BranchInfo = {
  /** Absent when no branch is checked out. */
  readonly current?: string
  /** The local ones. */
  readonly branches: readonly string[]
  /** Where pull requests go. */
  readonly base: string
  readonly hasRemote: boolean
  readonly remoteUrl?: string
  /** GitHub's command-line program is installed and signed in. */
  readonly ghReady: boolean
}

export type Branch = {
  /** A remote branch's name begins with its remote: "origin/feature". */
  readonly name: string
  readonly remote: boolean
  readonly current: boolean
  /** Against its upstream, in commits. */
  readonly ahead: number
  readonly behind: number
  readonly upstream?: string
}

/** What a folder's repository is and where it stands. */
export type RepoState = {
  /** The folder is inside a working tree; when it isn't, the rest is empty. */
  readonly git: boolean
  /** "owner/name" when its remote says so, or else the folder's name. */
  readonly repo: string
  readonly remoteUrl?: string
  /** Absent when no branch is checked out. */
  readonly current?: string
  readonly base?: string
  readonly branches: readonly Branch[]
  /** How many tracked files have changes, the app's own aside. */
  readonly dirty: number
  readonly hasCommits: boolean
  /** The branch on which the project's settings let finished work land. */
  readonly workBranch?: string
  /** Where that branch stands against the base, in commits. */
  readonly work?: {
    readonly branch: string
    readonly exists: boolean
    readonly ahead: number
    readonly behind: number
  }
  /** Work can land through pull requests. */
  readonly canPr: boolean
  /** The newest stash of edits that were left on the current branch when the folder went to another, by its commit. */
  readonly leftEdits?: string
}

/** The changed files that kept the branch from being switched; empty when it was. */
export type CheckoutAnswer = { readonly dirty?: number; readonly files?: readonly string[] }

/** What promoting the work branch would bring to the base, and whether it may run now. */
export type PromoteInfo = {
  readonly work: string
  readonly base: string
  /** The work branch's newest commit. */
  readonly headSha?: string
  /** Newest first. */
  readonly commits: readonly { readonly sha: string; readonly subject: string }[]
  /** The cards that those commits landed. */
  readonly cards: readonly { readonly id: string; readonly title: string }[]
  /** Empty when the project has no checks. */
  readonly checksCommand: string
  /** The last run of that command. */
  readonly checks?: PromoteChecks
  /** The checks are running. */
  readonly running?: true
  readonly via: 'pr' | 'merge'
  readonly gate: {
    readonly ok: boolean
    /** Why it may not, in a sentence. */
    readonly reason?: string
  }
}

export type PromoteChecks = {
  /** The commit they ran on. */
  readonly sha: string
  readonly ok: boolean
  /** The end of what they printed. */
  readonly output: string
  readonly command: string
  readonly at: Timestamp
}

/** The pull request that was opened for the work branch, or that it was merged. */
export type Promoted = { readonly prUrl: string } | { readonly merged: true }

/** What a branch adds on top of a base: committed work, and for a card's branch all that is in its checkout. */
export type BranchDiff = {
  /** The branch compared with: the remote's copy where there is one. */
  readonly base: string
  readonly files: readonly FileChange[]
  /** Newest first. */
  readonly commits: readonly BranchCommit[]
}

export type BranchCommit = {
  /** Short. */
  readonly hash: string
  readonly subject: string
  readonly author: string
  /** In git's words, such as "2 hours ago". */
  readonly when: string
}

/** Which two sides of a file to compare. */
export type DiffMode =
  | GitDiffMode
  /** What one turn of an agent found, and what it left. The file is named from the project's folder. */
  | { readonly kind: 'turn'; readonly turnId: string }

export type GitDiffMode =
  /** What is staged, and the file on disk. */
  | { readonly kind: 'working' }
  /** The last commit, and what is staged. */
  | { readonly kind: 'staged' }
  /** Where the branch left the base, and the branch's end; the checked-out branch without a head. */
  | { readonly kind: 'branch'; readonly base: string; readonly head?: string }

/** Both sides of a file; empty where the file doesn't exist, and for a binary file. */
export type FileVersions = {
  readonly original: string
  readonly modified: string
  readonly binary: boolean
  /** What is on disk is a link, and the text says where it leads. */
  readonly isLink?: true
}

/** A first guess at what a folder holds. */
export type ProjectGuess = {
  readonly kind?: 'mobile' | 'infra' | 'data' | 'web' | 'backend' | 'design' | 'business' | 'research'
  /** What gave it away, shown to the person. */
  readonly reasons: readonly string[]
}

export type ProjectParts = {
  readonly parts: readonly DetectedPart[]
  /** The files of instructions that the folder has: AGENTS.md and CLAUDE.md. */
  readonly agentsMd: boolean
  readonly claudeMd: boolean
}

/** What Claude Code's own configuration brings to a project's agents. */
export type ClaudeConfig = {
  /** The instruction files, as absolute paths. */
  readonly claudeMd: readonly string[]
  readonly agents: readonly ClaudeSubagent[]
  readonly skills: readonly string[]
  /** With their slash. */
  readonly commands: readonly string[]
  readonly mcpServers: readonly string[]
  /** The events that have hooks. */
  readonly hooks: readonly string[]
  /** The person's own configuration is in it, not only the project's. */
  readonly userConfig: boolean
}

export type ClaudeSubagent = {
  readonly name: string
  readonly description: string
  readonly model?: string
  readonly prompt: string
  /** Absolute. */
  readonly path: string
}

export type SearchOptions = { readonly caseSensitive?: boolean; readonly regex?: boolean }

/** A search gives no more. */
export const MOST_MATCHES = 500

export type SearchMatch = {
  /** Relative to the project's folder. */
  readonly path: string
  /** From 1. */
  readonly line: number
  readonly text: string
}

export type BranchesRequests = {
  'git:branchInfo': (projectId: string) => BranchInfo
  /** Switches to the new branch too, with all uncommitted work. */
  'git:createBranch': (projectId: string, name: string) => void
  'git:switchBranch': (projectId: string, name: string) => void
  'git:repoState': (projectId: string) => RepoState
  /** Switches unless tracked files have changes; `keep` says what to do with those. */
  'git:checkout': (projectId: string, name: string, keep?: 'commit' | 'stash') => CheckoutAnswer
  /** Puts edits that were stashed for a switch back into the folder. */
  'git:bringBackEdits': (projectId: string, stash: string) => void
  /** Gives what the person is to know of files that are left out. */
  'git:turnOn': (projectId: string) => string | undefined
  /** Whether version control was turned on now. Never fails. */
  'git:turnOnQuietly': (projectId: string) => boolean
  'git:ensureWorkBranch': (projectId: string, name: string) => void
  'git:promoteInfo': (projectId: string) => PromoteInfo
  /** Runs the project's checks on the work branch to their end. */
  'git:promoteChecks': (projectId: string) => PromoteInfo
  /** With `via` it is the way that the person saw, also when GitHub has gone or come since. */
  'git:promote': (projectId: string, via?: PromoteInfo['via']) => Promoted
  'git:branchDiff': (projectId: string, base: string, head?: string) => BranchDiff
  'git:branchFileDiff': (projectId: string, base: string, file: string, head?: string) => string
  /** The old side of a renamed file is found under the name `from`; that of one in conflict is the last commit's. */
  'git:versions': (projectId: string, file: string, mode: DiffMode, from?: string) => FileVersions
  /** Takes a file's diff header with the one hunk to undo. */
  'git:discardHunk': (projectId: string, patch: string) => void

  'project:detect': (projectId: string) => ProjectGuess
  'project:parts': (projectId: string) => ProjectParts
  'claude:config': (projectId: string) => ClaudeConfig
  'files:grep': (projectId: string, query: string, options?: SearchOptions) => readonly SearchMatch[]
}
