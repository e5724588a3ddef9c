/** What "/drive" asks for: who may drive the lead, and for how long. */
import type { TeamMember } from './teamServer'

type DriveCommand = { readonly driver: TeamMember; readonly minutes: number }

const USUAL_MINUTES = 60

/**
 * Reads what follows the command, such as "@Sam 30". Of the members whose names stand there, one that was picked from
 * the menu counts, else the longest name: "@Sam Lee" isn't Sam. Nothing when nobody is named.
 */
export const readDriveCommand = (
  said: string,
  members: readonly TeamMember[],
  pickedIds: readonly string[] = [],
): DriveCommand | undefined => {
  const named = members
    .filter(({ name }) => name && mentionOf(name).test(said))
    .toSorted((a, b) => b.name.length - a.name.length)
  const driver = named.find(({ userId }) => pickedIds.includes(userId)) ?? named[0]
  if (!driver) return undefined
  const [minutes] = said.replace(mentionOf(driver.name), ' ').match(/\d+/) ?? []
  return { driver, minutes: minutes ? Number(minutes) : USUAL_MINUTES }
}

/** The name after an "@", in any case and up to a word's end. */
const mentionOf = (name: string): RegExp =>
  new RegExp(`@${name.replaceAll(/[$()*+.?[\\\]^{|}]/g, String.raw`\$&`)}(?![\\p{L}\\p{N}_])`, 'iu')
