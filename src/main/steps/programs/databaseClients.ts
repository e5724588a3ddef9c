/** How the clients of databases are told which server to connect to. */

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

/** The client of this name. Those that only copy a database to this computer aren't among them. */
export const databaseClient = (program: string): Client | undefined =>
  CLIENTS.find(({ names }) => names.test(program))
