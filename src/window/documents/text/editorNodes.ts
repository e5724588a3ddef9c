/** A formatted text as the editor holds it, in plain data. `editor/formats.ts` says which nodes there are. */

export type Mark = { readonly type: string; readonly attrs?: Readonly<Record<string, unknown>> }

export type EditorNode = {
  readonly type: string
  readonly attrs?: Readonly<Record<string, unknown>>
  readonly content?: readonly EditorNode[]
  readonly marks?: readonly Mark[]
  readonly text?: string
}

/** The tag that breaks a line where Markdown has no sign for it. It is the only markup that means something here. */
export const BREAK_TAG = /^<br\s*\/?>$/i
