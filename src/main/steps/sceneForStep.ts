import { homeFolder, loginName } from '../../shell/folders'
import { Allowance } from './commandLine/allowance'
import { isInside, type Person, resolvePath } from './commandLine/paths'
import { type Disk, diskForStep, type FileSystem } from './places/disk'
import { knownPlaces } from './places/knownPlaces'
import { programRisksForStep } from './programs/programRisks'
import type { StepScene } from './scene'

type Given = Partial<Person> & {
  /** Where the agent's shell is, after its earlier steps. */
  readonly startsIn?: string | undefined
  readonly files?: FileSystem
}

/**
 * The scene of one step that an agent is about to take; the next step needs a new one. Unless more is known, the
 * step starts in the first working folder.
 */
export const sceneForStep = (
  roots: readonly [string, ...string[]],
  known: Pick<StepScene, 'trusts' | 'ownServers'> &
    Partial<Pick<StepScene, 'isAgentsOwn'>> & { readonly otherProjects?: readonly string[] },
  { home = homeFolder(), user = loginName(), startsIn = roots[0], files }: Given = {},
): StepScene => {
  const allowance = new Allowance()
  const disk = diskForStep(allowance, files)
  const folder = asRootsAreWritten(resolvePath(roots[0], startsIn), roots, disk)
  const place = { folder, home: resolvePath(home, '.'), user }
  return {
    ...place,
    places: knownPlaces(roots, place, disk, known.otherProjects),
    disk,
    allowance,
    lines: new WeakMap(),
    trusts: host => {
      allowance.spend('command')
      return known.trusts(host)
    },
    isAgentsOwn: known.isAgentsOwn ?? (() => false),
    ownServers: known.ownServers,
    depth: 0,
    programRisks: programRisksForStep(),
    findings: new WeakMap(),
    inPrograms: [],
  }
}

/** A shell tells where it really is, also in a working folder that is reached through a link. */
const asRootsAreWritten = (folder: string, roots: readonly string[], disk: Disk): string => {
  for (const root of roots.map(path => resolvePath(path, '.'))) {
    if (isInside(folder, [root], disk)) return folder
    const real = disk.followLinks(root)
    if (isInside(folder, [real], disk)) return root + folder.slice(real.length)
  }
  return folder
}
