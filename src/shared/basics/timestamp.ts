/** A moment, in milliseconds since the epoch. */
export type Timestamp = number
