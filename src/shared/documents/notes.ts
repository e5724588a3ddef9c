/** Notes: the person's own, the team's, and the documents that agents make. */
import type { Timestamp } from '../basics/timestamp'

/** One note or document. */
export type Note = {
  readonly id: string
  readonly title: string
  /** Markdown. */
  readonly body: string
  readonly cardIds: readonly string[]
  readonly createdAt: Timestamp
  readonly updatedAt: Timestamp
  /** "me", an agent's id or "teammate:<user id>". */
  readonly updatedBy?: string
  /** "me" or an agent's id. */
  readonly createdBy?: string
  /** Who may read a document: this project, or the other open projects too. */
  readonly visibility?: 'project' | 'workspace'
  /** A scratchpad that only its writer sees. */
  readonly individual?: true
  /** A note that an agent wrote for the whole team, without a card. */
  readonly team?: true
  /** "document" for a deliverable. */
  readonly kind?: 'document'
  /** The agent that keeps the document. */
  readonly ownerId?: string
  /** The chat or the card that the document came from. */
  readonly source?:
    { readonly kind: 'chat'; readonly agentId: string } | { readonly kind: 'card'; readonly cardId: string }
}

/** What is to change in a note; without an id it is a new one. */
export type NotePatch = Partial<Omit<Note, 'individual'>> & { readonly individual?: boolean | undefined }

/** A document of another project, which this one may only read. */
export type SharedDoc = Note & {
  readonly projectId: string
  readonly projectName: string
  /** The other project's, from which the paths in the text count. */
  readonly folder: string
  readonly readOnly: true
}

/** Whether a note is an agent's document: shown in Documents and offered to other projects. */
export const isAgentDoc = (note: Pick<Note, 'team' | 'ownerId' | 'source'>): boolean =>
  !note.team && (Boolean(note.ownerId) || note.source !== undefined)

/** Whether a note is the person's or a teammate's own. */
export const isScratchpad = (note: Pick<Note, 'team' | 'ownerId' | 'source'>): boolean =>
  !note.team && !isAgentDoc(note)
