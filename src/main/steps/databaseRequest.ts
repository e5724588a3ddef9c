/** The servers that databases' clients connect to. Whatever such a client is told goes there. */
import { webAddress } from '../../shared/permissions/webHosts'
import type { Allowance } from './commandLine/allowance'
import { isAssignment } from './commandLine/commandWords'
import type { SimpleCommand } from './commandLine/shellCommands'
import { assignmentsOf } from './commandLine/variables'
import { databaseClient } from './programs/databaseClients'
import { programArguments, valuesOf } from './programs/programArguments'
import type { RiskFinding, StepScene } from './scene'
import { IN_OWN_NETWORK, isLocal, spendOnAddress } from './webRequest'

/** Whether such a client connects to another server than this computer, a trusted host or a container. */
export const databaseRisk = (
  program: string,
  args: readonly string[],
  { words }: SimpleCommand,
  { trusts, allowance }: StepScene,
  earlier: () => readonly SimpleCommand[],
): RiskFinding | undefined => {
  const client = databaseClient(program)
  if (!client || args.some(arg => /^--(?:help|version)$/.test(arg))) return undefined
  const given = programArguments(args, client.short, client.long.split(' '))
  const named = [
    ...valuesOf(given, ...client.host.split(' ')),
    ...[...valuesOf(given, 'd', 'dbname', 'u', 'uri'), ...given.plain].flatMap(hostsInAddress),
    ...(client.first?.exec(given.plain[0] ?? '')?.slice(1) ?? []),
  ]
  const set = () => {
    const before = earlier()
    allowance.spend('word', before.length + words.length)
    const own = words.slice(0, words.length - args.length).filter(isAssignment)
    return [...before.flatMap(command => assignmentsOf(command.words)), ...assignmentsOf(own)]
      .filter(({ name }) => client.variable?.test(name))
      .slice(-1)
      .map(({ value }) => value)
  }
  const target = (named.length ? named : set())
    .map(server => hostOf(server, allowance))
    .find(host => host && !isLocal(host) && !IN_OWN_NETWORK.test(host) && !trusts(host))
  return target === undefined ? undefined : { risk: 'send', target }
}

/** The hosts of "postgres://ann:secret@db.example:5432/shop", "mongodb://a.example,b.example/" and "host=db.example". */
const hostsInAddress = (word: string): readonly string[] => {
  const [, hosts = ''] = /^(?!https?:)[a-z][a-z\d+]{1,30}:\/\/(?:[^/]*@)?([^/?]+)/i.exec(word) ?? []
  const named = word.matchAll(/(?:^|[\s?&])host(?:addr)?\s{0,9}=\s{0,9}'?([^\s'&]+)/g)
  return [...hosts.split(',').filter(Boolean), ...Array.from(named, ([, host = '']) => host)]
}

/**
 * The host of "db.example:5432", "tcp:db.example,1433" and "db.example\\SHOP". There is none where a folder has the
 * server's socket, or where all of it is a variable of the person's own.
 */
const hostOf = (server: string, allowance: Allowance): string => {
  const [bare = ''] = server
    .replace(/^(?:tcp|np|lpc):/i, '')
    .replace(/^(?:[^]*[)}`]|\$\w+)/, '')
    .replace(/^\./, '')
    .split(/[\\,]/, 1)
  if (!bare || bare.startsWith('/')) return ''
  spendOnAddress(bare, allowance)
  return webAddress(/:.*:/.test(bare) && !bare.startsWith('[') ? `[${bare}]` : bare)?.hostname ?? bare
}
