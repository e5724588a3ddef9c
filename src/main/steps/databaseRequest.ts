/** The servers that databases' clients connect to. Whatever such a client is told goes there. */
import { webAddress } from '../../shared/permissions/webHosts'
import type { Allowance } from './commandLine/allowance'
import { isAssignment } from './commandLine/commandWords'
import type { SimpleCommand } from './commandLine/shellCommands'
import { assignmentsOf } from './commandLine/variables'
import { programArguments, valuesOf } from './programs/programArguments'
import type { RiskFinding, StepScene } from './scene'
import { IN_OWN_NETWORK, isLocal, spendOnAddress } from './webRequest'

type Client = {
  readonly names: RegExp
  /** The letters that take a value, as `programArguments` wants them, and the whole names. */
  readonly short: string
  readonly long: string
  /** The options that name the server. */
  readonly host: string
  /** And the variable. */
  readonly variable?: RegExp
  /** How the server stands in the first argument that is no option. */
  readonly first?: RegExp
}

const CLIENTS: readonly Client[] = [
  {
    names: /^(?:psql|pgcli|pg_restore)$/,
    short: 'c:d:f:F:h:L:o:p:P:R:T:U:v:j:n:t:',
    long: 'command dbname file host port username set variable output',
    host: 'h host',
    variable: /^PGHOST(?:ADDR)?$/,
  },
  {
    names: /^(?:mysql|mariadb|mycli|mysqlimport|mysqladmin)$/,
    short: 'D:e:h:P:S:u:p::',
    long: 'database execute host port socket user',
    host: 'h host',
    variable: /^MYSQL_HOST$/,
  },
  {
    names: /^(?:mongo|mongosh|mongoimport|mongorestore)$/,
    short: 'c:d:h:p:u:',
    long: 'authenticationDatabase collection db eval file host password port uri username',
    host: 'h host',
    first: /^([\w.-]+)(?::\d+(?:\/|$)|\/\w*$)/,
  },
  {
    names: /^(?:redis|valkey)-cli$/,
    short: 'a:D:d:h:i:n:p:r:s:u:x:',
    long: 'eval pass user',
    host: 'h',
  },
  {
    names: /^(?:sqlcmd|bcp)$/,
    short: 'd:i:o:P:Q:q:S:U:v:',
    long: 'server query',
    host: 'S server',
    variable: /^SQLCMDSERVER$/,
  },
  {
    names: /^clickhouse(?:-client)?$/,
    short: 'd:h:q:u:',
    long: 'database host password port query user',
    host: 'h host',
    variable: /^CLICKHOUSE_HOST$/,
  },
  { names: /^cqlsh$/, short: 'e:f:k:p:u:', long: 'execute file', host: '', first: /^([\w.-]+)$/ },
]

/** The clients that send; those that only copy a database to this computer aren't among them. */
export const isDatabaseClient = (program: string): boolean => CLIENTS.some(({ names }) => names.test(program))

/** Whether such a client connects to another server than this computer, a trusted host or a container. */
export const databaseRisk = (
  program: string,
  args: readonly string[],
  { words }: SimpleCommand,
  { trusts, allowance }: StepScene,
  earlier: () => readonly SimpleCommand[],
): RiskFinding | undefined => {
  const client = CLIENTS.find(({ names }) => names.test(program))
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
