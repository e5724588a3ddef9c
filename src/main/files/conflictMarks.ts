/** A file as git leaves it when a merge has a conflict in it. */

const CONFLICT =
  /^<{7}(?: .*)?\r?\n([^]*?)^(?:\|{7}(?: .*)?\r?\n[^]*?^)?={7}\r?\n([^]*?)^>{7}(?: .*)?(?:\r?\n|$)/gm

export const hasConflictMarks = (text: string): boolean => /^<{7}(?: |\r?$)/m.test(text)

/** The text with this side's lines in every conflict, and with the other side's. */
export const conflictSides = (text: string): readonly [ours: string, theirs: string] => [
  text.replaceAll(CONFLICT, '$1'),
  text.replaceAll(CONFLICT, '$2'),
]

/** What stands outside all conflicts. */
export const agreedText = (text: string): string => text.replaceAll(CONFLICT, '')
