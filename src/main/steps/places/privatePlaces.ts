/**
 * The owner's private stores: passwords, sign-ins, keys, browsers' data, mail and messages, and what agents of any project
 * have said and read. Agents never read them.
 */

/** By the folder of the home folder in which they lie. */
const PLACES: readonly (readonly [folder: string, names: string])[] = [
  ['', '.ssh, .aws, .codex, .gnupg, .netrc, .git-credentials, .kube, .pgpass, .npmrc, .pypirc, .claude.json'],
  ['', '.docker/config.json, .claude/.credentials.json, .config/gcloud, .config/gh'],
  // Conversations. Those of the project's own agents with Claude Code lie apart.
  ['.claude/', 'history.jsonl, todos, tasks, plans, shell-snapshots, file-history, paste-cache'],
  ['', '.gemini, .local/share/opencode, .local/share/goose, .config/goose'],
  // macOS
  ['Library/', 'Keychains, Mail, Messages, Cookies, Safari'],
  ['Library/Containers/', 'com.apple.Safari, com.apple.mail, com.1password.1password, com.bitwarden.desktop'],
  ['Library/Containers/', 'in.sinew.Enpass-Desktop'],
  ['Library/Group Containers/', 'group.com.apple.mail, 2BUA8C4S2C.com.1password'],
  ['Library/Application Support/', 'Google/Chrome, Chromium, BraveSoftware, Microsoft Edge, Arc, Vivaldi'],
  ['Library/Application Support/', 'com.operasoftware.Opera, Firefox, 1Password, Bitwarden, Dashlane'],
  ['Library/Application Support/', 'LastPass, KeePassXC'],
  // Linux
  ['', '.mozilla, .thunderbird, .password-store, .local/share/keyrings, snap/firefox, snap/chromium'],
  ['.config/', 'google-chrome, chromium, BraveSoftware, microsoft-edge, vivaldi, 1Password, Bitwarden'],
  // Windows
  ['AppData/Local/', 'Google/Chrome, Chromium, BraveSoftware, Microsoft/Edge, Vivaldi, 1Password'],
  ['AppData/Local/Microsoft/', 'Credentials, Vault'],
  ['AppData/Roaming/', 'Mozilla, Thunderbird, Opera Software, Bitwarden, KeePassXC'],
  ['AppData/Roaming/Microsoft/', 'Credentials, Protect'],
]

/** Their paths from the home folder. */
export const REFUSED: readonly string[] = PLACES.flatMap(([folder, names]) =>
  names.split(', ').map(name => folder + name),
)

/** A slash, or what stands between two parts of a path that a program joins. */
const THEN = /(?:[\\/]{1,2}|["'`]\)?\s{0,9}[,/+]\s{0,9}["'`][\\/]{0,2})/.source

/** Of the conversations with Claude Code, a program could read those of all projects. */
const IN_PROGRAMS = [...REFUSED, '.claude/projects']

const NAMED = new RegExp(
  `["'\`\\\\/](?:${IN_PROGRAMS.map(place => place.replaceAll('.', '\\.').replaceAll('/', THEN)).join('|')})(?![\\w.-])`,
  'i',
)
const HOME =
  /[hH]ome(?:[dD]ir|_dir|[pP]ath|[fF]older)?\b|HOME\b|USERPROFILE|expanduser|["'`\s=]~[\\/]|\/(?:home|Users|root)\//

/** In bytes. A longer one is no program that somebody wrote. */
export const LONGEST_PROGRAM = 1_000_000

/**
 * Whether a program's text names one of them. Projects have files of these names too, so it must also know the home
 * folder, however it puts the two together.
 */
export const namesPrivatePlace = (text: string, home: string): boolean =>
  ENVIRONMENT.test(text) || (NAMED.test(text) && (HOME.test(text) || text.includes(home)))

/** Where Linux shows what other programs know, such as the key that agents run on. */
export const ENVIRONMENT = /\/proc\/[^\s/]{1,99}\/environ\b/

/** What the agent hears that tried. */
export const REFUSED_MESSAGE =
  "That's one of the owner's private stores (passwords, sign-ins, keys, browser data, mail, messages or other projects' conversations). The team never reads those. Carry on without it, or ask the owner to put what you need in the business's folder."
