/** Spots shell commands that read the app's own data, for which agents have better tools. */
import { DATA_FOLDER } from '../../../shared/app/brand'

/** One simple command of a shell line: its words, and the files that its output goes to. */
type Command = { readonly words: readonly string[]; readonly redirects: readonly string[] }

/**
 * Whether a shell line, split into its commands, only looks at the app's own data. One that also does something
 * else doesn't count, because no tool can take its place. `dataFolders` are absolute.
 */
export const readsAppData = (commands: readonly Command[], dataFolders: readonly string[]): boolean =>
  commands.every(command => command.redirects.length === 0 && READERS.has(programOf(command))) &&
  commands.some(({ words }) => words.some(word => dataFolders.some(folder => pointsInto(folder, word))))

const pointsInto = (folder: string, word: string) => {
  const name = lastPart(folder)
  // Cards' checkouts lie below a folder of the same name. They are the agents' to work in, like any project.
  const place = word.replace(CHECKOUT, '')
  if (OWN_FILES.some(file => `${place}/`.includes(`${name}/${file}/`))) return false
  return place.includes(`${name}/`) || place.endsWith(name) || place.includes(folder)
}

const CHECKOUT = new RegExp(`^.*\\${DATA_FOLDER}/worktrees/[^/]+/[^/]+`, 's')

/** No tool shows these: what the person sent along, and what agents are told to look up. */
const OWN_FILES = ['files', 'uploads', 'claims.json', 'facts.md']

/** The first word that sets no variable, without its folder. */
const programOf = ({ words }: Command) => lastPart(words.find(word => !/^\w+=/.test(word)) ?? '')

const lastPart = (path: string) => path.slice(Math.max(path.lastIndexOf('/'), path.lastIndexOf('\\')) + 1)

const READERS = new Set(
  'cat head tail less more grep rg egrep jq ls find sed awk wc node python3 python'.split(' '),
)
