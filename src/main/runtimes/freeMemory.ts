import { freemem, totalmem } from 'node:os'

const GB = 1024 ** 3

/** The computer's free memory in GB: at least half of all, since some systems count cached files as used. */
export const freeMemGb = (): number => Math.max(freemem(), totalmem() / 2) / GB
