/** What the words of a program mean. */
import { stripVTControlCharacters } from 'node:util'
import { messageOf } from '../../../../shared/basics/messageOf'
import { fieldsOf } from '../../../../shared/basics/shapes'
import { NEEDS_SIGN_IN, textOf } from '../../../runtimes/acp/protocol'

const REFUSALS = [
  /model[^.\n]{0,80}\bnot supported\b/i,
  /not supported[^.\n]{0,40}\bmodel\b/i,
  /unsupported model|model_not_found/i,
  /(?:no|not have) access to (?:the |this )?model/i,
]

/** Whether a text says that the person's plan doesn't include the model. */
export const modelRefused = (text: string): boolean =>
  // A model's name has full stops of its own.
  REFUSALS.some(refusal => refusal.test(text.replaceAll(/(?<=\d)\.(?=\d)/g, '')))

/** Codex puts these lines into its reply when it doesn't know a model. */
export const stripEngineWarnings = (text: string): string =>
  text.replaceAll(/^[ \t]*warning:[ \t]*model metadata.*(?:\r?\n|$)/gim, '')

/** It also repeats there, in one piece, why the app refused a step. */
export const isHookNotice = (piece: string): boolean =>
  /^\s*PreToolUse hook blocked the tool call/.test(piece)

/** What a failure says. Codex's message is only "Internal error", and the sentence is in its data. */
export const failureText = (error: unknown): string => {
  const message = withoutLog(messageOf(error))
  const detail = textOf(fieldsOf(fieldsOf(error).data).message)?.trim()
  if (!detail || message.includes(detail)) return message
  return message === 'Internal error' ? detail : `${message}: ${detail}`
}

/** Codex adds the last lines of its log, in a terminal's colours, and they mostly speak of something else. */
const withoutLog = (text: string): string => {
  const [first = '', ...others] = stripVTControlCharacters(text).split('\n')
  return [first, ...others.filter(line => !LOG_LINE.test(line))].join('\n').trim()
}

const LOG_LINE = /^(?:\d{4}-\d\d-\d\dT\S+ |(?:WARN(?:ING)?|INFO|DEBUG)\b|\[[A-Z_]+\] )/

export const needsSignIn = (error: unknown): boolean =>
  fieldsOf(error).code === NEEDS_SIGN_IN || /auth/i.test(failureText(error))
