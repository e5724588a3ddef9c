import { tmpdir } from 'node:os'
import { claudeProjects, isNameOf } from '../../files/claudeFolders'
import { above, isInside, resolvePath, type ShellPlace } from '../commandLine/paths'
import type { Disk } from './disk'

/** The folders that each path of a step is compared with. All are whole paths. */
export type KnownPlaces = {
  /** The working folders, the turn's own and the project's: as they are written, and where they really are. */
  readonly own: readonly string[]
  /** Where a step may write, as written: there, and in the folders for temporary files. */
  readonly writable: readonly string[]
  /** Where those really are. */
  readonly reallyWritable: readonly string[]
  /** Where it reads without asking, the places of tools aside. */
  readonly readable: readonly string[]
  /** Where only installed programs and their caches lie. */
  readonly tools: readonly string[]
  /** The home folder, by all its names. */
  readonly homes: readonly string[]
  /** The person's other projects. */
  readonly otherProjects: readonly string[]
  /** Those of them in the working folders that are no part of the same repository: a client's folder may lie in another client's. */
  readonly othersWithin: readonly string[]
  /** Where Claude Code keeps what was said and read in each project, and the part of it that is this project's. */
  readonly conversations: readonly string[]
  readonly isOwnConversation: (name: string) => boolean
}

/** Works them out for one step. */
export const knownPlaces = (
  roots: readonly string[],
  { folder, home }: ShellPlace,
  disk: Disk,
  otherProjects: readonly string[] = [],
): KnownPlaces => {
  const whole = (paths: readonly string[]) => paths.map(path => resolvePath(folder, path))
  const byAllNames = (paths: readonly string[]) => [...new Set([...paths, ...paths.map(disk.followLinks)])]
  const writable = whole([...roots, ...SCRATCH])
  const own = byAllNames(whole(roots))
  const conversations = byAllNames([
    resolvePath(home, claudeProjects()),
    ...SCRATCH.map(place => resolvePath(place, `claude-${process.getuid?.() ?? ''}`)),
  ])
  const others = byAllNames(whole(otherProjects)).filter(each => !own.includes(each))
  return {
    own,
    otherProjects: others,
    othersWithin: others.filter(each => isInside(each, own, disk) && !isPartOfRepository(each, disk)),
    conversations,
    isOwnConversation: name => own.some(root => isNameOf(root, name)),
    writable,
    reallyWritable: writable.map(disk.followLinks),
    // Of the conversations, all but the project's own are refused first.
    readable: byAllNames([...writable, ...whole(['/private/var/folders']), ...conversations]),
    tools: [...whole(SYSTEM), ...HOME_TOOLS.map(place => resolvePath(home, place))],
    homes: byAllNames([home]),
  }
}

/** Whether a folder belongs to a repository around it. The history of a submodule or a further checkout lies with that one's. */
const isPartOfRepository = (folder: string, { exists }: Disk): boolean =>
  !exists(`${folder}/.git/HEAD`) && above(folder).some(each => exists(`${each}/.git`))

/** The folders for temporary files. */
const SCRATCH = [tmpdir(), '/tmp', '/private/tmp', '/var/folders']

const SYSTEM = [
  ...'/usr /bin /sbin /opt /System /Library /Applications /dev /etc /private/etc /nix C:/Windows'.split(' '),
  'C:/Program Files',
  'C:/Program Files (x86)',
]

/** Where tools keep their programs and caches in the home folder. */
const HOME_TOOLS =
  '.npm .cache .local/bin .local/lib .local/share/uv .local/share/pipx .local/share/virtualenvs .local/share/mise .local/pipx .pyenv .nvm .volta .fnm .cargo .rustup .bun .deno .rbenv .gem .asdf .yarn .pnpm-store .gradle .m2 go/pkg Library/Caches Library/pnpm Library/Python Library/Developer .swiftpm .conda miniconda3 anaconda3 .bundle .claude/skills .claude/plugins'.split(
    ' ',
  )
