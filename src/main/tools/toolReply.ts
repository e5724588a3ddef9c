/** What an agent hears of its call of one of the app's tools. */
export type ToolReply = { readonly text: string; readonly isError?: true }

/** Nothing was done. The text says what to do instead. */
export const refusal = (text: string): ToolReply => ({ text, isError: true })

/** Records as the agent reads them. */
export const listing = (records: object): ToolReply => ({ text: JSON.stringify(records, null, 2) })
