/** The messages of the live connection: JSON arrays, but for broadcasts, which are binary and start with lengths. */

export type Frame = {
  readonly joinRef: string | null
  readonly ref: string | null
  readonly topic: string
  readonly event: string
  readonly payload: unknown
}

export type Broadcast = { readonly joinRef: string; readonly ref: string; readonly topic: string } & {
  /** The same message, as the others get it. */
  readonly relayed: Buffer
}

const FROM_CLIENT = 3
const TO_CLIENT = 4

export const readFrame = (text: string): Frame => {
  const [joinRef, ref, topic, event, payload] = JSON.parse(text)
  return { joinRef, ref, topic, event, payload }
}

export const writeFrame = ({ joinRef, ref, topic, event, payload }: Frame): string =>
  JSON.stringify([joinRef, ref, topic, event, payload])

/**
 * Seven bytes come first: the kind, five lengths and the encoding. With lengths 1, 1, 4, 3, 0 the
 * topic is bytes 9 to 12, the event 13 to 15, and the payload starts at 16. The relayed header is
 * then 4, 4, 3, 0, without the sender's two refs.
 */
export const readBroadcast = (bytes: Buffer): Broadcast => {
  const [kind, ...sizes] = bytes.subarray(0, 6)
  const encoding = bytes.subarray(6, 7)
  if (kind !== FROM_CLIENT) throw new Error(`Unknown kind of message: ${kind}`)
  let at = 7
  // Each slice moves `at` on, so the order of the names must match that of the lengths.
  const [joinRef, ref, topic, event, about] = sizes.map(size => bytes.subarray(at, (at += size)))
  // An empty part is still a buffer and passes; only a missing length leaves one undefined.
  if (!joinRef || !ref || !topic || !event || !about) throw new Error('The message is too short.')
  const header = Buffer.from([TO_CLIENT, topic.length, event.length, about.length])
  return {
    joinRef: joinRef.toString(),
    ref: ref.toString(),
    topic: topic.toString(),
    relayed: Buffer.concat([header, encoding, topic, event, about, bytes.subarray(at)]),
  }
}
