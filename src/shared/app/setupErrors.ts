/** What a person reads when a tool couldn't be installed. */
import type { SetupTool } from '../channels/setup'
import { SYSTEM } from './systemWords'

/**
 * The messages put these labels both mid-sentence and at the start, as in "Git didn't finish
 * installing", so a label must read well in either place.
 */
export const MAC_TOOL_LABEL: Readonly<Record<SetupTool, string>> = {
  xcode: "Apple's developer tools",
  git: 'Git',
  node: 'Node.js',
}

/** One plain sentence for whatever an installer printed. */
export const plainSetupError = (tool: SetupTool, raw: string): string => {
  // The label is worked into the sentences, so their table is built anew on each call.
  const label = MAC_TOOL_LABEL[tool]
  // Rows are tried from the top, so their order decides when a text fits several: "network timed
  // out" gives the sentence about the connection, not the later one about an unfinished install.
  // Text that fits no row, an empty one included, gets the general sentence. The raw text itself
  // is never part of the result, which is why that sentence points to Details.
  return (
    sentences(label).find(([words]) => words.test(raw))?.[1] ??
    `Couldn't install ${label}. Try again, or open Details to see what went wrong.`
  )
}

/** The first that fits is taken. */
const sentences = (label: string): readonly (readonly [words: RegExp, sentence: string])[] => [
  [
    /ENOTFOUND|EAI_AGAIN|getaddrinfo|ECONNRESET|ECONNREFUSED|ETIMEDOUT|network|Could not resolve host|Failed to connect|offline/i,
    `Couldn't reach the internet to download ${label}. Check your connection, then try again.`,
  ],
  [/ENOSPC|No space left/i, `Your ${SYSTEM.computer} is out of disk space. Free some up, then try again.`],
  [
    /not currently available from the Software Update server|can't install the software because it is not currently available/i,
    "Apple's servers don't have the developer tools right now. Try again later, or download them from https://developer.apple.com/download/all.",
  ],
  [
    /already locked|another active Homebrew/i,
    'Homebrew is busy with another install. Let it finish, then try again.',
  ],
  [
    /EACCES|permission denied|Operation not permitted|not writable|must be run as root|Need sudo|administrator/i,
    `Your ${SYSTEM.computer} didn't allow the install. It may need an administrator account: ask whoever manages this ${SYSTEM.computer}, then try again.`,
  ],
  [
    /timed out|didn't finish/i,
    `${label} didn't finish installing. If an installer window is still open, finish there, then press Check again.`,
  ],
  [/cancel/i, `The install was cancelled. Press Set up my ${SYSTEM.computer} to start it again.`],
]
