/**
 * Makes a folder the git repository that "git init", "git add" and "git commit" would make of it, without starting git:
 * most tests begin with one, and those processes cost more than many of the tests do.
 */
import { createHash } from 'node:crypto'
import { mkdirSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { deflateSync } from 'node:zlib'

const CONFIG = `[core]
	repositoryformatversion = 0
	filemode = true
	bare = false
	logallrefupdates = true
[user]
	name = Robin Tester
	email = robin@example.com
[maintenance]
	auto = false
`

const FOLDERS = [
  'hooks',
  'info',
  'logs/refs/heads',
  'objects/info',
  'objects/pack',
  'refs/heads',
  'refs/tags',
]

/** Where this gives false, git may store the files otherwise, or not all of them. */
export const isPlain = (paths: readonly string[]): boolean =>
  process.platform === 'linux' && !paths.some(path => /(^|\/)\.git/.test(path))

type Entry = { readonly path: string; readonly id: Buffer }

/** Keeps an object and gives its id. */
type Store = (kind: string, content: Buffer) => Buffer

/** Commits these files, which are in the folder already. */
export function writeRepository(folder: string, files: Readonly<Record<string, string | Uint8Array>>): void {
  const repository = join(folder, '.git')
  for (const each of FOLDERS) mkdirSync(join(repository, each), { recursive: true })
  const store: Store = (kind, content) => {
    const object = Buffer.concat([Buffer.from(`${kind} ${content.length}\0`), content])
    const id = sha1(object)
    const name = id.toString('hex')
    mkdirSync(join(repository, 'objects', name.slice(0, 2)), { recursive: true })
    writeFileSync(join(repository, 'objects', name.slice(0, 2), name.slice(2)), deflateSync(object))
    return id
  }

  const entries = Object.entries(files)
    .map(([path, content]): Entry => ({ path, id: store('blob', Buffer.from(content)) }))
    .toSorted((one, other) => Buffer.from(one.path).compare(Buffer.from(other.path)))
  const tree = storeTree(entries, store).toString('hex')
  // The tests' own clock may stand still.
  const seconds = Math.floor(statSync(join(repository, 'objects')).mtimeMs / 1000)
  const by = `Robin Tester <robin@example.com> ${seconds} +0000`
  const commit = store(
    'commit',
    Buffer.from(`tree ${tree}\nauthor ${by}\ncommitter ${by}\n\nFirst commit\n`),
  ).toString('hex')

  const log = `${'0'.repeat(40)} ${commit} ${by}\tcommit (initial): First commit\n`
  const texts = {
    config: CONFIG,
    HEAD: 'ref: refs/heads/main\n',
    'refs/heads/main': `${commit}\n`,
    'logs/HEAD': log,
    'logs/refs/heads/main': log,
    index: indexOf(folder, entries),
  }
  for (const [name, text] of Object.entries(texts)) writeFileSync(join(repository, name), text)
}

/** The files come in the order of their whole paths. That is how git sorts a folder, too: as if it ended in a slash. */
function storeTree(entries: readonly Entry[], store: Store): Buffer {
  const names = new Map<string, Entry[]>()
  for (const { path, id } of entries) {
    const [name = '', ...rest] = path.split('/')
    const within = names.get(name) ?? []
    names.set(name, within)
    within.push({ path: rest.join('/'), id })
  }
  const parts = [...names].flatMap(([name, within]) => {
    const file = within.find(({ path }) => !path)
    return [Buffer.from(`${file ? '100644' : '40000'} ${name}\0`), file?.id ?? storeTree(within, store)]
  })
  return store('tree', Buffer.concat(parts))
}

/** With what the system says of each file, by which git knows that nothing has changed. */
function indexOf(folder: string, entries: readonly Entry[]): Buffer {
  const head = Buffer.from('DIRC\0\0\0\u0002\0\0\0\0')
  head.writeUInt32BE(entries.length, 8)
  const lines = entries.map(({ path, id }) => {
    const { ctimeNs, mtimeNs, dev, ino, uid, gid, size } = statSync(join(folder, path), { bigint: true })
    const times = [ctimeNs, mtimeNs].flatMap(time => [time / 1_000_000_000n, time % 1_000_000_000n])
    const known = [...times, dev, ino, 0o100644n, uid, gid, size]
    // Each entry ends in one to eight zeros.
    const name = Buffer.from(path)
    const line = Buffer.alloc((62 + name.length + 8) & ~7)
    known.forEach((value, at) => line.writeUInt32BE(Number(BigInt.asUintN(32, value)), at * 4))
    id.copy(line, 40)
    line.writeUInt16BE(Math.min(name.length, 0xfff), 60)
    name.copy(line, 62)
    return line
  })
  const index = Buffer.concat([head, ...lines])
  return Buffer.concat([index, sha1(index)])
}

const sha1 = (content: Buffer): Buffer => createHash('sha1').update(content).digest()
