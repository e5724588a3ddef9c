/** The name that git gives to a content, as it is and with the line ends that a checkout may have changed. */
import { createHash } from 'node:crypto'

export const contentIds = (content: Buffer): readonly string[] =>
  [content, Buffer.from(content.toString('latin1').replaceAll('\r\n', '\n'), 'latin1')].map(bytes =>
    createHash('sha1').update(`blob ${bytes.length}\0`).update(bytes).digest('hex'),
  )
