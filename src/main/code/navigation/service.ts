/** The TypeScript server of one folder, kept in step with the files there. */
import { posix } from 'node:path'
import { grouped } from '../../../shared/basics/lists'
import { inBatches } from '../../basics/inBatches'
import { plainFileReader, textInFolderSoon } from '../../files/inFolder'
import { changesBetween } from '../servers/fileChanges'
import type { ServerCommand } from '../servers/languageServers'
import { LspClient } from '../servers/lspClient'
import { type ProjectScripts, projectScripts } from './projectScripts'
import { TS_SERVER } from './tsServer'

const MOST_BYTES = 8 * 2 ** 20
const MOST_OPENED = 50

export class Service {
  readonly root: string
  readonly client: LspClient
  /** The files that hold the name of the latest search, and were too many to open. */
  unopened: readonly string[] = []
  #scripts: ProjectScripts | undefined
  /** Stays open, so that the server keeps the project loaded. */
  #seed: string | undefined
  #lastQuestion: Promise<unknown> = Promise.resolve()

  constructor(command: ServerCommand, root: string) {
    this.root = root
    this.client = new LspClient(TS_SERVER, command, root)
  }

  /** Answers a question after those before it, whose files it would close, and from what lies on disk by then. */
  inTurn(question: () => Promise<string>): Promise<string> {
    const answer = this.#lastQuestion.then(() => this.#sync()).then(question)
    this.#lastQuestion = answer.catch(() => undefined) // Whoever asked hears of it.
    return answer
  }

  /** Gives the server a file as it is now. A server ignores the disk for a file that it has open. */
  async open(path: string): Promise<void> {
    const text = await this.#read(path)
    if (text === undefined) return this.client.close(path)
    if (text !== this.client.documents.get(path)?.text) await this.client.open(path, languageOf(path), text)
  }

  /** Empty for a file that can't be read. */
  async linesOf(path: string): Promise<readonly string[]> {
    const text = this.client.documents.get(path)?.text ?? (await this.#read(path))
    return text?.replace(/\r?\n$/, '').split(/\r?\n/) ?? []
  }

  /**
   * A server searches only the projects of the files that it has open, and a folder may hold many projects or none.
   * So the files that hold a name are opened, in place of those of earlier questions.
   */
  async openHolders(name: string, keep?: string): Promise<void> {
    const all = await this.#holdersOf(name)
    const holders = all.slice(0, MOST_OPENED)
    this.unopened = all.slice(MOST_OPENED)
    const earlier = [...this.client.documents.keys()]
    for (const path of holders) await this.open(path)
    for (const path of earlier) {
      if (path !== this.#seed && path !== keep && !holders.includes(path)) await this.client.close(path)
    }
  }

  mayBeCopy(path: string): boolean {
    return this.#scripts?.mayBeCopy(path) ?? false
  }

  async #sync(): Promise<void> {
    const before = this.#scripts?.marks
    const { marks, own, mayBeCopy } = (this.#scripts = await projectScripts(this.root))
    this.unopened = []
    await this.client.ready
    await this.client.report(changesBetween(before ?? marks, marks))
    if (!this.#seed || !marks.has(this.#seed)) this.#seed = seedFile(own.filter(path => !mayBeCopy(path)))
    for (const path of new Set([...this.client.documents.keys(), this.#seed])) if (path) await this.open(path)
  }

  /** Those that seem to declare it first, then one of each folder in turn, and last what may be a copy. */
  async #holdersOf(name: string): Promise<readonly string[]> {
    const whole = `${name.replaceAll(/[$()*+.?[\\\]^{|}]/g, String.raw`\$&`)}(?![\\w$])`
    const holds = new RegExp(`(?<![\\w$])${whole}`)
    const declares = new RegExp(`^export (?:\\w+\\*? ){1,4}${whole}`, 'm')
    const read = plainFileReader(this.root, MOST_BYTES)
    const found = await inBatches(this.#scripts?.own ?? [], async path => {
      const content = await read(path).catch(() => undefined) // Such as one that is gone since.
      if (!content?.includes(name)) return []
      const text = new TextDecoder().decode(content)
      return holds.test(text) ? [{ path, isDeclared: declares.test(text) }] : []
    })
    return [...grouped(found.flat(), ({ path }) => posix.dirname(path)).values()]
      .flatMap(files => files.map(({ path, isDeclared }, at) => ({ path, rank: isDeclared ? -1 : at })))
      .map(holder => ({ ...holder, copy: Number(this.mayBeCopy(holder.path)) }))
      .toSorted((one, other) => one.copy - other.copy || one.rank - other.rank)
      .map(({ path }) => path)
  }

  #read(path: string): Promise<string | undefined> {
    return textInFolderSoon(this.root, path, MOST_BYTES)
  }
}

/** The script nearest to the top. */
const seedFile = (paths: readonly string[]): string | undefined =>
  paths
    .filter(path => !path.endsWith('.d.ts'))
    .toSorted((one, other) => one.split('/').length - other.split('/').length)[0]

const languageOf = (path: string): string => {
  if (/\.[cm]?js$/.test(path)) return 'javascript'
  if (path.endsWith('.jsx')) return 'javascriptreact'
  return path.endsWith('.tsx') ? 'typescriptreact' : 'typescript'
}
