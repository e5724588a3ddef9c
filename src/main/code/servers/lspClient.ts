/** One language server for one folder, spoken to over its standard input and output. Loaded at first use. */
import type { ChildProcessWithoutNullStreams } from 'node:child_process'
import { basename, join } from 'node:path'
import { fileURLToPath, pathToFileURL } from 'node:url'
import type {
  ClientCapabilities,
  ConfigurationParams,
  Hover,
  InitializeResult,
  Location,
  LocationLink,
  MessageConnection,
  Range,
} from 'vscode-languageserver-protocol/node'
import {
  createMessageConnection,
  StreamMessageReader,
  StreamMessageWriter,
} from 'vscode-languageserver-protocol/node'
import { withTimeout } from '../../../shared/basics/withTimeout'
import type { CodeLocation } from '../../../shared/channels/editor'
import { pathWithin } from '../../files/isWithin'
import { endGroup } from '../../runtimes/platform'
import type { FileChange } from './fileChanges'
import type { ServerCommand, ServerDefinition } from './languageServers'
import { startServer } from './serverProcesses'

type OpenDocument = { readonly language: string; readonly text: string; readonly version: number }

/** Paths are given from the root, with forward slashes; lines and columns count from 1. */
export class LspClient {
  readonly def: ServerDefinition
  /** A real path. */
  readonly root: string
  readonly proc: ChildProcessWithoutNullStreams
  /** By path. They stay listed after the server's end, for the one that takes over. */
  readonly documents = new Map<string, OpenDocument>()
  readonly ready: Promise<void>
  /** The commands of its own that it offers, once it is ready. */
  commands: readonly string[] = []
  dead = false
  readonly #connection: MessageConnection
  readonly #exited: Promise<unknown>

  constructor(def: ServerDefinition, command: ServerCommand, root: string) {
    this.def = def
    this.root = root
    const proc = (this.proc = startServer(command, root))
    this.#exited = new Promise(resolve => proc.once('exit', resolve).once('error', resolve))
    void this.#exited.then(() => this.#end())
    proc.stdin.on('error', () => this.#end())

    this.#connection = createMessageConnection(
      new StreamMessageReader(proc.stdout),
      new StreamMessageWriter(proc.stdin),
    )
    this.#connection.onRequest((method: string, params: unknown) =>
      method === 'workspace/configuration'
        ? (params as ConfigurationParams).items.map(() => def.configuration ?? null)
        : null,
    )
    // A message that isn't JSON is only dropped. After a stray line, nothing could be read any more.
    this.#connection.onError(([error]) => error instanceof SyntaxError || this.#end())
    this.#connection.onClose(() => this.#end())
    this.#connection.listen()

    this.ready = this.#initialize()
    // Whoever asks something hears why; the next one gets a new server.
    this.ready.catch(() => this.#end())
  }

  async request<Result>(method: string, params?: object, timeoutMs = 15_000): Promise<Result> {
    const { name } = this.def
    let timer: NodeJS.Timeout | undefined
    const timeUp = new Promise<never>((_, reject) => {
      timer = setTimeout(() => reject(new Error(`${name} took too long (${method})`)), timeoutMs)
    })
    try {
      return await Promise.race([
        this.#connection.sendRequest<Result>(method, ...(params ? [params] : [])),
        timeUp,
      ])
    } catch (error) {
      throw this.dead ? new Error(`${name} stopped`) : error
    } finally {
      clearTimeout(timer)
    }
  }

  notify(method: string, params?: object): void {
    if (!this.dead)
      this.#connection.sendNotification(method, ...(params ? [params] : [])).catch(() => this.#end())
  }

  /** Gives the server a document's whole text: it opens, or when it is open already, it changes. */
  async open(path: string, language: string, text: string): Promise<void> {
    const version = (this.documents.get(path)?.version ?? 0) + 1
    this.documents.set(path, { language, text, version })
    await this.ready
    const uri = this.addressOf(path)
    if (version === 1) {
      this.notify('textDocument/didOpen', { textDocument: { uri, languageId: language, version, text } })
    } else {
      this.notify('textDocument/didChange', { textDocument: { uri, version }, contentChanges: [{ text }] })
    }
  }

  /** The server may be a new one that has never seen the document, so this is no less than `open`. */
  change(path: string, language: string, text: string): Promise<void> {
    return this.open(path, language, text)
  }

  async close(path: string): Promise<void> {
    if (!this.documents.delete(path)) return
    await this.ready
    this.notify('textDocument/didClose', { textDocument: { uri: this.addressOf(path) } })
  }

  isOpen(path: string): boolean {
    return this.documents.has(path)
  }

  /** Tells what has changed on disk. Of an open document the server goes by the text that it was given. */
  async report(changes: readonly FileChange[]): Promise<void> {
    if (!changes.length) return
    await this.ready
    this.notify('workspace/didChangeWatchedFiles', {
      changes: changes.map(({ path, type }) => ({ uri: this.addressOf(path), type })),
    })
    if (!this.def.readsAtOpening) return
    // All at once, so that no newer text comes between.
    const reopened = [...this.documents].flatMap(([path, { language, text }]) => [
      this.close(path),
      this.open(path, language, text),
    ])
    await Promise.all(reopened)
  }

  async definition(path: string, line: number, col: number): Promise<readonly CodeLocation[]> {
    return this.#locations(await this.#askAt('textDocument/definition', path, line, col))
  }

  async references(path: string, line: number, col: number): Promise<readonly CodeLocation[]> {
    const context = { includeDeclaration: true }
    return this.#locations(await this.#askAt('textDocument/references', path, line, col, { context }))
  }

  async hover(path: string, line: number, col: number): Promise<string | undefined> {
    const hover = await this.#askAt<Hover | null>('textDocument/hover', path, line, col)
    const parts = [hover?.contents ?? []].flat().map(part => (typeof part === 'string' ? part : part.value))
    return parts.join('\n\n').trim() || undefined
  }

  addressOf(path: string): string {
    return pathToFileURL(join(this.root, path)).href
  }

  /** Nothing for what lies outside the root. Servers escape addresses each in its own way, so only paths compare. */
  locationOf(address: string, { start, end }: Range): CodeLocation | undefined {
    const path = address.startsWith('file:') && pathWithin(this.root, fileURLToPath(address))
    if (!path) return undefined
    return {
      path,
      line: start.line + 1,
      col: start.character + 1,
      endLine: end.line + 1,
      endCol: end.character + 1,
    }
  }

  /** Asks the server to end, and ends it when it doesn't. Completes when it is gone. */
  async stop(): Promise<void> {
    if (!this.dead) {
      await withTimeout(this.request('shutdown'), 2000)
      this.notify('exit')
      await withTimeout(this.#exited, 500)
      this.#end()
    }
    await this.#exited
  }

  async #initialize(): Promise<void> {
    const uri = pathToFileURL(this.root).href
    const params = {
      processId: process.pid,
      rootUri: uri,
      workspaceFolders: [{ uri, name: basename(this.root) }],
      capabilities: CAPABILITIES,
      initializationOptions: this.def.init,
    }
    const { capabilities } = await this.request<InitializeResult>('initialize', params, 60_000)
    this.commands = capabilities.executeCommandProvider?.commands ?? []
    this.notify('initialized', {})
  }

  async #askAt<Result>(method: string, path: string, line: number, col: number, more = {}): Promise<Result> {
    await this.ready
    const position = { line: line - 1, character: col - 1 }
    return this.request(method, { textDocument: { uri: this.addressOf(path) }, position, ...more })
  }

  #locations(found: Location | readonly (Location | LocationLink)[] | null): readonly CodeLocation[] {
    return [found ?? []]
      .flat()
      .flatMap(
        place =>
          ('uri' in place
            ? this.locationOf(place.uri, place.range)
            : this.locationOf(place.targetUri, place.targetSelectionRange)) ?? [],
      )
  }

  /** Fails what waits for an answer. */
  #end(): void {
    if (this.dead) return
    this.dead = true
    this.#connection.dispose()
    void endGroup(this.proc)
  }
}

const CAPABILITIES: ClientCapabilities = {
  textDocument: {
    synchronization: { didSave: false, dynamicRegistration: false },
    definition: { linkSupport: true },
    references: {},
    hover: { contentFormat: ['markdown', 'plaintext'] },
    documentSymbol: { hierarchicalDocumentSymbolSupport: true },
  },
  workspace: { workspaceFolders: true, configuration: true },
}
