/**
 * The channels of what leaves the app, or comes back: documents, packs of agents, costs, the board and the
 * changelog. Those that save a file ask the person where, and answer null when they choose nothing.
 */
import type { KeptCalls } from '../accounts/costs'
import type { ChangelogEntry } from '../board/changelog'
import type { SharedDoc } from '../documents/notes'

type ChangelogPage = {
  /** Oldest first. */
  readonly entries: readonly ChangelogEntry[]
  /** How many there are in all. */
  readonly total: number
}

/** The `limit` entries before the one at the index `before`; by default all, up to the last. */
type PageRange = { readonly before?: number; readonly limit?: number }

type BoardExport = {
  /** Only this sprint's cards. */
  readonly sprintId?: string
  /** Show what the cards cost. */
  readonly costs?: boolean
}

export type ExportsRequests = {
  /** What other projects on this computer share. */
  'docs:shared': (projectId: string) => readonly SharedDoc[]
  /** Where it was saved. With a target nobody is asked. A project's name picks among the documents that others share. */
  'docs:export': (
    projectId: string,
    documentId: string,
    format: 'pdf' | 'docx',
    target?: string,
    projectName?: string,
  ) => string | null
  /** How many agents went into the pack. */
  'team:export': (projectId: string) => number | null
  /** The names of the agents that came with the pack. */
  'team:import': (projectId: string) => readonly string[] | null
  'costs:records': (projectId: string) => KeptCalls
  /** Takes the name for the file, and its text. */
  'costs:exportCsv': (projectId: string, name: string, csv: string) => string | null
  'changelog:page': (projectId: string, range?: PageRange) => ChangelogPage
  'board:export': (projectId: string, options: BoardExport) => string | null
}
