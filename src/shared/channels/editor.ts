/** The channels of the editor: language servers, the runtimes agents run on, and editing a note together. */
import type { Timestamp } from '../basics/timestamp'
import type { Note } from '../documents/notes'

/** Whether the editor has a language server for a language. */
export type LanguageServerStatus =
  | { readonly supported: false }
  | {
      readonly supported: true
      readonly name: string
      readonly installed: boolean
      /** The command that installs it. */
      readonly install: string
    }

export type LanguageQuery = 'definition' | 'references' | 'hover'

/** A place in a file; lines and columns count from 1. */
export type CodeLocation = {
  /** Relative to the project's folder. */
  readonly path: string
  readonly line: number
  readonly col: number
  readonly endLine: number
  readonly endCol: number
}

/** A program that agents can run on. */
export type RuntimeOption = {
  readonly id: string
  readonly name: string
  /** What it is, in a line. */
  readonly note: string
  /** How to install it; absent for Claude. */
  readonly install?: string
  readonly installed: boolean
  readonly version?: string
}

/** A runtime with the command line to look for in place of its usual one. */
export type CustomRuntime = { readonly runtime: string; readonly command: string }

/** Where a text that several people write began. Only texts that began together can grow together. */
export type TextStart = {
  /** The same for everyone who begins with the same Markdown. */
  readonly id: number
  readonly at: Timestamp
}

/** What the windows that edit one note together tell each other. The bytes are in Base64. */
export type NoteCollabMessage = {
  /** The sender's id in the room. */
  readonly from: number
  /** How many changes it has sent by now, so that a lost one is missed. */
  readonly sent: number
  /** How many of each other window it has. Of those that have left nobody else may tell. */
  readonly heard?: readonly (readonly [id: number, changes: number])[]
  /** Absent while the sender doesn't write in a shared text yet. */
  readonly start?: TextStart
} & (
  | {
      /** Asks for everything that the sender lacks; `sv` says what it holds already. */
      readonly k: 'hello'
      readonly sv: string
      /** Counts what the sender has asked. */
      readonly ask?: number
    }
  | {
      /** The answer to one hello, with its count. */
      readonly k: 'sync'
      readonly to: number
      readonly data: string
      readonly ask?: number | undefined
    }
  | { /** A change of the text. */ readonly k: 'u'; readonly data: string }
  | { /** Who is there, and where their carets are. */ readonly k: 'aw'; readonly data: string }
)

/** What people write in a note. */
export type NoteTexts = Pick<Note, 'title' | 'body'>

export type EditorRequests = {
  'lsp:status': (language: string) => LanguageServerStatus
  'lsp:open': (projectId: string, path: string, language: string, text: string) => void
  /** Takes the whole new text. */
  'lsp:change': (projectId: string, path: string, language: string, text: string) => void
  'lsp:close': (projectId: string, path: string, language: string) => void
  /** A text for "hover", places for the others, null without an answer. */
  'lsp:query': (
    projectId: string,
    path: string,
    language: string,
    query: LanguageQuery,
    line: number,
    column: number,
  ) => string | readonly CodeLocation[] | null

  'agent:runtimes': (custom?: CustomRuntime) => readonly RuntimeOption[]

  /** A note as the engine has it, with all that was sent before; null when it is gone. */
  'notes:read': (projectId: string, noteId: string) => NoteTexts | null
  /** How the others see the person; null when the note can only be edited alone. */
  'notes:collab-join': (
    projectId: string,
    noteId: string,
  ) => { readonly name: string; readonly userId: string } | null
  'notes:collab-send': (projectId: string, noteId: string, message: NoteCollabMessage) => void
  'notes:collab-leave': (projectId: string, noteId: string) => void
}

export type EditorEvents = {
  'notes:collab-msg': (projectId: string, noteId: string, message: NoteCollabMessage) => void
  /**
   * The connection to the room is lost, or there again; what was said meanwhile is missing. `why` is for the person, who
   * may be in there no longer.
   */
  'notes:collab-room': (projectId: string, noteId: string, isThere: boolean, why?: string) => void
}
