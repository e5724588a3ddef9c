import { withoutSignIns } from '../../../shared/permissions/webHosts'

/** What a password or a key is called, however its name goes on. */
const NAME = String.raw`(?:passw(?:or)?d|passphrase|secret|token|credential|(?:api|access|private)[-_]?key)[\w-]{0,40}`
/** What begins after a quote that closes is none: `echo "Token:"; rm -rf "build"`. */
const VALUE = String.raw`(?:"(?![\s&;|)])[^"]*"|'(?![\s&;|)])[^']*'|[^\s"'&;|)]+)`

const SECRETS = [
  // A header, to the end of its quotes, or where the next command begins.
  /(authorization["']?\s{0,9}:\s{0,9})(?:(?!;\s|\s[&;|])[^"'\n])+/gi,
  new RegExp(String.raw`(${NAME}["']?\s{0,9}[=:]\s{0,9})${VALUE}`, 'gi'),
  new RegExp(String.raw`(\s--?[\w-]{0,40}${NAME}\s{1,9})${VALUE}`, 'gi'),
  /(\s(?:-u|--user)[\s=]{0,9}["']?[^\s:"']{1,99}:)[^\s"']+/g,
  // Many services begin their keys in a way of their own, so that such a key is known wherever it stands.
  /\b([spr]k_(?:live|test)_|sk-|gh[oprsu]_|github_pat_|glpat-|xox[a-z]-|AKIA|AIza)(?=[\w-]*\d)[\w-]{16,}/g,
]

/** A command for where others may read it: without the passwords and keys in it, as far as one can tell them. */
export const withoutSecrets = (line: string): string =>
  SECRETS.reduce((text, secret) => text.replaceAll(secret, '$1…'), withoutSignIns(line))
