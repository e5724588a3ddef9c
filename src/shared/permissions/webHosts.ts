/** The sites that agents' steps go to, as the browser reads their addresses. */
import { isText } from '../basics/shapes'

const VISITS = new Set(['WebFetch', 'mcp__browser__browser_navigate'])

/** Whether a tool's steps visit the address in their input. */
export const visitsWeb = (toolName: string): boolean => VISITS.has(toolName)

/** The host that a step visits; nothing when it visits none. */
export const urlHost = (toolName: string, input: Readonly<Record<string, unknown>>): string | undefined =>
  visitsWeb(toolName) && isText(input.url)
    ? webAddress(input.url)?.hostname.toLowerCase() || undefined
    : undefined

/** An address taken apart; one without a scheme is a web page's. */
export const webAddress = (address: string): URL | undefined => {
  const text = address.trim()
  // A name before a port is no scheme: "shop.example:8080".
  const url = /^[a-z][a-z\d+.-]*:(?!\d)/i.test(text) ? text : `https://${text}`
  return URL.canParse(url) ? new URL(url) : undefined
}

/** A repository's address with its host in front: "github.com/shop/site". A folder of this computer has none. */
export const repositoryPlace = (address: string): string | undefined => {
  const [, sshHost, sshPath = ''] = /^(?:[^/]*@)?([^/:@]{2,}):(?!\/\/)(.*)$/s.exec(address) ?? []
  const url = sshHost === undefined && URL.canParse(address) ? new URL(address) : undefined
  // A port that SSH takes anyway names no other place.
  const host = sshHost ?? (url?.protocol === 'ssh:' && url.port === '22' ? url.hostname : url?.host)
  const path = (sshHost === undefined ? url?.pathname : sshPath)?.replace(/^\/+|(?:\.git)?\/*$/g, '')
  return host ? [host, path].filter(Boolean).join('/') : undefined
}

/** Whether two such places are one. The servers that most use tell no capitals from small letters. */
export const isSamePlace = (one: string | undefined, other: string | undefined): boolean =>
  one?.toLowerCase() === other?.toLowerCase()

/** A text whose web addresses have lost the names and passwords to sign in with. */
export const withoutSignIns = (text: string): string =>
  text.replaceAll(/(?<=[a-z]:\/\/)[^\s/?#@'"`]{1,300}@/gi, '')

/** Whether a host is this computer. The preview of a site has a name of its own there. */
export const isThisComputer = (host: string): boolean =>
  /^(?:(?:[\da-f]{32}\.)?localhost|127\.\d+\.\d+\.\d+|\[::1\])$/i.test(host)
