/** The owner's private stores: passwords, sign-ins, keys, browsers' data, mail and messages. Agents never read them. */

/** By the folder of the home folder in which they lie. */
const PLACES: readonly (readonly [folder: string, names: string])[] = [
  ['', '.ssh, .aws, .codex, .gnupg, .netrc, .git-credentials, .kube, .pgpass, .npmrc, .pypirc, .claude.json'],
  ['', '.docker/config.json, .claude/.credentials.json, .config/gcloud, .config/gh'],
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

/** What the agent hears that tried. */
export const REFUSED_MESSAGE =
  "That's one of the owner's private stores (passwords, sign-ins, keys, browser data, mail or messages). The team never reads those. Carry on without it, or ask the owner to put what you need in the business's folder."
