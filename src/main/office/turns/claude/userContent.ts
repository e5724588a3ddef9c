/** A message with its files, as the model's service takes it. */
import { readFileSync } from 'node:fs'
import type { Attachment } from '../../../../shared/chat/chat'
import type { QueueItem } from '../../agents/liveAgent'
import type { Content } from './turnInput'

type Block = Exclude<Content, string>[number]

/** Larger files are only named: the agent can open them itself. */
const MOST_INLINE_BYTES = 5 * 1024 ** 2

const IMAGE_TYPES = ['image/png', 'image/jpeg', 'image/gif', 'image/webp'] as const

/** Longer texts would fill the agent's context. */
const MOST_TEXT_BYTES = 200_000

/**
 * What an agent is told by a queued turn: its prompt, the files sent along, and what the app adds. On another computer
 * (`isAway`) it can't open the files that are saved here, so texts go along whole.
 */
export const userContent = (
  { prompt, attachments = [], appNote }: Pick<QueueItem, 'prompt' | 'attachments' | 'appNote'>,
  isAway = false,
): Content => {
  if (!attachments.length) return [prompt, appNote].filter(Boolean).join('\n\n')
  const blocks = attachments.map(file => fileBlock(file) ?? (isAway ? wholeText(file) : undefined))
  const files = attachments.map(({ name, path, mime }, at) => {
    const type = mime || 'unknown type'
    if (!isAway) return `- ${path} (${type})`
    return `- ${name} (${type}${blocks[at] ? '' : "; it didn't come along, so say that you can't open it"})`
  })
  const list = [isAway ? 'Attached files:' : 'Attached files (saved on disk):', ...files].join('\n')
  return [
    ...blocks.flatMap(block => block ?? []),
    textBlock(`${prompt || '(See attached files.)'}\n\n${list}`),
    ...(appNote ? [textBlock(appNote)] : []),
  ]
}

/** Nothing for a file that is no text, or is too long. */
const wholeText = ({ name, path, size }: Attachment): Block | undefined => {
  if (size > MOST_TEXT_BYTES) return undefined
  try {
    const text = new TextDecoder('utf-8', { fatal: true }).decode(readFileSync(path))
    return text.includes('\0') ? undefined : textBlock(`${name}:\n\n${text}`)
  } catch {
    return undefined
  }
}

const textBlock = (text: string): Block => ({ type: 'text', text })

/** A picture or a PDF for the model to see at once; nothing for other files, nor for an empty one, which it refuses. */
const fileBlock = ({ path, mime, size }: Attachment): Block | undefined => {
  if (!size || size > MOST_INLINE_BYTES) return undefined
  const imageType = IMAGE_TYPES.find(type => type === mime)
  if (!imageType && mime !== 'application/pdf') return undefined
  const data = readBase64(path)
  if (data === undefined) return undefined
  return imageType
    ? { type: 'image', source: { type: 'base64', media_type: imageType, data } }
    : { type: 'document', source: { type: 'base64', media_type: 'application/pdf', data } }
}

const readBase64 = (path: string): string | undefined => {
  try {
    return readFileSync(path, 'base64')
  } catch {
    return undefined // The person removed it while the message waited. The agent finds that out from its path.
  }
}
