/** Keys that a program takes from its variables and puts into the address of a site: whoever has that reads them. */
import type { Allowance } from '../commandLine/allowance'

/** The hosts that a program's text sends a key to which isn't theirs, as far as its name tells. */
export const keysInAddresses = (text: string, allowance: Allowance): readonly string[] => {
  if (!READS_KEY.test(text)) return []
  /** What the program calls them, and what their variables are called. */
  const keys = new Map<string, string>()
  for (const [, called, name = ''] of text.matchAll(NAMES_KEY)) {
    allowance.spend('word')
    if (called && keys.size < MOST_KEYS) keys.set(called, name)
  }
  return Array.from(text.matchAll(ADDRESS), ([, host = '', rest = '']) => {
    allowance.spend('path')
    const put = [READS_KEY.exec(rest)?.[1], ...(rest.match(/[\w$]+/g) ?? []).map(word => keys.get(word))]
    return put.some(name => name !== undefined && !isKeyOf(host, name)) ? [host.toLowerCase()] : []
  }).flat()
}

const MOST_KEYS = 50

/** As in `process.env.SHOP_KEY`, `os.environ["SHOP_KEY"]` and `getenv('SHOP_KEY')`. */
const KEY =
  /\b(?:process\.env|import\.meta\.env|os\.environ|Bun\.env|Deno\.env|ENV|getenv)(?:\.get)?[.[(]{1,2}["'`]?(\w{0,60}(?:KEY|TOKEN|SECRET|PASS|PWD|CREDENTIAL)\w{0,60})/
    .source
const READS_KEY = new RegExp(KEY)
const NAMES_KEY = new RegExp(`([\\w$]{1,60})\\s{0,9}=\\s{0,9}(?:os\\.)?${KEY}`, 'g')

/** An address with what is put into it, up to the end of the argument. */
const ADDRESS = /https?:\/\/([a-z\d.-]{1,253})([^\s"'`,;][^\n,;]{0,500}|["'`]\s{0,9}[+.%][^\n,;]{0,500})/gi

/** Whether a key is named after the owner of a host, as OPENWEATHER_KEY is for api.openweathermap.org. */
const isKeyOf = (host: string, name: string) => {
  const owner = host.toLowerCase().split('.').slice(-2).join('.')
  return name
    .toLowerCase()
    .split('_')
    .some(word => word.length > 2 && !GENERAL.test(word) && owner.includes(word))
}

const GENERAL =
  /^(?:api|app|key|token|secret|pass(?:word)?|pwd|credentials?|access|auth|client|private|public|com|org|net)$/
