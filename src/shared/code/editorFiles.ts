/** What both halves know of the files that the code editor opens. */

/** The whole message of a save that was refused because somebody else changed the file since it was read. */
export const CHANGED_ON_DISK = 'CHANGED_ON_DISK'

/** In bytes. */
export const LARGEST_EDITED = 2 * 1024 * 1024
