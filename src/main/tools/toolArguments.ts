import { isRecord } from '../../shared/basics/shapes'

/**
 * A posted message, or a list of them, with the arguments of its tool calls as the tools expect them. Many agents
 * leave the arguments out when a tool needs none, and send null for an input that they don't use.
 */
export const withSoundArguments = (posted: unknown): unknown => {
  if (Array.isArray(posted)) return posted.map(withSoundArguments)
  if (!isRecord(posted) || posted.method !== 'tools/call' || !isRecord(posted.params)) return posted
  return { ...posted, params: { ...posted.params, arguments: withoutNulls(posted.params.arguments ?? {}) } }
}

/** No tool takes null for a value. In a list it stays, for the tool to refuse: without it the others would move up. */
const withoutNulls = (value: unknown): unknown => {
  if (Array.isArray(value)) return value.map(withoutNulls)
  if (!isRecord(value)) return value
  const given = Object.entries(value).filter(([, input]) => input !== null)
  return Object.fromEntries(given.map(([name, input]) => [name, withoutNulls(input)]))
}
