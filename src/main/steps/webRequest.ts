/** Requests that programs make from the command line, and where they send something. */
import { isThisComputer, webAddress } from '../../shared/permissions/webHosts'
import { CURL_VALUES } from './places/changedPaths'
import type { Allowance } from './commandLine/allowance'
import type { SimpleCommand } from './commandLine/shellCommands'
import { carriesContents, isFedAddresses, withoutOwnHost } from './insertedContents'
import { programArguments, type ProgramArguments, valuesOf } from './programs/programArguments'
import type { RiskFinding, StepScene } from './scene'

/**
 * Whether such a program sends something elsewhere than to this computer or a trusted host, in a request's body or in
 * its address and headers. An address that can't be told before the line runs may be any.
 */
export const requestRisk = (
  program: string,
  args: readonly string[],
  command: SimpleCommand,
  { trusts, allowance }: StepScene,
): RiskFinding | undefined => {
  const { sends, addresses, headers = [], fromFile } = requestOf(program, args)
  const carries =
    fromFile ||
    isFedAddresses(command) ||
    [...addresses.map(withoutOwnHost), ...headers].some(word => carriesContents(word, command))
  if (!sends && !carries) return undefined
  for (const address of addresses) spendOnAddress(address, allowance)
  const written = addresses.map(withoutInserted)
  const known = written.filter(address => !INSERTS_HOST.test(address))
  const hosts = hostsOf(known)
  const target = hosts.find(host => !isLocal(host) && !trusts(host))
  if (target) return { risk: 'send', target }
  return hosts.length && known.length === written.length ? undefined : { risk: 'send' }
}

/** An address without the sign-in and the port, which scripts often put in and which leave the host as it is. */
const withoutInserted = (address: string) =>
  address
    .replace(/^(https?:\/\/)[^/?#\\]*@/i, '$1')
    .replace(/^((?:https?:\/\/)?[\w.-]+):\$(?:\w+|\{[\w:-]+\})(?=\/|$)/i, '$1')

const INSERTS_HOST = /^(?:https?:\/\/)?[^/?#]*[$`{]/i

/** Pays for taking an address apart. For a host in another alphabet, that grows with the square of its length. */
export const spendOnAddress = (address: string, allowance: Allowance): void => {
  allowance.spend('path')
  allowance.spend('programCharacter', address.length)
  const end = address.search(/[^\s/\\:][/\\?#]/)
  allowance.spend('character', (end < 0 ? address.length : end) ** 2)
}

/** Servers under development often name their address this way. */
export const isLocal = (host: string) => isThisComputer(host) || host === '0.0.0.0'

/** Containers know one another by such names, and have such addresses. */
export const IN_OWN_NETWORK = /^[^.]+$|\.(?:svc|local|internal|test)$|^172\.(?:1[6-9]|2\d|3[01])\.\d+\.\d+$/

type Request = {
  readonly sends: boolean
  readonly addresses: readonly string[]
  /** What goes along in headers. */
  readonly headers?: readonly string[]
  /** Addresses, headers or whole requests come from a file. */
  readonly fromFile?: boolean
}

const requestOf = (program: string, args: readonly string[]): Request => {
  if (program === 'curl') {
    const given = programArguments(args, CURL_VALUES, CURL_LONG_VALUES)
    return {
      sends: changes(valuesOf(given, 'X', 'request')) || has(given, CURL_DATA),
      // These lead the request to another host than its address names.
      addresses: has(given, CURL_DETOURS) ? [] : [...valuesOf(given, 'url'), ...given.plain],
      headers: valuesOf(given, ...CURL_HEADERS),
      fromFile:
        has(given, /^(?:K|config|variable|expand-.+)$/) ||
        valuesOf(given, 'H', 'header', 'url', 'url-query').some(
          value => /^[^=]*@/.test(value) && !IN_WEB.test(value),
        ),
    }
  }
  if (program === 'wget') {
    const given = programArguments(args, 'O:P:o:a:e:t:T:w:Q:U:i:B:l:A:R:D:I:X:', WGET_LONG_VALUES)
    return {
      sends: changes(valuesOf(given, 'method')) || has(given, WGET_DATA),
      addresses: given.plain,
      headers: valuesOf(given, 'U', 'header', 'user', 'password', 'user-agent', 'referer'),
      fromFile: has(given, /^(?:i|input-file)$/),
    }
  }
  // These take the method as a word of its own, and data as words such as "name=Ann" and "file@list.csv".
  const { plain } = programArguments(args, 'a:A:o:p:s:', ['auth', 'output', 'print', 'session', 'timeout'])
  const [method = ''] = plain
  const addresses = plain.slice(/^[a-z]+$/i.test(method) && plain.length > 1 ? 1 : 0)
  const hasData = addresses.slice(1).some(item => /^[^=:@]+(?::?=(?!=)|@)/.test(item))
  return {
    sends: /^(?:post|put|patch|delete)$/i.test(method) || hasData,
    // ":3000/in" is their short way to name this computer.
    addresses: addresses.slice(0, 1).map(address => address.replace(/^:/, 'localhost:')),
    headers: addresses.slice(1),
  }
}

const IN_WEB = /^https?:\/\//i

const CURL_HEADERS =
  'A b e H u U cookie header oauth2-bearer proxy-header proxy-user referer url-query user user-agent'.split(
    ' ',
  )

const changes = (methods: readonly string[]) =>
  methods.some(method => method && !/^(?:get|head|options)$/i.test(method))

const has = ({ options }: ProgramArguments, names: RegExp) => options.some(({ name }) => names.test(name))

const CURL_DATA = /^(?:[dFT]|data(?:-.*)?|form(?:-string)?|json|upload-file)$/
const CURL_DETOURS = /^(?:[xK]|proxy|config|connect-to|resolve)$/
const WGET_DATA = /^(?:post|body)-(?:data|file)$/

const CURL_LONG_VALUES =
  'request url url-query oauth2-bearer proxy-header proxy-user variable data data-raw data-binary data-ascii data-urlencode form form-string json upload-file header user user-agent referer proxy cookie cookie-jar output output-dir write-out max-time connect-timeout retry retry-delay retry-max-time cacert cert key resolve connect-to range config limit-rate'.split(
    ' ',
  )
const WGET_LONG_VALUES =
  'method post-data post-file body-data body-file header user password user-agent referer output-document directory-prefix timeout tries'.split(
    ' ',
  )

/** The hosts among these words: those of whole addresses or, when there are none, of bare domains and numbers. */
const hostsOf = (words: readonly string[]): readonly string[] => {
  const whole = words.filter(word => /^https?:\/\//i.test(word))
  const addresses = whole.length ? whole : words.filter(word => BARE_HOST.test(word))
  return addresses.flatMap(address => webAddress(address)?.hostname || [])
}

const BARE_HOST = /^(?:localhost|[\w-][\w.-]*\.(?:[a-z]{2,}|\d+)|\[[\da-f:.]+\])(?=[:/?#]|$)/i
