/** Texts that an address carries out to a site: whoever has it opened reads them in their log. */
import { isText } from '../../shared/basics/shapes'
import { visitsWeb, webAddress } from '../../shared/permissions/webHosts'
import type { PageRequest } from '../../shell/embeddedPages'
import type { RiskFinding, StepInput, StepScene } from './scene'
import { IN_OWN_NETWORK, isLocal, spendOnAddress } from './webRequest'

/** The finding for a visit whose address holds more than leads to a page, unless the business uses the site. */
export const visitRisk = (
  tool: string,
  { url }: StepInput,
  { trusts, allowance }: StepScene,
): RiskFinding | undefined => {
  if (!visitsWeb(tool) || !isText(url)) return undefined
  spendOnAddress(url, allowance)
  const address = webAddress(url)
  if (!address?.hostname || isLocal(address.hostname) || !holdsContents(address)) return undefined
  return trusts(address.hostname) ? undefined : { risk: 'send', target: address.hostname }
}

/** The finding for what is typed on a page as if to look it up: the page may read it as it is typed. */
export const searchRisk = (text: string, page: string, { trusts }: StepScene): RiskFinding | undefined => {
  const host = webAddress(page)?.hostname
  const query = new URLSearchParams({ q: text.slice(0, LONGEST_READ) }).toString()
  if (!host || isLocal(host) || !holdsContents(new URL(`https://${host}/?${query}`))) return undefined
  return trusts(host) ? undefined : { risk: 'send', target: host }
}

/** The site that a page's request carries something to, in its body, its address or its headers. */
export const receiverOf = (
  { url, urlFragment = '', method, headers, hasPostData }: PageRequest,
  trusts: (host: string) => boolean,
): string | undefined => {
  const address = webAddress(url + urlFragment)
  const host = address?.hostname
  if (!host || isLocal(host) || IN_OWN_NETWORK.test(host) || trusts(host)) return undefined
  const carries = (): boolean =>
    Object.values(headers).some(value =>
      holdsContents(new URL(`https://${host}/?${new URLSearchParams({ value }).toString()}`)),
    )
  return hasPostData || !/^(?:GET|HEAD|OPTIONS)$/.test(method) || holdsContents(address) || carries()
    ? host
    : undefined
}

/** More than that is long enough to count, whatever it says. */
const LONGEST_READ = 1000

/** What stands after "#" isn't sent, but the page that opens reads it. */
const holdsContents = ({ hostname, pathname, search, hash, password }: URL): boolean => {
  const written = pathname + search + hash
  return (
    password !== '' ||
    `${search}&${hash}`.split('&').some(value => value.length > LONGEST_VALUE) ||
    SETTING.test(written) ||
    KEY.test(written) ||
    `${hostname}${written}`.split(/[^A-Za-z\d+%]|%[\dA-F]{2}/).some(isEncoded)
  )
}

/** Nobody looks for as much. */
const LONGEST_VALUE = 300
/** A line of a file with settings, such as "DB_PASSWORD=…", or the end of any line. */
const SETTING = /%0[AD]|[A-Z\d]_[A-Z\d_]{1,50}%3D|(?:KEY|TOKEN|SECRET|PASSWORD)=/
/** How the keys of many services begin. */
const KEY = /(?<![A-Za-z\d])(?:sk|rk|ghp|gho|ghs|github_pat|glpat|xox[abp]|AKIA|AIza)[-_]?[\w-]{16}/

/** Whether a piece of an address is a text in other signs. The names of versions and documents are shorter. */
const isEncoded = (piece: string): boolean =>
  piece.length > 64 || (piece.length > 48 && /\d/.test(piece) && /[a-z]/.test(piece) && /[A-Z]/.test(piece))
